/*
 * Checks the canonical chain, the extension families and the alternate histories, copies each into
 * frozen objects and hashes the copies. The canonical chain and the families are copied first,
 * because the adoption maps inside the alternates are checked against them. The hash is taken from
 * the copies and not from the input, so members that are not copied cannot influence it. The first
 * bad value throws, so a caller gets a complete composition or none.
 */
import { sha256Hex } from "@quillmoor/encoding/digests";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { FAMILY_ID } from "@quillmoor/sql/families";
import type {
  LineageAdoptionTarget,
  ServerExtensionFamily,
  ServerLineage,
  ServerMigrationComposition,
} from "../types.ts";

/** The family name of the canonical chain in adoption maps. */
export const CORE_FAMILY = "core";

/**
 * This limit holds for each chain by itself: the canonical one, that of a family and that of an
 * alternate history.
 */
const MAX_MIGRATIONS = 10_000;
const MAX_FAMILIES = 32;
const MAX_MERGED_TARGETS = 64;
/**
 * The lookahead keeps families out of the names that start with sqlite_ or schema_. The closing
 * underscore is required, so "notes_" passes and "notes" does not. The length runs from 2
 * characters, as in "a_", to 64.
 */
const OBJECT_PREFIX = /^(?!sqlite_|schema_)[a-z][a-z0-9_]{0,62}_$/;
const LINEAGE_ID = /^[a-zA-Z0-9_-]{1,128}$/;

export interface ServerMigrationCompositionInput {
  readonly productVersion: string;
  readonly canonical: readonly SqlMigration[];
  readonly alternates: readonly ServerLineage[];
  readonly extensions?: readonly ServerExtensionFamily[] | undefined;
  /** Refuses any other set of histories than the one that was published under this hash. */
  readonly expectedHash?: string | undefined;
}

/**
 * Checks the histories and freezes a copy of them. Whatever its type says, the input may come from another program.
 */
export function createServerMigrationComposition(input: ServerMigrationCompositionInput): ServerMigrationComposition {
  // The optional chaining lets a null or undefined input end in this error instead of a TypeError.
  if (!isText(input?.productVersion, { max: 128 }) || !Array.isArray(input.alternates)) {
    throw new Error("Invalid Server migration composition");
  }
  const canonical = copyChain(input.canonical);
  const extensions = copyFamilies(input.extensions);
  const alternates = copyAlternates(input.alternates, canonical, extensions);
  const hash = contractHash(canonical, alternates, extensions);
  // Without an expected hash nothing is compared. On a mismatch the computed hash travels as the
  // cause, so the error shows what these histories really hash to.
  if (input.expectedHash !== undefined && input.expectedHash !== hash) {
    throw new Error("Server migration contract hash mismatch", { cause: hash });
  }
  return Object.freeze({
    canonical,
    alternates,
    extensions,
    contract: Object.freeze({
      productVersion: input.productVersion,
      store: "server",
      migrationVersion: canonical.length,
      hash,
    }),
  });
}

/** Covers the exact JSON text: the copies hold their members in the published order and no others. */
function contractHash(
  canonical: readonly SqlMigration[],
  alternates: readonly ServerLineage[],
  extensions: readonly ServerExtensionFamily[],
): string {
  // The extensions member is left out when there are no families, so such a composition hashes the
  // same as one described by its canonical chain and alternates alone. Writing an empty list here
  // would change that hash, and so would another order of the members.
  return sha256Hex(JSON.stringify({ canonical, alternates, ...(extensions.length > 0 ? { extensions } : {}) }));
}

function copyChain(migrations: readonly SqlMigration[]): readonly SqlMigration[] {
  if (!Array.isArray(migrations) || migrations.length === 0 || migrations.length > MAX_MIGRATIONS) {
    throw new Error("Invalid Server migration chain");
  }
  return frozenList(migrations, (migration: SqlMigration | undefined, index) => {
    // The version must equal the place in the list plus one, so three migrations carry 1, 2 and 3.
    // Gaps, repeats and swapped entries all fail here, and later code can use version - 1 as an
    // index.
    if (!migration || migration.version !== index + 1 || !isName(migration.name) || !isSql(migration.sql)) {
      throw new Error("Invalid Server migration identity");
    }
    return { version: migration.version, name: migration.name, sql: migration.sql };
  });
}

function isName(value: unknown): boolean {
  return typeof value === "string" && value !== "" && !value.includes("\0");
}

/**
 * Text of nothing but white space is refused, but accepted SQL is kept untrimmed, since the hash
 * and the comparison in copyStep depend on its exact characters.
 */
function isSql(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}

/**
 * The default stands in for undefined only; null fails the array check and throws.
 */
function copyFamilies(families: readonly ServerExtensionFamily[] = []): readonly ServerExtensionFamily[] {
  if (!Array.isArray(families) || families.length > MAX_FAMILIES) throw new Error("Invalid Server extension families");
  // Starting with the core's name reserves it: adoption maps look chains up by family id, and a
  // family called "core" would replace the canonical chain there.
  const ids = new Set([CORE_FAMILY]);
  const prefixes: string[] = [];
  return frozenList(families, (family: ServerExtensionFamily | undefined) => {
    if (!family || !matches(FAMILY_ID, family.id) || ids.has(family.id)) {
      throw new Error("Invalid Server extension family id");
    }
    const { id, objectPrefix } = family;
    if (!matches(OBJECT_PREFIX, objectPrefix)) throw new Error("Invalid Server extension object prefix");
    // Both directions are tested because the shorter prefix may come first or last. With "notes_"
    // and "notes_old_", a table notes_old_pages would have two owners. Equal prefixes are caught
    // as well.
    if (prefixes.some((earlier) => earlier.startsWith(objectPrefix) || objectPrefix.startsWith(earlier))) {
      throw new Error("Overlapping Server extension object prefixes");
    }
    ids.add(id);
    prefixes.push(objectPrefix);
    return { id, objectPrefix, migrations: copyChain(family.migrations) };
  });
}

