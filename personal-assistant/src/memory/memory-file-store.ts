import { linkSync, lstatSync, realpathSync, rmSync, type Stats } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { randomUUID } from "@quillmoor/encoding/digests";
import { isRecord } from "@quillmoor/encoding/value-rules";
import {
  createPrivateFile,
  isFileError,
  readPrivateFile,
  writePrivateFile,
} from "@quillmoor/private-files/private-files";
import type { AssistantProfile } from "../profile/profile.ts";
import { type EntryKind, makeFolder, readFolder, removeFile, replaceFile, syncFolders } from "./folders.ts";
import { jsonText, parseMetadata } from "./memory-json.ts";
import { memoryProjectId, safeId } from "./memory-keys.ts";
import {
  type JoinedProject,
  joinedProjects,
  type ProjectAction,
  type ProjectRequest,
  type ProjectResource,
  projectResources,
  readMembership,
  readProject,
  type StagedProject,
  stageProject,
} from "./memory-projects.ts";
import type {
  MemoryFactChange,
  MemoryFactRow,
  MemoryRefresh,
  MemoryScope,
  MemoryTombstone,
  ProjectIdentity,
  ProjectMembership,
} from "./memory-rows.ts";
import { type MemoryScan, scanMemory } from "./memory-scan.ts";
import { stageRecords } from "./memory-staging.ts";
import { sleep } from "./sleep.ts";

export const MAX_FILE_BYTES = 8_388_608;
const MAX_FOLDERS = 512;
const MAX_FILES = 2048;
const JUST_NOW_MS = 1000;
const PATIENCE_MS = 250;
const RETRY_MS = 5;

interface AtomicOptions {
  /** Gets the folders that must still be synced, which is then left to the caller. */
  readonly unsynced?: Set<string>;
  /** Called right before the file changes, and leaves it as it is by raising. */
  readonly confirm?: () => void;
}

interface MemoryLocations {
  readonly root: string;
  readonly agent: string;
  readonly user: string | null;
  readonly projects: string | null;
}

/**
 * An assistant's memory in files that people can read and edit. A bot has one private shard in its profile; in the
 * classic layout agents share a root, with a shard for each scope. It serves one piece of work: staged changes stay in
 * memory until a transaction writes them. Names are relative to the root, with "/".
 */
export class MemoryFileStore {
  readonly readOnly: boolean;
  readonly profile: AssistantProfile;
  readonly agentId: string;
  readonly owner: string;
  /** Whether the memory is one private shard inside its assistant's profile. */
  readonly botLayout: boolean;
  readonly ownerPath: string;
  readonly agentPath: string;
  readonly membershipPath: string;
  readonly root: string;
  /** Changes that aren't on the disk yet: texts, or null for files to remove. */
  readonly staged = new Map<string, string | null>();
  /** The documents that the last scan read, as the disk held them then. */
  scanned: ReadonlyMap<string, string | null> = new Map();
  readonly #madeFrom = new Map<string, string | null>();
  /** How long this piece of work still waits for files that are being saved. */
  #patienceMs = PATIENCE_MS;

  constructor(profile: AssistantProfile, { readOnly = false } = {}) {
    const { path, config } = profile;
    this.readOnly = readOnly;
    this.profile = profile;
    this.agentId = safeId(config.assistantId);
    this.owner = config.owner;
    this.botLayout = config.layout === "bot-v1";
    this.ownerPath = this.botLayout ? "memory/.owner.json" : "owner.json";
    this.agentPath = this.botLayout ? "memory/.identity.json" : `agents/${this.agentId}/agent.json`;
    this.membershipPath = `agents/${this.agentId}/projects.json`;
    const root = resolve(this.botLayout ? path : (config.memoryRoot ?? join(path, "memory-space")));
    if (!readOnly) syncFolders(makeFolder(root));
    this.root = realpathSync(root);
  }

  /** Claims the root for its owner, and says whose memory it is. */
  initialize(): void {
    this.#refuseReadOnly();
    const claim = this.#establish(this.ownerPath, { owner: this.owner, schema: 1 });
    if (!isRecord(claim) || claim.owner !== this.owner) throw new Error("Memory root belongs to another owner");
    const name = this.profile.config.assistantName ?? this.agentId;
    const identity = this.#establish(this.agentPath, { id: this.agentId, name, owner: this.owner });
    if (!isRecord(identity) || identity.id !== this.agentId || identity.owner !== this.owner) {
      throw new Error("Memory agent identity differs");
    }
    if (!this.botLayout) this.#establish(this.membershipPath, { grants: {}, projects: [] });
  }

  // Reading

  /** The absolute path of a name that leads through no link. */
  safe(name: string): string {
    return this.#find(name).path;
  }

