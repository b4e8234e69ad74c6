/*
 * Tests how a stored note takes in Yjs updates from clients and answers with what they lack. Most
 * tests open a fresh server database, send base64 updates through the store and then read the note
 * back as a new document, so that they judge the stored state and not only the answer. The first
 * ones cover merging, order of arrival and needless writes. The rest send updates that are
 * malformed, too large, too deep or too slow to merge, and mostly check that the note survives
 * them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { applyUpdate, Doc, encodeStateAsUpdate, encodeStateVector, Map as YMap } from "yjs";
import { conflictingLetters } from "./testing/conflicting-letters.ts";
import { NOTE_TEXT, ThreadNoteStore } from "./thread-note-store.ts";

const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");
/**
 * The state vector of a client that has nothing, which makes the answer hold the whole note.
 */
const EMPTY_VECTOR = base64(encodeStateVector(new Doc()));
const EMPTY_UPDATE = base64(encodeStateAsUpdate(new Doc()));
const TOO_LARGE = { message: "Note is too large" };

function openNotes() {
  const server = openTestServerDatabase();
  const store = new ThreadNoteStore(server, server.clock.now);
  const rows = server.database.prepare<{ updated_at: number }>("SELECT updated_at FROM thread_notes");
  return {
    clock: server.clock,
    // One time for each stored note, so an empty list means that nothing was written.
    changedAt: () => rows.all().map((row) => row.updated_at),
    exchange: (update: string, vector = EMPTY_VECTOR) => store.exchange("server", "thread", update, vector).update,
    // An empty string stands for no update, so reading sends no edit.
    read: () => documentOf(store.exchange("server", "thread", "", EMPTY_VECTOR).update),
  };
}

function documentOf(update: string): Doc {
  const document = new Doc();
  applyUpdate(document, Buffer.from(update, "base64"));
  return document;
}

/**
 * Each document gets a random client id, so two notes made here merge into one that holds both
 * texts, even equal ones.
 */
function noteOf(text: string): Doc {
  const document = new Doc();
  document.getText(NOTE_TEXT).insert(0, text);
  return document;
}

test("clients that edit at the same time end with the same text, each sent only what it lacks", () => {
  const notes = openNotes();
  const synchronize = (client: Doc) => {
    const answer = notes.exchange(base64(encodeStateAsUpdate(client)), base64(encodeStateVector(client)));
    applyUpdate(client, Buffer.from(answer, "base64"));
    return answer;
  };
  // A thousand letters make an answer with the whole note easy to tell from one with the news
  // alone.
  const [ann, ben] = [noteOf("x".repeat(1000)), new Doc()];
  synchronize(ann);
  synchronize(ben);
  ann.getText(NOTE_TEXT).insert(0, "Ann. ");
  // Position 1000 is the end of ben's copy, which lacks ann's five characters at the front.
  ben.getText(NOTE_TEXT).insert(1000, " Ben.");
  synchronize(ann);
  synchronize(ben);
  // Ann's earlier exchange came before ben sent his edit, so this answer brings her " Ben." and
  // not the thousand letters again.
  assert.ok(synchronize(ann).length < 100);
  const text = `Ann. ${"x".repeat(1000)} Ben.`;
  for (const client of [ann, ben, notes.read()]) assert.equal(client.getText(NOTE_TEXT).toString(), text);
});

test("only news is written", () => {
  const notes = openNotes();
  assert.equal(notes.exchange(""), EMPTY_UPDATE);
  assert.equal(notes.exchange(EMPTY_UPDATE), EMPTY_UPDATE);
  assert.deepEqual(notes.changedAt(), []);
  const written = notes.clock.time;
  const update = base64(encodeStateAsUpdate(noteOf("text")));
  assert.equal(notes.exchange(update), update);
  // Moves the clock, so that a needless write would show as a later time.
  notes.clock.time += 1;
  assert.deepEqual([notes.exchange(update), notes.exchange("")], [update, update]);
  assert.deepEqual(notes.changedAt(), [written]);
});

test("an edit that overtakes the one it builds on waits for it", () => {
  const notes = openNotes();
  const client = noteOf("a");
  const first = encodeStateAsUpdate(client);
  const known = encodeStateVector(client);
  client.getText(NOTE_TEXT).insert(1, "b");
  // Holds only the "b", since `known` was taken before that edit. Its place refers to the "a",
  // which the server doesn't have yet.
  notes.exchange(base64(encodeStateAsUpdate(client, known)));
  assert.equal(notes.read().getText(NOTE_TEXT).toString(), "");
  // The "b" must have been stored although it didn't show: nobody sends it a second time.
  notes.exchange(base64(first));
  assert.equal(notes.read().getText(NOTE_TEXT).toString(), "ab");
});

