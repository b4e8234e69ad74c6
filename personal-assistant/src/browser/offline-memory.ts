/*
 * Answers a request about a bot's memory straight from its folder. Request and binding are checked
 * before any path is touched, then the folders, the profile and the owner files, and only then is
 * the lock taken. Under the lock the memory is scanned, and what comes back is a function that
 * builds the answer after the release, which keeps the time under the lock short. Errors of both
 * stages end in `memoryBrowserFailure`.
 */
import { lstatSync, type Stats } from "node:fs";
import { join, resolve } from "node:path";
import { isRecord } from "@quillmoor/encoding/value-rules";
import type { AssistantBotBinding } from "@quillmoor/identity-core/types";
import { MemoryFileStore } from "../memory/memory-file-store.ts";
import { JOURNAL_PATH, MAX_JOURNAL_BYTES } from "../memory/memory-file-transaction.ts";
import { RootLock } from "../memory/root-lock.ts";
import { assertBotBinding, botBinding } from "../profile/bot-binding.ts";
import { loadProfile } from "../profile/profile.ts";
import { type MemoryBrowserAnswer, readMemoryBrowser } from "./memory-browser.ts";
import { MemoryBrowserError, memoryBrowserFailure } from "./memory-browser-failure.ts";
import { type MemoryBrowserRequest, validateMemoryBrowser } from "./memory-browser-request.ts";
import { createMemoryBrowserView } from "./memory-browser-view.ts";
import { readEvidence } from "./memory-evidence.ts";

/** Looks into a bot's memory without its runner, and changes nothing. Whatever goes wrong is an answer too. */
export function readOfflineMemory(directory: string, binding: unknown, raw: unknown): MemoryBrowserAnswer {
  let lock: RootLock | null = null;
  let answer: () => MemoryBrowserAnswer;
  try {
    const request = validateMemoryBrowser(raw);
    const bound = botBinding(binding);
    if (bound.owner.kind === "project") throw new MemoryBrowserError("invalid");
    if (request.action === "set" || request.action === "forget") throw new MemoryBrowserError("offline");
    const store = openMemory(directory, bound);
    lock = new RootLock(store.root);
    lock.acquire();
    answer = readLocked(store, request);
  } catch (error) {
    answer = () => memoryBrowserFailure(error);
  } finally {
    lock?.release();
  }
  try {
    return answer();
  } catch (error) {
    return memoryBrowserFailure(error);
  }
}

/** Reads what the answer needs. The rest of the work comes later, when the assistant may write again. */
function readLocked(store: MemoryFileStore, request: MemoryBrowserRequest): () => MemoryBrowserAnswer {
  // A journal that is present, even an empty one, means a transaction that its writer has to
  // finish or undo, so the files aren't scanned. The `false` reads the disk without staged texts.
  if (store.read(JOURNAL_PATH, false, MAX_JOURNAL_BYTES) !== null) throw new MemoryBrowserError("recovery_required");
  const { rows, images } = store.scan();
  const answer = () => {
    const view = createMemoryBrowserView({ rows, images, directory: store.shard("agent"), writable: false });
    return readMemoryBrowser(view, request, (ids) => readEvidence(store, ids));
  };
  // Sources come from a database beside the memory, so this answer is worked out while the lock is
  // held, and the function returned merely hands it over.
  if (request.action !== "sources") return answer;
  const sources = answer();
  return () => sources;
}

function openMemory(directory: string, binding: AssistantBotBinding): MemoryFileStore {
  const assistants = resolve(directory);
  const bots = join(assistants, "bots");
  const path = join(bots, binding.botId);
  // From the outermost folder inwards, as `lstatSync` spares only the last part of a path from
  // being followed: a link at `bots` would go unnoticed if the bot's folder alone were looked at.
  for (const folder of [assistants, bots, path]) {
    if (!provisioned(folder).isDirectory()) throw new MemoryBrowserError("storage");
  }
  // Comes before `loadProfile`, so that a missing profile is told apart as `not_provisioned`.
  provisioned(join(path, "profile.json"));
  const profile = loadProfile(path);
  if (profile.config.layout !== "bot-v1") throw new MemoryBrowserError("storage");
  assertBotBinding(profile.config.botBinding, binding);
  const store = new MemoryFileStore(profile, { readOnly: true });
  requireOwner(store);
  return store;
}

/** Looks at the path itself: a link isn't followed. */
function provisioned(path: string): Stats {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (found === undefined) throw new MemoryBrowserError("not_provisioned");
  return found;
}

function requireOwner(store: MemoryFileStore): void {
  const claim = store.json(store.ownerPath);
  const identity = store.json(store.agentPath);
  const isOwn = isRecord(claim) && claim.owner === store.owner;
  if (!isOwn || !isRecord(identity) || identity.id !== store.agentId || identity.owner !== store.owner) {
    throw new MemoryBrowserError("storage");
  }
}