  /** Also tells what is there now, and whether its folder is. */
  #find(name: string): { path: string; found: Stats | undefined; hasFolder: boolean } {
    const parts = name.split("/");
    const isUnsafe = parts.some((part) => part === "" || part === "." || part === "..");
    if (isUnsafe || /[\\\0]/.test(name)) throw new Error("Unsafe memory path");
    let path = this.root;
    let found: Stats | undefined;
    let hasFolder = true;
    for (const part of parts) {
      hasFolder = path === this.root || found !== undefined;
      path = `${path}/${part}`;
      found = lstatSync(path, { throwIfNoEntry: false });
      if (found?.isSymbolicLink()) throw new Error("Memory symlinks are forbidden");
    }
    return { path, found, hasFolder };
  }

  /** The staged text, or the one on the disk; null for a missing file. */
  read(name: string, overlay = true, maxBytes = MAX_FILE_BYTES): string | null {
    const staged = overlay ? this.staged.get(name) : undefined;
    return staged === undefined ? (this.readBytes(name, maxBytes)?.toString() ?? null) : staged;
  }

  /** What the disk holds, whatever is staged. */
  readBytes(name: string, maxBytes = MAX_FILE_BYTES): Buffer | null {
    let bytes = this.#readOnce(name, maxBytes);
    while (!bytes?.length && this.#patienceMs > 0 && this.isBeingSaved(name)) {
      this.#patienceMs -= RETRY_MS;
      sleep(RETRY_MS);
      bytes = this.#readOnce(name, maxBytes);
    }
    return bytes;
  }

  /** Of an empty or missing file. Many editors empty it first, or make it its own backup, and write it a moment later. */
  isBeingSaved(name: string): boolean {
    if (!isDocument(name)) return false;
    const { path, found } = this.#find(name);
    const changedMs = found?.mtimeMs ?? lstatSync(`${path}~`, { throwIfNoEntry: false })?.ctimeMs ?? 0;
    return Math.abs(Date.now() - changedMs) < JUST_NOW_MS;
  }

  #readOnce(name: string, maxBytes: number): Buffer | null {
    const { path, found } = this.#find(name);
    if (found === undefined) return null;
    if (isEmptyFile(found)) return Buffer.alloc(0);
    return readPrivateFile(path, (opened) => {
      if (!opened.isFile() || opened.size > maxBytes) throw new Error("Invalid or oversized memory file");
      // A folder on the way may have become a link just before the file was opened.
      const { found } = this.#find(name);
      if (found?.ino !== opened.ino || found.dev !== opened.dev) throw new Error("Memory file path changed");
    });
  }

  /** Reads files of one folder that are nearly all missing or empty. */
  markers(folder: string): (name: string) => string | null {
    const path = this.safe(folder);
    return (name) => {
      const staged = this.staged.get(`${folder}/${name}`);
      if (staged !== undefined) return staged;
      const found = lstatSync(`${path}/${name}`, { throwIfNoEntry: false });
      if (found === undefined) return null;
      return isEmptyFile(found) ? "" : this.read(`${folder}/${name}`);
    };
  }

  json(name: string, fallback: unknown = null): unknown {
    const text = this.read(name);
    return text === null ? fallback : parseMetadata(name, text);
  }

  /** The names of the subfolders, in order. */
  directories(name: string): string[] {
    const entries = this.#entries(name);
    if (entries.size > MAX_FOLDERS) throw new Error("Memory directory exceeds scan limit");
    if (hasLink(entries)) throw new Error("Memory symlinks are forbidden");
    return namesOf(entries, "folder");
  }

  /** The names of the regular files, in order. */
  files(name: string): string[] {
    const entries = this.#entries(name);
    if (entries.size > MAX_FILES || hasLink(entries)) throw new Error("Invalid memory directory");
    return namesOf(entries, "file");
  }

  /** What the folder will hold once the staged changes are written. */
  #entries(name: string): Map<string, EntryKind> {
    const entries = readFolder(this.safe(name));
    const prefix = `${name}/`;
    for (const [path, text] of this.staged) {
      if (!path.startsWith(prefix)) continue;
      const [entry, ...below] = path.slice(prefix.length).split("/") as [string, ...string[]];
      if (below.length === 0 && text === null) entries.delete(entry);
      else if (text !== null) entries.set(entry, below.length === 0 ? "file" : "folder");
    }
    return entries;
  }

  // Changing

  /** `madeFrom` is the text that the new one was made from: if the disk holds another by then, nothing is written. */
  stage(name: string, text: string | null, madeFrom?: string | null): void {
    if (madeFrom !== undefined && !this.staged.has(name)) this.#madeFrom.set(name, madeFrom);
    // The disk can't hold half a character, and would give back another text than was staged.
    this.staged.set(name, text?.toWellFormed() ?? null);
  }

  stagedFrom(name: string): string | null | undefined {
    return this.#madeFrom.get(name);
  }

  /** Ends a piece of work: what was staged is forgotten, and what was scanned for it. */
  discardStaged(): void {
    this.staged.clear();
    this.#madeFrom.clear();
    this.scanned = new Map();
    this.#patienceMs = PATIENCE_MS;
  }

  /** Replaces or removes a file. */
  atomic(name: string, text: string | null, { unsynced, confirm = () => {} }: AtomicOptions = {}): void {
    this.#refuseReadOnly();
    const changed = text === null ? removeFile(this.safe(name), confirm) : this.#write(name, text, confirm);
    if (unsynced === undefined) syncFolders(changed);
    else for (const folder of changed) unsynced.add(folder);
  }

  #write(name: string, text: string, confirm: () => void): string[] {
    const { path, found, hasFolder } = this.#find(name);
    const made = hasFolder ? [] : makeFolder(dirname(path));
    // While it was made, somebody may have put a link on the way.
    if (!hasFolder) this.safe(name);
    if (text === "" && found === undefined) {
      confirm();
      // An empty file is whole from the start, and the sync of its folder keeps it.
      if (createPrivateFile(path)) return [...made, dirname(path)];
    }
    return [...made, ...replaceFile(path, text, confirm)];
  }

  /** Of several processes that write such a file at once, all go by the one that came first. */
  #establish(name: string, value: object): unknown {
    if (this.read(name) === null) this.#writeFirst(this.safe(name), jsonText(value));
    return this.json(name);
  }

  #writeFirst(path: string, text: string): void {
    const made = makeFolder(dirname(path));
    const temporary = join(this.root, `.owner-${randomUUID()}.tmp`);
    try {
      writePrivateFile(temporary, text);
      linkSync(temporary, path);
    } catch (error) {
      if (!isFileError(error, "EEXIST")) throw error;
    } finally {
      rmSync(temporary, { force: true });
    }
    syncFolders([...made, dirname(path)]);
  }

  #refuseReadOnly(): void {
    if (this.readOnly) throw new Error("Read-only memory store");
  }

  // Shards and projects

  /** The folder of the facts that an agent keeps for a scope. */
  shard(scope: MemoryScope, projectId: string | null = null, agentId = this.agentId): string {
    safeId(agentId);
    if (this.botLayout) {
      if (scope === "agent" && agentId === this.agentId) return "memory";
      throw new Error("Bot private memory cannot access another scope or writer");
    }
    if (scope === "agent") return `agents/${agentId}/memory`;
    if (scope === "user") return `user-memory/agents/${agentId}`;
    if (scope === "project") return `projects/${memoryProjectId(projectId)}/memory/agents/${agentId}`;
    throw new Error("Unknown memory scope");
  }

  membership(): ProjectMembership {
    return readMembership(this);
  }

  project(projectId: string): ProjectIdentity | null {
    return readProject(this, projectId);
  }

  resources(): ProjectResource[] {
    return projectResources(this);
  }

  projects(): JoinedProject[] {
    return joinedProjects(this);
  }

  stageProject(action: ProjectAction, request: ProjectRequest): StagedProject {
    return stageProject(this, action, request);
  }

  // Facts

  scan(): MemoryScan {
    const scan = scanMemory(this);
    const documents = [...scan.images].filter(([path]) => isDocument(path) && !this.staged.has(path));
    // Of what was staged by now, an earlier scan may know the text on the disk.
    const earlier = [...this.scanned].filter(([path]) => this.staged.has(path));
    this.scanned = new Map([...earlier, ...documents]);
    return scan;
  }

  stageRecords(
    before: readonly MemoryFactRow[],
    after: readonly MemoryFactChange[],
    tombstones: readonly MemoryTombstone[],
    refreshes: readonly MemoryRefresh[],
  ): void {
    stageRecords(this, before, after, tombstones, refreshes);
  }

  locations(): MemoryLocations {
    return {
      root: this.root,
      agent: this.safe(this.shard("agent")),
      user: this.botLayout ? null : this.safe(this.shard("user")),
      projects: this.botLayout ? null : this.safe("projects"),
    };
  }
}

/** Whether people edit a file, which they may do at any moment. */
function isDocument(name: string): boolean {
  return name.endsWith(".md");
}

/** Its content is known without opening it, as are most of the files of a memory. */
function isEmptyFile(stats: Stats): boolean {
  return stats.isFile() && stats.size === 0;
}

function hasLink(entries: ReadonlyMap<string, EntryKind>): boolean {
  return [...entries.values()].includes("link");
}

function namesOf(entries: ReadonlyMap<string, EntryKind>, wanted: EntryKind): string[] {
  return [...entries]
    .filter(([, kind]) => kind === wanted)
    .map(([name]) => name)
    .sort();
}
