/*
 * Checks a resolved selection of unknown shape and turns it into one JSON text with the SHA-256
 * digest of that text. The checks run first and cover the environment and the source down to each
 * member; a value that fails them raises an error, and nothing is encoded. What passes is copied
 * member by member into new objects with a fixed order, and only that copy is serialised and
 * hashed. Value, text and digest are returned together and so agree with each other.
 */
import { sha256Hex } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SandboxResources } from "./sandbox-contract.ts";
import { isIdentifier, isWorkspaceRelativePath } from "./workspace-source.ts";

/** One sandbox environment as it was configured when it was chosen. */
export interface EnvironmentSelection extends SandboxResources {
  readonly configurationId: string;
  /** Changes with everything that the environment is made of. */
  readonly configurationRevision: string;
  readonly templateId: string;
}

interface LibraryFiles {
  readonly libraryId: string;
  readonly authorizationDomain: string;
  readonly generation: string;
  readonly relativePath: string;
}

export interface LibraryReference extends LibraryFiles {
  readonly kind: "library-reference";
}

interface GitCheckout extends LibraryFiles {
  readonly kind: "git";
  readonly repositoryId: string;
  readonly commit: string;
}

/** What a workspace is made of, once every name in it is settled. */
export interface WorkspaceSelection {
  readonly version: 1;
  readonly environment: EnvironmentSelection;
  readonly source: { readonly kind: "empty" } | GitCheckout | LibraryReference;
}

interface EncodedWorkspaceSelection {
  readonly value: WorkspaceSelection;
  readonly json: string;
  readonly digest: string;
}

/**
 * Shared by both kinds of library source: "library-reference" has exactly these members, and "git"
 * has them with "repositoryId" and "commit" besides.
 */
const LIBRARY_MEMBERS = ["kind", "libraryId", "authorizationDomain", "generation", "relativePath"];

/**
 * The one text of a selection, whatever the order of the members that it came with. Digests of it are stored and
 * compared: members never change their places here.
 */
export function encodeWorkspaceSelection(input: unknown): EncodedWorkspaceSelection {
  if (!isWorkspaceSelection(input)) throw new Error("Invalid resolved workspace selection");
  const { configurationId, configurationRevision, templateId, cpuMillis, memoryBytes } = input.environment;
  // `JSON.stringify` writes members in the order in which they were added, so the input itself
  // can't be serialised: `{ source, version }` and `{ version, source }` would give two digests
  // for one selection.
  const value: WorkspaceSelection = {
    version: 1,
    environment: { configurationId, configurationRevision, templateId, cpuMillis, memoryBytes },
    source: orderedSource(input.source),
  };
  const json = JSON.stringify(value);
  return { value, json, digest: sha256Hex(json) };
}

/**
 * Copies the source in its fixed order. For git that is kind, repositoryId, commit and then the
 * four library members, which differs from the order in which the types and the check list them;
 * the order here is the one that digests depend on.
 */
function orderedSource(source: WorkspaceSelection["source"]): WorkspaceSelection["source"] {
  if (source.kind === "empty") return { kind: "empty" };
  const { libraryId, authorizationDomain, generation, relativePath } = source;
  const files = { libraryId, authorizationDomain, generation, relativePath };
  if (source.kind === "library-reference") return { kind: source.kind, ...files };
  return { kind: source.kind, repositoryId: source.repositoryId, commit: source.commit, ...files };
}

function isWorkspaceSelection(value: unknown): value is WorkspaceSelection {
  return (
    isRecord(value) &&
    hasMembers(value, ["version", "environment", "source"]) &&
    value.version === 1 &&
    isEnvironment(value.environment) &&
    isSource(value.source)
  );
}

function isEnvironment(value: unknown): boolean {
  return (
    isRecord(value) &&
    hasMembers(value, ["configurationId", "configurationRevision", "templateId", "cpuMillis", "memoryBytes"]) &&
    isIdentifier(value.configurationId) &&
    isHex(value.configurationRevision, [64]) &&
    isIdentifier(value.templateId) &&
    isWholeNumber(value.cpuMillis, 1) &&
    isWholeNumber(value.memoryBytes, 1)
  );
}

function isSource(value: unknown): boolean {
  if (!isRecord(value)) return false;
  // An empty source carries nothing but its kind, so a leftover path or library makes it invalid
  // instead of being dropped.
  if (value.kind === "empty") return hasMembers(value, ["kind"]);
  const isGit = value.kind === "git";
  return (
    (isGit || value.kind === "library-reference") &&
    hasMembers(value, isGit ? [...LIBRARY_MEMBERS, "repositoryId", "commit"] : LIBRARY_MEMBERS) &&
    isIdentifier(value.libraryId) &&
    isIdentifier(value.authorizationDomain) &&
    isIdentifier(value.generation) &&
    isWorkspaceRelativePath(value.relativePath) &&
    (!isGit || (isIdentifier(value.repositoryId) && isHex(value.commit, [40, 64])))
  );
}

/**
 * Takes lower case only, because the same digits in upper case would give another text and another
 * digest. The pattern alone would accept an empty string; the list of lengths rules that out.
 */
function isHex(value: unknown, lengths: readonly number[]): boolean {
  return typeof value === "string" && lengths.includes(value.length) && /^[0-9a-f]*$/.test(value);
}
