import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import { portableDigest } from "@quillmoor/encoding/portable-digest";

/** One thread of a catalog. Only its metadata is hashed; the trees hold the row as it was given. */
export interface CatalogRow {
  readonly id: string;
  readonly status?: unknown;
  readonly [field: string]: unknown;
}

interface CatalogNode {
  readonly hash: string;
  /** The number of rows beneath the node. */
  readonly count: number;
  /** The active ones among them, bucket by bucket and then by id. */
  readonly active: readonly CatalogRow[];
}

/** One of 256 buckets. A row lies in the one that the first byte of its id's digest names. */
export interface CatalogLeaf extends CatalogNode {
  readonly rows: readonly CatalogRow[];
  /** The leaves that `combine` made this one from. */
  readonly inputs?: readonly CatalogLeaf[];
}

export interface CatalogBranch<Child extends CatalogNode = CatalogLeaf> extends CatalogNode {
  readonly children: readonly Child[];
}

export type CatalogRoot = CatalogBranch<CatalogBranch>;

export type CatalogMerkle = ReturnType<typeof createCatalogMerkle>;

const WIDTH = 16;
const BUCKETS = WIDTH * WIDTH;

/** All that enters the hashes. */
const METADATA_FIELDS = [
  "id",
  "sessionId",
  "forkedFromId",
  "parentThreadId",
  "section",
  "sectionEnteredAt",
  "projectId",
  "nativeProject",
  "historyMode",
  "modelProvider",
  "model",
  "reasoningEffort",
  "createdAt",
  "updatedAt",
  "recencyAt",
  "path",
  "cwd",
  "cliVersion",
  "originator",
  "source",
  "canAcceptDirectInput",
  "threadSource",
  "agentNickname",
  "agentRole",
  "gitInfo",
  "rookwellEnabled",
  "visibility",
  "accessMode",
  "name",
  "preview",
];

/**
 * Summarises a thread catalog as a hash tree, so that two holders of one find what differs by comparing hashes from
 * the root down. Trees never change: every operation answers a new root that shares all untouched nodes with the old.
 */
export function createCatalogMerkle() {
  return { hash, canonical: canonicalJson, metadata, bucket, empty, build, buildAsync, set, leaves, combine, replace };
}

function hash(text: string): string {
  return Array.from(portableDigest(text), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** The row's metadata fields that hold something: absent and null are the same. */
function metadata(row: CatalogRow): Record<string, unknown> {
  return Object.fromEntries(METADATA_FIELDS.map((field) => [field, row[field]]).filter(([, value]) => value != null));
}

function bucket(id: string): number {
  return portableDigest(id)[0]!;
}

function build(rows: readonly CatalogRow[]): CatalogRoot {
  const groups = emptyGroups();
  for (const row of rows) groups[bucket(row.id)]!.push(row);
  return root(groups.map(leafOrEmpty));
}

/** `build` in slices, between which it waits for `yieldWork`. The list stays as it is until the tree is there. */
async function buildAsync(rows: readonly CatalogRow[], yieldWork: () => PromiseLike<unknown>): Promise<CatalogRoot> {
  const groups = emptyGroups();
  for (const [position, row] of rows.entries()) {
    groups[bucket(row.id)]!.push(row);
    if (position % 128 === 127) await yieldWork();
  }
  const made: CatalogLeaf[] = [];
  for (const group of groups) {
    made.push(leafOrEmpty(group));
    if (made.length % 8 === 0) await yieldWork();
  }
  return root(made);
}

/** Puts `row` in the place of all rows with the id, or just removes them. */
function set(tree: CatalogRoot, id: string, row?: CatalogRow): CatalogRoot {
  const position = bucket(id);
  const branchIndex = Math.floor(position / WIDTH);
  const oldBranch = tree.children[branchIndex]!;
  const others = oldBranch.children[position % WIDTH]!.rows.filter((present) => present.id !== id);
  const newLeaf = leaf(row ? [...others, row] : others);
  const newBranch = branch(oldBranch.children.with(position % WIDTH, newLeaf));
  return branch(tree.children.with(branchIndex, newBranch));
}

function leaves(tree: CatalogRoot): CatalogLeaf[] {
  return tree.children.flatMap(({ children }) => children);
}

/** The rows of several trees in one. Given its earlier result, it hashes only the buckets that have changed since. */
function combine(roots: readonly CatalogRoot[], previous?: CatalogRoot): CatalogRoot {
  const [only] = roots;
  if (only && roots.length === 1) return only;
  const sources = roots.map(leaves);
  const earlier = previous ? leaves(previous) : [];
  return root(
    Array.from({ length: BUCKETS }, (_, position) => {
      const inputs = sources.map((source) => source[position]!);
      const made = earlier[position];
      return made && isMadeFrom(made, inputs) ? made : { ...leaf(inputs.flatMap(({ rows }) => rows)), inputs };
    }),
  );
}

function isMadeFrom({ inputs }: CatalogLeaf, wanted: readonly CatalogLeaf[]): boolean {
  return inputs?.length === wanted.length && inputs.every((input, index) => input === wanted[index]);
}

/** Makes the listed buckets hold exactly the given rows. */
function replace(tree: CatalogRoot, buckets: readonly number[], rows: readonly CatalogRow[]): CatalogRoot {
  const groups = new Map(buckets.map((position) => [position, [] as CatalogRow[]]));
  for (const row of rows) {
    const group = groups.get(bucket(row.id));
    if (!group) throw new Error("Unexpected catalog bucket");
    group.push(row);
  }
  return root(
    leaves(tree).map((present, position) => {
      const group = groups.get(position);
      return group ? leaf(group) : present;
    }),
  );
}

function emptyGroups(): CatalogRow[][] {
  return Array.from({ length: BUCKETS }, () => []);
}

function leafOrEmpty(rows: readonly CatalogRow[]): CatalogLeaf {
  return rows.length === 0 ? emptyLeaf : leaf(rows);
}

function leaf(unsorted: readonly CatalogRow[]): CatalogLeaf {
  const rows = unsorted.toSorted((left, right) => (left.id < right.id ? -1 : left.id > right.id ? 1 : 0));
  return {
    hash: hash(`catalog-leaf-v1:${canonicalJson(rows.map(metadata))}`),
    count: rows.length,
    rows,
    active: rows.filter(isActive),
  };
}

function isActive({ status }: CatalogRow): boolean {
  return (status as { type?: unknown } | null | undefined)?.type === "active";
}

function branch<Child extends CatalogNode>(children: readonly Child[]): CatalogBranch<Child> {
  return {
    hash: hash(`catalog-branch-v1:${children.map((child) => child.hash).join("")}`),
    count: children.reduce((sum, child) => sum + child.count, 0),
    children,
    active: children.flatMap((child) => child.active),
  };
}

function root(allLeaves: readonly CatalogLeaf[]): CatalogRoot {
  return branch(
    Array.from({ length: WIDTH }, (_, index) => branch(allLeaves.slice(index * WIDTH, (index + 1) * WIDTH))),
  );
}

const emptyLeaf = leaf([]);
const emptyBranch = branch(Array.from({ length: WIDTH }, () => emptyLeaf));
const empty: CatalogRoot = branch(Array.from({ length: WIDTH }, () => emptyBranch));

export const catalogMerkle = createCatalogMerkle();
