// A sync of a note of 100 KB, with and without an edit, held against the library's own load, merge and encoding plus
// one upsert.
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { applyUpdate, Doc, encodeStateAsUpdate, encodeStateVector } from "yjs";
import { NOTE_TEXT, ThreadNoteStore } from "./thread-note-store.ts";

const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");
const plainExchange = openPlainExchange();
const store = new ThreadNoteStore(openTestServerDatabase());
const exchange = (update: Uint8Array, vector: Uint8Array) =>
  store.exchange("server", "thread", base64(update), base64(vector));

const plainEdit = editor(plainExchange);
const edit = editor(exchange);
const vector = encodeStateVector(new Doc());
const read = () => exchange(new Uint8Array(), vector);
await reportComparedTimes("an edit of a thread's note", edit, plainEdit, "the library and one upsert", 2.5);
await reportComparedTimes("a sync without an edit", read, plainEdit, "the library and one upsert", 2.5);

/** A client that goes on writing in the middle of its note: such a state is larger than its text. */
function editor(send: (update: Uint8Array, vector: Uint8Array) => unknown): () => void {
  const client = new Doc();
  const text = client.getText(NOTE_TEXT);
  const insert = () => text.insert(text.length >> 1, "word");
  while (encodeStateAsUpdate(client).length < 100_000) for (let count = 0; count < 100; count += 1) insert();
  send(encodeStateAsUpdate(client), encodeStateVector(client));
  return () => {
    const known = encodeStateVector(client);
    insert();
    send(encodeStateAsUpdate(client, known), encodeStateVector(client));
  };
}

function openPlainExchange() {
  const { database } = openTestServerDatabase();
  const find = database.prepare<{ state: Uint8Array }>("SELECT state FROM thread_notes WHERE thread_id = 'thread'");
  const put = database.prepare("INSERT OR REPLACE INTO thread_notes VALUES ('server', 'thread', ?, 0)");
  return (update: Uint8Array, vector: Uint8Array) => {
    const document = new Doc();
    const stored = find.get();
    if (stored) applyUpdate(document, stored.state);
    applyUpdate(document, update);
    put.run(encodeStateAsUpdate(document));
    return encodeStateAsUpdate(document, vector);
  };
}
