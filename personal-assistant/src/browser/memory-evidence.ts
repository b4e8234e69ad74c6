import { existsSync, lstatSync } from "node:fs";
import type { DatabaseSync } from "node:sqlite";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import type { MemoryFileStore } from "../memory/memory-file-store.ts";
import type { MemorySource } from "./memory-browser.ts";
import { MemoryBrowserError } from "./memory-browser-failure.ts";

const MAX_TEXT = 4000;

interface Message {
  readonly id: string;
  readonly text: string;
  readonly at: number;
}

/** What people said to the assistant, by the ids of their messages. Its own database is written elsewhere. */
export function readEvidence(store: MemoryFileStore, ids: readonly string[]): MemorySource[] {
  if (ids.length === 0) return [];
  const path = store.safe("assistant.sqlite");
  if (!existsSync(path)) return ids.map((id) => ({ id, unavailable: true }));
  refusePipes(path);
  return withReadOnlyDatabase(path, (database) => {
    refuseViews(database);
    requireOwnDatabase(database, store);
    const find = database.prepare(`
      SELECT message.id, message.text, message.at
      FROM conversation_message AS message JOIN conversation ON conversation.id = message.conversation_id
      WHERE message.id = ? AND message.role = 'user' AND conversation.assistant_id = ?`);
    return ids.map((id) => sourceOf(id, find.get(id, store.agentId) as unknown as Message | undefined));
  });
}

// Agents can write here, and the memory is locked until the answer is there.

/** SQLite would wait for a writer at a pipe in the place of the database or of its journals. */
function refusePipes(path: string): void {
  for (const suffix of ["", "-journal", "-wal", "-shm"]) {
    const found = lstatSync(path + suffix, { throwIfNoEntry: false });
    if (found && !found.isFile()) throw new MemoryBrowserError("storage");
  }
}

/** A view in the place of a table may never come to its end. */
function refuseViews(database: DatabaseSync): void {
  const view = database.prepare(`
    SELECT name FROM sqlite_schema
    WHERE type = 'view' AND name COLLATE NOCASE IN ('meta', 'conversation', 'conversation_message')`);
  if (view.get() !== undefined) throw new MemoryBrowserError("storage");
}

function requireOwnDatabase(database: DatabaseSync, { agentId, owner }: MemoryFileStore): void {
  const row = database.prepare("SELECT value FROM meta WHERE key = 'identity'").get();
  const identity: unknown = row ? JSON.parse(String(row.value)) : null;
  const isOwn = isRecord(identity) && identity.assistantId === agentId && identity.owner === owner;
  if (!isOwn) throw new MemoryBrowserError("storage");
}

function sourceOf(id: string, message: Message | undefined): MemorySource {
  if (message === undefined) return { id, unavailable: true };
  const { text, at } = message;
  return { id, text: text.slice(0, MAX_TEXT), at, truncated: text.length > MAX_TEXT };
}