test("an edit that is stored while another one is being merged is kept", () => {
  const server = openTestServerDatabase();
  const write = (store: ThreadNoteStore, text: string) =>
    store.exchange("server", "thread", base64(encodeStateAsUpdate(noteOf(text))), EMPTY_VECTOR).update;
  let isFirst = true;
  const slow = new ThreadNoteStore({
    ...server,
    database: {
      inTransaction: false,
      exec: (sql) => server.database.exec(sql),
      prepare: (sql) => server.database.prepare(sql),
      transaction(action) {
        // Another store writes just before the slow store's transaction begins, so anything that
        // the slow one read earlier is out of date by then. The write uses the plain database and
        // doesn't come through here again.
        if (isFirst) write(new ThreadNoteStore(server), "Ben.");
        isFirst = false;
        return server.database.transaction(action);
      },
    },
  });
  const text = documentOf(write(slow, "Ann.")).getText(NOTE_TEXT).toString();
  // Which text stands first depends on the random client ids, so only their presence is checked.
  assert.deepEqual([text.includes("Ann."), text.includes("Ben.")], [true, true]);
});

test("a note that grows too large stays as it was", () => {
  const notes = openNotes();
  const client = noteOf("x".repeat(65_536));
  notes.exchange(base64(encodeStateAsUpdate(client)));
  // The note was accepted with 65,536 letters; this one more is too many.
  client.getText(NOTE_TEXT).insert(0, "x");
  assert.throws(() => notes.exchange(base64(encodeStateAsUpdate(client))), TOO_LARGE);
  const ballast = new Doc();
  // Lies outside the note's text, so the size of the whole state must count, not just the length
  // of the text.
  ballast.getMap("elsewhere").set("ballast", new Uint8Array(500_000));
  assert.throws(() => notes.exchange(base64(encodeStateAsUpdate(ballast))), TOO_LARGE);
  assert.equal(notes.read().getText(NOTE_TEXT).length, 65_536);
});

// Each case breaks one rule. The text in the alphabet of URLs has a valid length, and the long one
// is well-formed base64 that decodes to 524,295 bytes.
for (const [why, text] of [
  ["no text", null],
  ["without padding", EMPTY_UPDATE.replaceAll("=", "")],
  ["followed by a line break", `${EMPTY_UPDATE}\n`],
  ["in the alphabet of URLs", "-_-_"],
  ["too long", "A".repeat(699_060)],
] as const) {
  test(`an update that is ${why} is refused`, () => {
    const notes = openNotes();
    assert.throws(() => notes.exchange(text as string), { message: "Invalid note update" });
    // The state vector is held to the same rules as the update.
    assert.throws(() => notes.exchange("", text as string), { message: "Invalid note update" });
  });
}

test("whatever bytes a client sends, the stored note loads again and can be edited", () => {
  const notes = openNotes();
  const genuine = encodeStateAsUpdate(noteOf("A note"));
  let accepted = 0;
  for (let position = 0; position < genuine.length; position += 1) {
    for (const change of [1, 3, 64, 255]) {
      const damaged = Uint8Array.from(genuine);
      // A byte wraps at 256, so adding 255 lowers it by one and turns 0 into 255.
      damaged[position]! += change;
      try {
        notes.exchange(base64(damaged));
        accepted += 1;
      } catch {
        // Refused by the library: then the note is as it was.
      }
      // Stands outside the `try`: a stored state that no longer loads must fail the test, whether
      // the update was accepted or refused. Accepted damage stays in the note for the next rounds.
      notes.read();
    }
  }
  // Without this, the test would also pass if every damaged update were refused.
  assert.ok(accepted > 10, "some damage must look like an update");
  notes.exchange(base64(encodeStateAsUpdate(noteOf("An honest edit"))));
  assert.match(notes.read().getText(NOTE_TEXT).toString(), /An honest edit/);
});

// The library takes these, but not what it makes of them.
for (const [why, updates] of [
  ["an empty entry", ["AQEBAAAAAA=="]],
  ["entries that wait for themselves", ["AQEBAAAFAA==", "AQQBAgcAAQEFAXDHBAMCAwEAAqEBCQEA"]],
] as const) {
  test(`a note survives ${why}`, () => {
    const notes = openNotes();
    notes.exchange(base64(encodeStateAsUpdate(noteOf("A note"))));
    // Covers the whole series, as an earlier update may be accepted and only a later one refused.
    assert.throws(() => updates.map((update) => notes.exchange(update)));
    assert.equal(notes.read().getText(NOTE_TEXT).toString(), "A note");
  });
}

