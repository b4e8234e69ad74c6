/*
 * Loads an assistant's profile: it resolves the folder to its real path, reads and checks
 * "profile.json", fills in defaults and then prepares the folders. Checking is finished before
 * anything on disk is changed, so a refused profile leaves the folder as it was. The "bot-v1"
 * layout is stricter than the classic one: the profile must agree with its binding, and more
 * folders and the database files are checked.
 */
import { chmodSync, lstatSync, mkdirSync, realpathSync, statSync } from "node:fs";
import { isAbsolute, join, resolve } from "node:path";
import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { AssistantBotBinding } from "@quillmoor/identity-core/types";
import { isFileError, readPrivateFile } from "@quillmoor/private-files/private-files";
import { membersOf } from "../values.ts";
import { botBinding } from "./bot-binding.ts";
import { CalendarSchedule } from "./calendar-schedule.ts";
import { resolveHarnesses } from "./harnesses.ts";
import { MemorySynthesisPolicy, type MemorySynthesisSettings } from "./memory-synthesis-policy.ts";
import { RunPolicy, type RunSettings } from "./run-policy.ts";

/** "profile.json", with what it may leave out filled in. */
export interface AssistantProfileFile {
  /** Absent for the classic layout, in which assistants may share one memory. */
  readonly layout?: "bot-v1";
  /** The one assignment that a "bot-v1" profile belongs to. */
  readonly botBinding?: AssistantBotBinding;
  readonly schema: 1;
  readonly assistantId: string;
  /**
   * In the "bot-v1" layout this is the canonical JSON of the owner's kind and id, such as
   * '["human","ann"]'.
   */
  readonly owner: string;
  readonly assistantName?: string;
  /**
   * Checked on loading but kept as written, so defaults for the engines are not filled in here.
   */
  readonly harnesses?: unknown;
  readonly telemetry?: { readonly enabled: boolean };
  readonly mode: "fixture" | "model";
  readonly concurrency: number;
  /**
   * Required in both modes, from 0 to 60000.
   */
  readonly fixtureDelayMs: number;
  readonly runPolicy: RunSettings;
  readonly memoryPolicy: MemorySynthesisSettings;
  readonly memoryDefaultScope: "agent" | "user";
  /**
   * Not allowed in the "bot-v1" layout.
   */
  readonly memoryRoot?: string;
  readonly timeZone: string;
  /**
   * An absolute path with links resolved, so it may differ from what the file says.
   */
  readonly workspace?: string;
}

export interface AssistantProfile {
  /** The folder of the profile, with no link in it. */
  readonly path: string;
  readonly config: AssistantProfileFile;
  /** Where the assistant's runner listens. */
  readonly socket: string;
}

/**
 * 8 MiB, that is 8 × 1024 × 1024.
 */
const MAX_PROFILE_BYTES = 8_388_608;
const FOLDERS = ["executions", "artifacts", "mailbox"];
/**
 * A parent must come before its children, because folders are made one level at a time.
 */
const BOT_FOLDERS = ["engines", "engines/codex", "engines/pi", "memory", "tmp", "outgoing", "attachments", "telemetry"];
/**
 * SQLite keeps its write-ahead log and shared memory in files beside the database, so these names
 * are checked too.
 */
const DATABASE_FILES = ["assistant.sqlite", "assistant.sqlite-wal", "assistant.sqlite-shm"];

/** Reads who an assistant is and how it works, and makes the folders that its profile lacks. */
export function loadProfile(directory: string): AssistantProfile {
  // Throws if the folder does not exist; it is never created here.
  const path = realpathSync(resolve(directory));
  const config = resolveProfile(readProfileFile(join(path, "profile.json")));
  prepareFolders(path, config);
  return { path, config, socket: join(path, "runner.sock") };
}

function readProfileFile(path: string): Record<string, unknown> {
  // lstat looks at the entry itself, where stat would follow the link and report its target.
  if (lstatSync(path).isSymbolicLink()) throw new Error("Profile cannot be a symlink");
  const bytes = readPrivateFile(path, (stats) => {
    if (!stats.isFile() || stats.size > MAX_PROFILE_BYTES) throw new Error("Invalid or oversized profile");
  });
  const profile: unknown = JSON.parse(String(bytes));
  // JSON that is no object, such as a list, becomes an empty profile and then fails as unsupported
  // or incomplete.
  return isRecord(profile) ? profile : {};
}

