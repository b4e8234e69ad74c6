// A listing of 200 conversations narrowed to what the caller may discover, held against one query for their owners.
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

const fixture = openTestCollaboration();
const { service, database, host } = fixture;
const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
// Odd indexes belong to Ann and even ones to Ben, so half of the listing, 100 conversations, has
// to be filtered out.
host.conversations = Array.from({ length: 200 }, (_, index) => ({
  ref: fixture.ownThread(index % 2 ? ann : ben, `thread-${index}`),
}));

/**
 * All thread ids travel as one JSON array in a single parameter, so the statement is prepared once
 * whatever the number of ids.
 */
const owners = database.prepare<{ threadId: string; ownerActorId: string }>(`
  SELECT thread_id AS threadId, owner_actor_id AS ownerActorId FROM quillmoor_thread_relations
  WHERE thread_id IN (SELECT value FROM json_each(?))`);

/**
 * The baseline: the same host listing, one query for all owners and a filter by owner in memory,
 * without the service's other checks.
 */
async function plainDiscovery() {
  const { conversations } = await host.discover("", null);
  const found = owners.all(JSON.stringify(conversations.map(({ ref }) => ref.threadId)));
  const ownerOf = new Map(found.map(({ threadId, ownerActorId }) => [threadId, ownerActorId]));
  return conversations.filter(({ ref }) => ownerOf.get(ref.threadId) === ann.actorId);
}

const discovery = () => service.discover(ann, "", null);
await reportComparedTimes("listing 200 conversations", discovery, plainDiscovery, "one query", 3.5);
