// One accepted message in a thread of 20,000, held against one read of the thread's names and one insert.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openHostDatabase } from "@quillmoor/sqlite-node/absent-owners/host-database";
import { ParticipantStore } from "./participant-store.ts";

const directory = mkdtempSync(join(tmpdir(), "quillmoor-participants-"));
try {
  const path = join(directory, "host.sqlite");
  // Closed before the store opens the same file, so that the measured connection is the only one.
  makeLongThread(path).close();
  const store = new ParticipantStore(path);
  let applied = 0;
  // Each call takes the next message id, since a repeated one would add no row and leave the order
  // as it was.
  const apply = () => store.apply("thread", [`new-${++applied}`], false);

  const plain = makeLongThread(join(directory, "plain.sqlite"));
  // The same query with which the store reads a thread's names.
  const names = plain.prepare(
    "SELECT login_name FROM vez_message_presence WHERE thread_id = ? GROUP BY login_name ORDER BY max(rowid)",
  );
  const insert = plain.prepare("INSERT INTO vez_message_presence VALUES ('thread', ?, ?)");
  let inserted = 0;
  const readAndInsert = () => {
    names.all("thread");
    insert.run(`new-${++inserted}`, "ann");
  };
  await reportComparedTimes("a message in a thread of 20,000", apply, readAndInsert, "one read and one insert", 1.5);
  store.close();
  plain.close();
} finally {
  // Runs after a failure too, so no large database stays behind.
  rmSync(directory, { recursive: true });
}

/** With the senders of some messages that aren't applied yet. */
function makeLongThread(path: string): DatabaseSync {
  const { database } = openHostDatabase(path);
  const present = database.prepare("INSERT INTO vez_message_presence VALUES ('thread', ?, ?)");
  const sender = database.prepare("INSERT INTO message_senders VALUES ('thread', ?, ?)");
  // One transaction for all 20,100 rows; otherwise each insert would be committed by itself.
  database.exec("BEGIN");
  // Fifty names take turns, so each has 400 messages.
  for (let count = 0; count < 20_000; count += 1) present.run(crypto.randomUUID(), `person-${count % 50}`);
  // Counts from 1 because `apply` raises its counter before use. The sender of `new-1` is
  // `person-1`, who already takes part and so moves to the end.
  for (let count = 1; count <= 100; count += 1) {
    sender.run(`new-${count}`, JSON.stringify({ kind: "employee", loginName: `person-${count % 50}` }));
  }
  database.exec("COMMIT");
  return database;
}
