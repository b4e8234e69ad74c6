import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import type { MemoryScope, ProjectIdentity, ProjectMembership } from "./memory-rows.ts";

export const MAX_FILE_BYTES = 8_388_608;

export interface AtomicOptions {
  /** Gets the folders that must still be synced, which is then left to the caller. */
  readonly unsynced?: Set<string>;
  /** Called right before the file changes, and leaves it as it is by raising. */
  readonly confirm?: () => void;
}

/** The files of one memory, as scans, staging and transactions see them. Names are relative to the root, with "/". */
export interface MemoryFiles {
  readonly profile: { readonly path: string };
  readonly root: string;
  readonly agentId: string;
  readonly owner: string;
  /** Whether the memory is one private shard inside its assistant's profile. */
  readonly botLayout: boolean;
  readonly ownerPath: string;
  readonly agentPath: string;
  readonly membershipPath: string;
  /** Changes that aren't on the disk yet: texts, or null for files to remove. */
  readonly staged: ReadonlyMap<string, string | null>;

  /** The absolute path of a name that leads through no link. */
  safe(name: string): string;
  /** The staged text, or the one on the disk; null for a missing file. */
  read(name: string, overlay?: boolean, maxBytes?: number): string | null;
  /** What the disk holds, whatever is staged. */
  readBytes(name: string, maxBytes?: number): Buffer | null;
  /** Reads files of one folder that are nearly all missing or empty. */
  markers(folder: string): (name: string) => string | null;
  json(name: string, fallback?: unknown): unknown;
  /** The names of the subfolders, in order. */
  directories(name: string): string[];
  /** The names of the regular files, in order. */
  files(name: string): string[];

  /** `madeFrom` is the text that the new one was made from: if the disk holds another by then, nothing is written. */
  stage(name: string, text: string | null, madeFrom?: string | null): void;
  stagedFrom(name: string): string | null | undefined;
  /** The documents that the last scan read, as the disk held them then. */
  readonly scanned: ReadonlyMap<string, string | null>;
  /** Ends a piece of work: what was staged is forgotten, and what was scanned for it. */
  discardStaged(): void;
  /** Replaces or removes a file. */
  atomic(name: string, text: string | null, options?: AtomicOptions): void;

  /** The folder of the facts that an agent keeps for a scope. */
  shard(scope: MemoryScope, projectId?: string | null, agentId?: string): string;
  membership(): ProjectMembership;
  project(projectId: string): ProjectIdentity | null;
}

/** How every JSON file of a memory is written. */
export function jsonText(value: unknown): string {
  return `${canonicalJson(value)}\n`;
}

export function parseMetadata(name: string, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`Malformed memory metadata: ${name}`);
  }
}
