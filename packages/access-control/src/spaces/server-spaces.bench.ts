// The reply to a change of the spaces, as another thread gets it, held against its bare SELECTs.

import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { signInHuman } from "../testing/test-actors.ts";
import { serverSpacesDomain } from "./server-spaces-domain.ts";

for (const threads of [10_000, 100_000]) {
  const server = openTestServerDatabase();
  const { database, clock } = server;
  const { actorId } = signInHuman(new ActorStore(server, clock.now), clock, "Ada");
  const spaces = serverSpacesDomain(database, { ownerActorId: actorId });
  // Fills the table straight through SQL, with thread-1 up to the size under test, all in the one
  // space.
  database.exec(`
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${threads})
    INSERT INTO collaboration_space_threads (engine_server_id, thread_id, space_id)
    SELECT 'server', 'thread-' || i, 'myself' FROM n`);

  // Prepared once out here, so the timed part is running the statements and copying their rows.
  const selects = ["spaces", "space_members", "space_threads"].map((table) =>
    database.prepare(`SELECT * FROM collaboration_${table}`),
  );
  // One of the rows inserted above, so the parent is already in a space that a child can inherit.
  const parent = { serverId: "server", threadId: "thread-1" };
  let children = 0;
  await reportComparedTimes(
    `a new conversation beside ${threads} others`,
    () => {
      // A fresh id for each run, so no run names a child that an earlier one has used.
      children += 1;
      const child = { serverId: "server", threadId: `child-${children}` };
      // The clone stands for the copy that posting a reply to another thread makes.
      return structuredClone(spaces.execute({ method: "inherit", parent, child }));
    },
    () => structuredClone(selects.map((select) => select.all())),
    "its SELECTs and the copy",
    1.5,
  );
}
