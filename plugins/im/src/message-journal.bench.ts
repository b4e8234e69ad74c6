// An incoming message beside 10,900 stored ones, held against one raw insert with its commit into such a journal.
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { SwitchboardStore } from "./switchboard-store.ts";
import { incomingMessage } from "./testing/incoming-message.ts";

const directory = mkdtempSync(join(tmpdir(), "quillmoor-im-"));
try {
  await compare("short", "x".repeat(100));
  await compare("long", "x".repeat(16_384));
} finally {
  rmSync(directory, { recursive: true });
}

/**
 * Fills one journal, then copies it, so that both ways of inserting start from equal files and
 * neither adds rows to the other's.
 */
async function compare(kind: string, text: string): Promise<void> {
  const [path, rawPath] = [join(directory, kind), join(directory, `raw-${kind}`)];
  // Opening a store once creates the table that the plain connection then inserts into.
  new SwitchboardStore(path).close();
  const filled = openConnection(path);
  const fill = inserter(filled, text);
  // Without this transaction, each of the 10,900 inserts would commit by itself.
  filled.exec("BEGIN");
  // The 9,950 settled messages stay below the 10,000 that a prune keeps, and the 950 open ones
  // leave room for 74 more before the limit of 1,024 answers "busy".
  for (let count = 0; count < 10_900; count += 1) fill(count < 9950 ? "delivered" : "accepted");
  filled.exec("COMMIT");
  filled.close();
  copyFileSync(path, rawPath);

  const store = new SwitchboardStore(path);
  const raw = openConnection(rawPath);
  // No transaction is open on this connection, so each timed insert includes its own commit.
  const insert = inserter(raw, text);
  const accept = () => store.accept(incomingMessage(crypto.randomUUID(), text));
  await reportComparedTimes(`a message beside 10,900 ${kind} ones`, accept, () => insert("routing"), "a raw insert", 5);
  store.close();
  raw.close();
}

function inserter(connection: DatabaseSync, text: string): (state: string) => void {
  const insert = connection.prepare(`
    INSERT INTO im_messages (id, channel_id, fingerprint, actor_id, source, text, route_revision, state, created_at,
      updated_at) VALUES (?, ?, 'print', 'actor', 'source', ?, 1, ?, ?, 0)`);
  // Spreads the rows over five channels: the first goes to channel-1, the fifth to channel-0.
  let last = 0;
  return (state) => {
    last += 1;
    insert.run(crypto.randomUUID(), `channel-${last % 5}`, text, state, Date.now());
  };
}