function resolveProfile(file: Record<string, unknown>): AssistantProfileFile {
  // Has to look at the raw file, before defaults are applied, so that a bot's missing scope is
  // noticed.
  requireLayout(file);
  const { schema, assistantId, owner, mode, fixtureDelayMs, memoryDefaultScope = "user" } = file;
  const { memoryRoot, timeZone = "UTC" } = file;
  if (schema !== 1 || !isName(assistantId) || !isName(owner)) throw new Error("Unsupported or incomplete profile");
  // Called for its errors alone; the result is dropped.
  resolveHarnesses(file);
  validateTelemetry(file.telemetry);
  if (mode !== "fixture" && mode !== "model") throw new Error("mode must be fixture or model");
  const concurrency = resolveConcurrency(file.concurrency);
  if (!isWholeNumber(fixtureDelayMs, 0, 60_000)) throw new Error("fixtureDelayMs must be 0..60000");
  const runPolicy = RunPolicy.resolve(file.runPolicy);
  const memoryPolicy = MemorySynthesisPolicy.resolve(file.memoryPolicy);
  if (memoryDefaultScope !== "agent" && memoryDefaultScope !== "user") {
    throw new Error("memoryDefaultScope must be agent or user");
  }
  if (memoryRoot !== undefined && !(isName(memoryRoot) && isAbsolute(memoryRoot))) {
    throw new Error("memoryRoot must be an explicit absolute path");
  }
  // The hour and minute are arbitrary: a whole schedule is built just to have its time zone
  // checked.
  CalendarSchedule.normalize({ kind: "calendar", timeZone, hours: [9], minutes: [0] });
  // The file is spread first so that resolved values replace raw ones, while members not known
  // here are carried along. The cast is needed because the compiler cannot follow the checks
  // above.
  return {
    ...file,
    concurrency,
    runPolicy,
    memoryPolicy,
    memoryDefaultScope,
    timeZone,
    ...(file.workspace !== undefined && { workspace: resolveWorkspace(file.workspace) }),
  } as unknown as AssistantProfileFile;
}

function requireLayout(file: Record<string, unknown>): void {
  if (file.layout === undefined) {
    // A binding without the layout is refused and not ignored, since nothing would hold the
    // profile to it.
    if (file.botBinding !== undefined) throw new Error("Bot binding requires bot-v1 layout");
    return;
  }
  if (file.layout !== "bot-v1") throw new Error("Unsupported profile layout");
  const { botId, owner } = botBinding(file.botBinding);
  // The owner is compared as text, so different spacing counts as a different owner.
  const isBound = file.assistantId === botId && file.owner === canonicalJson([owner.kind, owner.id]);
  if (!isBound || file.memoryRoot !== undefined || file.memoryDefaultScope !== "agent") {
    throw new Error("Bot profile binding or memory scope differs");
  }
}

function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/**
 * The default covers only undefined; null is refused like other values outside 1 to 8.
 */
export function resolveConcurrency(value: unknown = 8): number {
  if (!isWholeNumber(value, 1, 8)) throw new Error("concurrency must be 1..8");
  return value;
}

export function validateTelemetry(value: unknown): void {
  // Telemetry may be absent, but an empty object, another type or an additional member is refused.
  if (value !== undefined && typeof membersOf(value, ["enabled"])?.enabled !== "boolean") {
    throw new Error("telemetry accepts only an explicit enabled boolean");
  }
}

function resolveWorkspace(value: unknown): string {
  if (!isName(value) || !isAbsolute(value)) {
    throw new Error("Persisted workspace must be absolute; init resolves relative bindings");
  }
  // Throws when the path does not exist. A link to a folder is accepted, and its target is what
  // the profile then holds.
  const path = realpathSync(value);
  if (!statSync(path).isDirectory()) throw new Error("workspace must be an explicit existing directory");
  return path;
}

function prepareFolders(path: string, { layout }: AssistantProfileFile): void {
  // Applied on every load, so access granted to others in the meantime is taken away again.
  chmodSync(path, 0o700);
  for (const name of FOLDERS) makeRealFolder(join(path, name));
  if (layout === undefined) return;
  for (const name of BOT_FOLDERS) makeRealFolder(join(path, name));
  for (const name of DATABASE_FILES) {
    // A file that does not exist yet gives undefined and passes.
    if (lstatSync(join(path, name), { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error("Bot database cannot be a symlink");
    }
  }
}

function makeRealFolder(path: string): void {
  try {
    // Not recursive, so a missing parent is an error. The mode matters only for a new folder; one
    // that exists keeps its own.
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    // An existing entry is no failure yet; what it is gets decided below.
    if (!isFileError(error, "EEXIST")) throw error;
  }
  // Because lstat does not follow links, a link to a real folder is refused as well.
  if (!lstatSync(path).isDirectory()) throw new Error("Profile directory cannot be a symlink or file");
}