for (const [when, update] of [
  ["while it is merged", conflictingLetters(24_000)],
  ["at every later read", conflictingLetters(5000, 1)],
] as const) {
  test(`an update that would keep the server busy for seconds ${when} is refused, and the note is as it was`, () => {
    const notes = openNotes();
    notes.exchange(base64(encodeStateAsUpdate(noteOf("A note"))));
    // Counts the processor time of this thread alone, in microseconds, so other load on the
    // machine doesn't matter. Divided by 1000, the limit below is ten seconds.
    const before = process.threadCpuUsage();
    assert.throws(() => notes.exchange(update), { message: "Invalid note update" });
    const { user, system } = process.threadCpuUsage(before);
    assert.ok((user + system) / 1000 < 10_000, "to its end the merge takes the processor half a minute");
    assert.equal(notes.read().getText(NOTE_TEXT).toString(), "A note");
  });
}

test("a merge may take longer when others have the processor for a while, but not for ever", () => {
  const server = openTestServerDatabase();
  const update = encodeStateAsUpdate(noteOf("A note"));
  let interruptions = 0;
  // Stands in for a stored state whose reading is held up: asking for its length puts the thread
  // to sleep while interruptions are left.
  class SlowlyRead extends Uint8Array {
    override get length(): number {
      if (interruptions > 0) {
        interruptions -= 1;
        // The value is 0 as expected and nobody wakes the thread, so it waits for up to a minute
        // without using the processor.
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 60_000);
      }
      return super.length;
    }
  }
  const notes = new ThreadNoteStore({
    ...server,
    database: {
      ...server.database,
      // Every statement yields the same row and can do nothing but `get`, which is enough because
      // these exchanges bring no update to write.
      prepare: () => ({ get: () => ({ state: new SlowlyRead(update) }) }) as never,
    },
  });
  const read = () => notes.exchange("server", "thread", "", EMPTY_VECTOR).update;
  interruptions = 1;
  assert.equal(read(), base64(update));
  interruptions = 2;
  assert.throws(read, { message: "Invalid note update" });
  // Both waits were begun, so the refusal didn't come from the first one alone.
  assert.equal(interruptions, 0);
});

test("values nested so deeply that they may not load again are refused", () => {
  const notes = openNotes();
  const nested = (depth: number) => {
    const client = new Doc();
    // A depth of 3 gives "[[[]]]", an array within an array within an array.
    client.getMap("elsewhere").set("nested", JSON.parse("[".repeat(depth) + "]".repeat(depth)));
    return base64(encodeStateAsUpdate(client));
  };
  notes.exchange(nested(50));
  assert.throws(() => notes.exchange(nested(500)), { message: "Invalid note update" });
});

test("an update is read before room is made for all that it claims to hold", () => {
  // One client with 2 ** 49 - 1 entries, none of which follow.
  const update = Uint8Array.from([1, 255, 255, 255, 255, 255, 255, 127, 1, 0]);
  // This message comes from running out of bytes while reading, which shows that the claimed
  // number of entries was not believed beforehand.
  assert.throws(() => openNotes().exchange(base64(update)), { message: "Unexpected end of array" });
});

test("changing parts nested by the thousand is no more work than making them", () => {
  const notes = openNotes();
  const client = new Doc();
  client.clientID = 1;
  // Empties the list of changed parts before the client calls its own observers, so that the
  // client itself is spared the slow walk described below.
  client.on("beforeObserverCalls", ({ changed }) => changed.clear());
  const parts = [client.getMap<unknown>("elsewhere")];
  client.transact(() => {
    for (let depth = 0; depth < 3000; depth += 1) {
      const part = new YMap<unknown>();
      // Each part goes into the one before it, which makes a single chain of 3001 maps with the
      // root.
      parts.at(-1)?.set("", part);
      parts.push(part);
    }
  });
  const send = () => notes.exchange(base64(encodeStateAsUpdate(client)));
  // Stores the chain first, so that the second update changes parts which already exist.
  send();
  client.transact(() => {
    // Changes all 3001 parts at once. Telling observers means climbing from each part through all
    // its parents, about 4.5 million steps in total.
    for (const part of parts) part.set("a", 1);
  });
  // Done in vain for observers, it would take so long that the update is refused.
  send();
});