function copyAlternates(
  alternates: readonly ServerLineage[],
  canonical: readonly SqlMigration[],
  extensions: readonly ServerExtensionFamily[],
): readonly ServerLineage[] {
  const ids = new Set<string>();
  return frozenList(alternates, (lineage: ServerLineage | undefined) => {
    if (!lineage || !matches(LINEAGE_ID, lineage.id) || ids.has(lineage.id)) {
      throw new Error("Invalid Server alternate history");
    }
    ids.add(lineage.id);
    const migrations = copyChain(lineage.migrations);
    // Only undefined means that there is no map. A null goes on to copyAdoption, which refuses it.
    if (lineage.adopts === undefined) return { id: lineage.id, migrations };
    return { id: lineage.id, migrations, adopts: copyAdoption(lineage.adopts, migrations, canonical, extensions) };
  });
}

/**
 * One chain that a map can point into, with the versions claimed so far. The set is shared by all
 * steps of one map and made anew for each lineage.
 */
interface AdoptableChain {
  readonly migrations: readonly SqlMigration[];
  readonly adopted: Set<number>;
}

/** A map says for each migration of the lineage which migrations of the core or of one family it did the work of. */
function copyAdoption(
  adopts: NonNullable<ServerLineage["adopts"]>,
  lineage: readonly SqlMigration[],
  canonical: readonly SqlMigration[],
  extensions: readonly ServerExtensionFamily[],
): NonNullable<ServerLineage["adopts"]> {
  // Entry i of the map speaks for migration i of the lineage, so the two lists must be equally
  // long.
  if (!Array.isArray(adopts) || adopts.length !== lineage.length) {
    throw new Error("Invalid Server lineage adoption map");
  }
  const core: AdoptableChain = { migrations: canonical, adopted: new Set() };
  const chains = new Map([[CORE_FAMILY, core]]);
  for (const { id, migrations } of extensions) chains.set(id, { migrations, adopted: new Set() });
  const steps = frozenList(adopts, (targets, index) => copyStep(targets, chains, lineage[index]!));
  // The adopted versions are distinct and start at 1 or higher, so the highest equals their number
  // exactly when none is left out: 1, 2, 3 gives 3 and 3, while 1, 3 gives 3 and 2. An untouched
  // chain gives 0 and 0 and passes, which is why the core is tested separately below.
  const contiguous = [...chains.values()].every(({ adopted }) => Math.max(0, ...adopted) === adopted.size);
  if (!contiguous || core.adopted.size === 0) {
    throw new Error("Server lineage adoption must cover a contiguous prefix of each family");
  }
  return steps;
}

function copyStep(
  targets: readonly LineageAdoptionTarget[],
  chains: ReadonlyMap<string, AdoptableChain>,
  migration: SqlMigration,
): readonly LineageAdoptionTarget[] {
  if (!Array.isArray(targets) || targets.length === 0 || targets.length > MAX_MERGED_TARGETS) {
    throw new Error("Invalid Server lineage adoption map");
  }
  const step = frozenList(targets, (target: LineageAdoptionTarget | undefined) => {
    const chain = target && chains.get(target.family);
    // The chain is missing for an empty target and for an undeclared family. Since the set
    // outlives this step, a version claimed by an earlier step is refused like one named twice in
    // the same step.
    if (!chain || !isWholeNumber(target.version, 1, chain.migrations.length) || chain.adopted.has(target.version)) {
      throw new Error("Unknown or repeated Server lineage adoption identity");
    }
    chain.adopted.add(target.version);
    return { family: target.family, version: target.version };
  });
  const { family, version } = step[0]!;
  if (step.some((target) => target.family !== family)) {
    throw new Error("A merged Server lineage step must stay inside one family");
  }
  // A step with one target must have exactly the SQL of the migration that it stands for. A step
  // that merges several has a text of its own, so it is not compared here.
  if (step.length === 1 && chains.get(family)?.migrations[version - 1]?.sql !== migration.sql) {
    throw new Error("Server lineage step SQL differs from the identity it adopts");
  }
  return step;
}

/** Visits holes too, which `map` would pass over unchecked. */
function frozenList<Item, Copy extends object>(
  items: readonly Item[],
  copy: (item: Item, index: number) => Copy,
): readonly Copy[] {
  // Freezing reaches one level only. Nested lists are frozen because the copy functions build them
  // with this function too.
  return Object.freeze(Array.from(items, (item, index) => Object.freeze(copy(item, index))));
}

/**
 * The type is tested first because a regular expression turns its argument into a string: the
 * array ["notes_"] would otherwise match like the text "notes_".
 */
function matches(pattern: RegExp, value: unknown): boolean {
  return typeof value === "string" && pattern.test(value);
}
