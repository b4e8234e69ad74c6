import { join } from "node:path";
import { sha256Hex, utf8Decode } from "@quillmoor/encoding/digests";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { readFileIfPresent } from "@quillmoor/private-files/private-files";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";

const STATES = ["active", "archived", "deleted"] as const;

/** Where the lifecycle of a conversation on its host stands. */
export interface ConversationResourceRecord {
  readonly hostId: string;
  readonly threadId: string;
  readonly state: (typeof STATES)[number];
  /** Never falls. */
  readonly generation: number;
  /** The resource owners that still have work to do for the conversation. */
  readonly pending: readonly string[];
}

/** The file that held the records before the database did. */
export interface ConversationResourceJournal {
  readonly name: string;
  readonly read: () =>
    | { readonly kind: "absent" }
    | { readonly kind: "present"; readonly sha256: string; readonly text: string };
}

export function conversationResourceLegacyJournal(directory: string): ConversationResourceJournal {
  const name = "conversation-resources.json";
  return {
    name,
    read() {
      const bytes = readFileIfPresent(join(directory, name));
      return bytes === null
        ? { kind: "absent" }
        : { kind: "present", sha256: sha256Hex(bytes), text: utf8Decode(bytes) };
    },
  };
}

type OwnerTest = (name: unknown) => boolean;

/** The lifecycle records of all conversations. A legacy journal is imported once, at the first open. */
export function conversationResourceMethods(
  database: SqlDatabase,
  legacyJournal?: ConversationResourceJournal,
  now: () => number = Date.now,
) {
  const findImport = database.prepare<{ sha256: string }>(
    "SELECT sha256 FROM conversation_resource_imports WHERE source = ?",
  );
  const recordImport = database.prepare(
    "INSERT INTO conversation_resource_imports (source, sha256, rows, imported_at) VALUES (?, ?, ?, ?)",
  );
  const findAny = database.prepare("SELECT 1 FROM conversation_resources LIMIT 1");
  const readAll = database.prepare<{ pending: string }>(
    "SELECT host_id AS hostId, thread_id AS threadId, state, generation, pending FROM conversation_resources",
  );
  const insertion =
    "INSERT INTO conversation_resources (host_id, thread_id, state, generation, pending) VALUES (?, ?, ?, ?, ?)";
  const insert = database.prepare(insertion);
  const put = database.prepare(`${insertion}
    ON CONFLICT (host_id, thread_id) DO UPDATE
    SET state = excluded.state, generation = excluded.generation, pending = excluded.pending
    WHERE excluded.generation >= conversation_resources.generation`);

  function importOnce({ name, read }: ConversationResourceJournal, isOwner: OwnerTest): void {
    const file = read();
    const imported = findImport.get(name);
    if (imported) {
      if (file.kind === "absent" || file.sha256 === imported.sha256) return;
      throw new Error(`Conversation resource journal ${name} changed after its import; resolve it before starting`);
    }
    const records = file.kind === "present" ? journalRecords(file.text, isOwner) : [];
    database.transaction(() => {
      if (findImport.get(name)) throw new Error("Conversation resource import raced");
      if (records.length > 0 && findAny.get()) {
        throw new Error("Conversation resources exist without an import receipt");
      }
      for (const record of records) insert.run(...columns(record));
      recordImport.run(name, file.kind === "present" ? file.sha256 : "absent", records.length, now());
    });
  }

  return {
    /** Every record. `owners` names all who may stand in a pending list. */
    openConversationResources({ owners }: { readonly owners: readonly string[] }): ConversationResourceRecord[] {
      if (!Array.isArray(owners) || !owners.every(isOwnerName)) throw new Error("Invalid resource owners");
      const known = new Set<unknown>(owners);
      const isOwner: OwnerTest = (name) => known.has(name);
      if (legacyJournal) importOnce(legacyJournal, isOwner);
      return readAll.all().map((row) => resourceRecord({ ...row, pending: parseJson(row.pending) }, isOwner));
    },

    /** Writes all of the records, or none when one of them would go back to an older generation. */
    putConversationResources(rows: readonly ConversationResourceRecord[]): void {
      if (!Array.isArray(rows)) throw new Error("Invalid conversation resource write");
      // An empty name would pass here and then fail every open, for all records.
      const records = rows.map((row) => resourceRecord(row, isOwnerName));
      database.transaction(() => {
        for (const record of records) {
          if (!changed(put.run(...columns(record)))) throw new Error("Conversation resource generation regressed");
        }
      });
    },
  };
}

function isOwnerName(name: unknown): boolean {
  return typeof name === "string" && name !== "";
}

function columns({ hostId, threadId, state, generation, pending }: ConversationResourceRecord) {
  return [hostId, threadId, state, generation, JSON.stringify(pending)];
}

function journalRecords(text: string, isOwner: OwnerTest): ConversationResourceRecord[] {
  const journal = parseJson(text) as { version?: unknown; rows?: unknown } | null | undefined;
  if (journal?.version !== 1 || !Array.isArray(journal.rows)) throw new Error("Invalid conversation resource journal");
  // Of two records of one conversation the later holds, in the place of the first.
  const records = new Map<string, ConversationResourceRecord>();
  for (const row of journal.rows) {
    const record = resourceRecord(row, isOwner);
    records.set(JSON.stringify([record.hostId, record.threadId]), record);
  }
  return [...records.values()];
}

/** Nothing for a text that isn't JSON: the callers refuse that in their own words. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function resourceRecord(value: unknown, isOwner: OwnerTest): ConversationResourceRecord {
  const { hostId, threadId, state, generation, pending } = (value ?? {}) as ConversationResourceRecord;
  // Copied before the test, which would skip the holes of a sparse list.
  const names = Array.isArray(pending) ? [...pending] : null;
  if (
    isText(hostId, { max: 1024 }) &&
    isText(threadId, { max: 1024 }) &&
    STATES.includes(state) &&
    isWholeNumber(generation, 1) &&
    names?.every(isOwner)
  ) {
    return { hostId, threadId, state, generation, pending: names };
  }
  throw new Error("Invalid conversation resource record");
}
