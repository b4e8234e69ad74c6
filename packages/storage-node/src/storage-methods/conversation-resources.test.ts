/*
 * Checks the stored lifecycle records of conversations in two parts. The first covers writes and
 * reads: a batch is written whole or not at all, generations don't fall, and malformed records are
 * refused. The second covers the journal file, which is imported at the first open and compared by
 * digest at later ones. Tests with a journal use a temporary directory and rewrite the file
 * between opens, as each open reads it again.
 */
import assert from "node:assert/strict";
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openTestServerDatabase } from "../testing/server-database.ts";
import {
  type ConversationResourceRecord,
  conversationResourceLegacyJournal,
  conversationResourceMethods,
} from "./conversation-resources.ts";

/**
 * The names that may stand in a pending list when records are opened; "stranger" in the tests
 * below is deliberately not among them.
 */
const owners = ["engine", "files"];
const changedJournal = {
  message:
    "Conversation resource journal conversation-resources.json changed after its import; resolve it before starting",
};

test("a put writes all of its records, or none when one goes back to an older generation", () => {
  const resources = openResources();
  resources.putConversationResources([record("a", 5), record("b", 1)]);
  // The record b goes to generation 2 first, and then a fails, as 3 is below its stored 5. The
  // read below finds b at 1 again, so the rollback took back the earlier write too.
  assert.throws(() => resources.putConversationResources([record("b", 2), record("a", 3)]), {
    message: "Conversation resource generation regressed",
  });
  assert.deepEqual(resources.openConversationResources({ owners }), [record("a", 5), record("b", 1)]);
  // An equal generation is accepted, so state and pending list may change while the generation
  // stays at 5. The pending names keep their order.
  const archived = { ...record("a", 5), state: "archived" as const, pending: ["files", "engine"] };
  resources.putConversationResources([archived]);
  assert.deepEqual(resources.openConversationResources({ owners }), [archived, record("b", 1)]);
});

for (const [why, change] of [
  ["an empty pending name, which no open could read again", { pending: [""] }],
  ["a hole in its pending list", { pending: new Array(1) }],
  ["a pending name that is no text", { pending: [1] }],
  ["no thread", { threadId: "" }],
  ["a host id that is too long", { hostId: "x".repeat(1025) }],
  ["an unknown state", { state: "lost" }],
  ["generation 0", { generation: 0 }],
] as const) {
  test(`a record with ${why} is refused`, () => {
    const resources = openResources();
    // The valid record stands first, so the empty result below shows that it wasn't written before
    // the bad one was noticed.
    const rows = [record("a", 1), { ...record("b", 1), ...change } as unknown as ConversationResourceRecord];
    assert.throws(() => resources.putConversationResources(rows), { message: "Invalid conversation resource record" });
    assert.deepEqual(resources.openConversationResources({ owners }), []);
  });
}

test("an open refuses records that wait for an unknown owner", () => {
  const resources = openResources();
  // A write accepts any name that isn't empty, since it doesn't know the owners. Only an open is
  // given that list, and one unknown name makes it fail for all records.
  resources.putConversationResources([{ ...record("a", 1), pending: ["stranger"] }]);
  assert.throws(() => resources.openConversationResources({ owners }), {
    message: "Invalid conversation resource record",
  });
  assert.throws(() => resources.openConversationResources({ owners: [""] }), { message: "Invalid resource owners" });
});

test("a journal is imported once and may go afterwards, but not change", (t) => {
  const { resources, writeJournal, removeJournal } = openWithJournal(t);
  // The conversation a appears twice: the later record with generation 2 wins but keeps the first
  // place, and its extra field is left out.
  const rows = [record("a", 1), record("b", 1), { ...record("a", 2), note: "dropped" }];
  writeJournal({ version: 1, rows });
  const imported = [record("a", 2), record("b", 1)];
  assert.deepEqual(resources.openConversationResources({ owners }), imported);
  // The digest of the file equals the one stored at the import, so nothing is imported again.
  assert.deepEqual(resources.openConversationResources({ owners }), imported);
  writeJournal({ version: 1, rows: [] });
  assert.throws(() => resources.openConversationResources({ owners }), changedJournal);
  // Once its import is recorded, a missing journal is accepted, whereas a changed one is not.
  removeJournal();
  assert.deepEqual(resources.openConversationResources({ owners }), imported);
});

test("a journal that appears after the first open is refused", (t) => {
  const { resources, writeJournal } = openWithJournal(t);
  // This open finds no file and records that as its import. A journal written later then counts as
  // changed, even one without rows.
  assert.deepEqual(resources.openConversationResources({ owners }), []);
  writeJournal({ version: 1, rows: [] });
  assert.throws(() => resources.openConversationResources({ owners }), changedJournal);
});

test("a journal that can't be imported whole leaves nothing behind", (t) => {
  const { resources, writeJournal } = openWithJournal(t);
  // The last case has a valid record before the bad one. Neither that record nor a receipt of the
  // import may remain.
  for (const [journal, message] of [
    [{ version: 2, rows: [] }, "Invalid conversation resource journal"],
    [null, "Invalid conversation resource journal"],
    [
      { version: 1, rows: [record("a", 1), { ...record("b", 1), pending: ["stranger"] }] },
      "Invalid conversation resource record",
    ],
  ] as const) {
    writeJournal(journal);
    assert.throws(() => resources.openConversationResources({ owners }), { message });
  }
  // The import works on the same database after three failures, which it couldn't if one of them
  // had left a receipt.
  writeJournal({ version: 1, rows: [record("c", 1)] });
  assert.deepEqual(resources.openConversationResources({ owners }), [record("c", 1)]);
});

test("a journal isn't mixed with records that came another way", (t) => {
  const { resources, writeJournal } = openWithJournal(t);
  // Written before any open, so there are records but no receipt of an import. A journal with rows
  // is then refused rather than merged.
  resources.putConversationResources([record("a", 1)]);
  writeJournal({ version: 1, rows: [record("b", 1)] });
  assert.throws(() => resources.openConversationResources({ owners }), {
    message: "Conversation resources exist without an import receipt",
  });
});

function record(threadId: string, generation: number): ConversationResourceRecord {
  return { hostId: "host", threadId, state: "active", generation, pending: ["engine"] };
}

/**
 * Called without a journal, the methods skip the import altogether.
 */
function openResources(...journal: ReturnType<typeof conversationResourceLegacyJournal>[]) {
  return conversationResourceMethods(openTestServerDatabase().database, ...journal);
}

function openWithJournal(context: TestContext) {
  const directory = temporaryDirectory(context);
  // The same name that the journal looks for in its directory; with another one the file would
  // count as absent.
  const path = join(directory, "conversation-resources.json");
  return {
    resources: openResources(conversationResourceLegacyJournal(directory)),
    writeJournal: (journal: unknown) => writeFileSync(path, JSON.stringify(journal)),
    removeJournal: () => rmSync(path),
  };
}
