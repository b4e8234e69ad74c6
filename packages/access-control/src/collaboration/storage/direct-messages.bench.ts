// A direct message that asks its receiver to work, held against the same reads and writes as prepared statements.
import { randomUUID } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { rawDirectMessage } from "../../testing/raw-direct-message.ts";
import { TestCollaboration } from "../../testing/test-collaboration.ts";

const SENDS = 200;

const cleanUps: (() => void)[] = [];
/**
 * Stands in for a test context: the one method given collects the clean-ups, which are run by hand
 * at the end.
 */
const server = openTestServerFile({ after: (cleanUp) => cleanUps.push(cleanUp) });
const fixture = new TestCollaboration(server, server.clock);
const { database, service } = fixture;
const ann = fixture.human("Ann");
const helper = await fixture.boundBot("Helper");
// Both permissions are needed, as the message is sent and also queues a turn.
fixture.grant(ann, helper.actorId, "message.send", "execution.queue");

const rawSend = rawDirectMessage(database, ann.actorId, helper.actorId);

function send(): void {
  const execution = { mode: "queue" };
  service.send(ann, {
    targetActorId: helper.actorId,
    content: "Please go on",
    idempotencyKey: randomUUID(),
    execution,
  });
}

function times(action: () => void): () => void {
  return () => {
    for (let count = 0; count < SENDS; count += 1) action();
  };
}

await reportComparedTimes(`${SENDS} messages that queue a turn`, times(send), times(rawSend), "raw SQL", 1.25);
// The service is closed before the clean-ups run, while its database file is still there.
await service.close();
for (const cleanUp of cleanUps) cleanUp();
