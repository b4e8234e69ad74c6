// Permission checks and reloads of a registry that fits into memory, held against plain maps, and checks of one that is
// read row by row, held against bare statements.
import { sha256Hex } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { createBot } from "../../testing/test-actors.ts";
import { ActorStore } from "./actor-store.ts";

const ACTION = "message.send";
const CHECKS = 20_000;

{
  const registered = registry(1500, 100);
  const { actorId } = registered.context;
  // Built once, outside the timed part. Each lookup still has to serialize its key, so that cost
  // counts for the plain map as well.
  const keyed = registered.rows();
  await reportChecks(registered, "a map lookup", {
    isCurrent: () => keyed.get(JSON.stringify(["actor", actorId])),
    can: (resource) => keyed.get(JSON.stringify(["grant", actorId, resource, ACTION])),
  });
}

{
  const registered = registry(90_000, 2000);
  const { context, database } = registered;
  const { actorId, credentialId } = context;
  const findActor = database.prepare("SELECT * FROM actors WHERE id = ?");
  const findCredential = database.prepare("SELECT * FROM actor_credentials WHERE id = ?");
  const findGrant = database.prepare("SELECT 1 FROM actor_grants WHERE actor_id = ? AND resource = ? AND action = ?");
  // The statements are prepared beforehand, so only running them is timed: two for isCurrent, and
  // a third for the grant in can.
  const isCurrent = () => [findActor.get(actorId), findCredential.get(credentialId)];
  await reportChecks(registered, "its SELECTs", {
    isCurrent,
    can: (resource) => [...isCurrent(), findGrant.get(actorId, resource, ACTION)],
  });
}

// Both shapes load about as many rows, because a bot brings an actor and a credential: 1500 + 2 *
// 100 and 100 + 2 * 800 are both 1700. What differs is whether grants or bots dominate.
for (const [grants, bots] of [
  [1500, 100],
  [100, 800],
] as const) {
  const { actors, rows } = registry(grants, bots);
  await reportComparedTimes(
    `reload of ${grants} grants and ${bots} bots`,
    () => actors.ownerCommitted(),
    rows,
    "filling plain maps",
    2,
  );
}

{
  const { actors, clock, database } = registry(100, 100);
  const { id } = actors.createSession("Bot");
  const { token, credentialId } = actors.issueCredential(id, clock.time + 1000, "bench");
  const select = database.prepare("SELECT * FROM actor_credentials WHERE id = ?");
  const repeat = (one: () => unknown) => () => {
    for (let count = 0; count < CHECKS; count += 1) one();
  };
  // The least that an authentication has to do. The comparison of digests and the check that the
  // context is current come on top of it in the store.
  const bare = repeat(() => [select.get(credentialId), sha256Hex(token)]);
  await reportComparedTimes(
    "authenticateSession",
    repeat(() => actors.authenticateSession(token)),
    bare,
    "its SELECT and one digest",
    2.5,
  );
}

async function reportChecks(
  { actors, context, resources }: ReturnType<typeof registry>,
  plainly: string,
  plain: { isCurrent(): unknown; can(resource: string): unknown },
): Promise<void> {
  const repeat = (check: (resource: string) => unknown) => () => {
    // The stride spreads the checks over the grants instead of asking for neighbours in turn: with
    // 1500 resources the indexes begin 0, 419, 838. As 7919 shares no factor with 1500 or 90,000,
    // no resource comes up again before all the others have had their turn.
    for (let index = 0; index < CHECKS; index += 1) check(resources[(index * 7919) % resources.length]!);
  };
  const report = (what: string, ours: (resource: string) => unknown, theirs: (resource: string) => unknown) =>
    reportComparedTimes(`${what}, ${resources.length} grants`, repeat(ours), repeat(theirs), plainly, 3);
  await report("can", (resource) => actors.can(context, resource, ACTION), plain.can);
  await report("isCurrent", () => actors.isCurrent(context), plain.isCurrent);
}

/** A registry in which one bot may write to many others, and its rows as plain statements read them. */
function registry(grants: number, bots: number) {
  const server = openTestServerDatabase();
  const { clock, database } = server;
  const actors = new ActorStore(server, clock.now);
  const context: ActorContext = createBot(actors, clock, "Bot");
  const newId = () => `session://${actors.authority}/${crypto.randomUUID()}`;
  // The resources are only ids to which the grants refer; no actors are inserted for them. The
  // bots added below get ids of their own, so the two counts can be chosen independently.
  const resources = Array.from({ length: grants }, newId);
  // Rows are inserted directly, past the store's own methods, and in one transaction, which spares
  // a commit for each of up to 90,000 grants.
  database.transaction(() => {
    const grant = database.prepare("INSERT INTO actor_grants VALUES (?, ?, ?, 1)");
    for (const resource of resources) grant.run(context.actorId, resource, ACTION);
    const actor = database.prepare("INSERT INTO actors VALUES (?, 'session', ?, 1, 1, ?, ?)");
    const credential = database.prepare("INSERT INTO actor_credentials VALUES (?, ?, '', 1, ?, 1)");
    for (let index = 0; index < bots; index += 1) {
      const id = newId();
      actor.run(id, `Bot ${index}`, clock.time, context.actorId);
      credential.run(crypto.randomUUID(), id, clock.time + 1000);
    }
  });
  // The store took no part in these inserts, so it has to be told to reload before anything is
  // measured. It must come after the transaction, when the rows are committed.
  actors.ownerCommitted();

  const everyActor = database.prepare("SELECT * FROM actors");
  const everyCredential = database.prepare(
    "SELECT id, actor_id, generation, expires_at, enabled FROM actor_credentials WHERE expires_at > ?",
  );
  const everyGrant = database.prepare("SELECT actor_id, resource, action FROM actor_grants WHERE enabled = 1");
  // Each call fills a new map, so it can serve as the counterpart of a whole reload as well as the
  // source for single lookups. The kind comes first in every key, which keeps actors, credentials
  // and grants apart in the one map. Lookups elsewhere must build their keys with the same parts
  // in the same order.
  const rows = () => {
    const map = new Map<string, unknown>();
    for (const row of everyActor.iterate()) map.set(JSON.stringify(["actor", row.id]), row);
    for (const row of everyCredential.iterate(clock.time)) map.set(JSON.stringify(["credential", row.id]), row);
    for (const row of everyGrant.iterate()) {
      map.set(JSON.stringify(["grant", row.actor_id, row.resource, row.action]), true);
    }
    return map;
  };
  return { actors, clock, context, database, resources, rows };
}
