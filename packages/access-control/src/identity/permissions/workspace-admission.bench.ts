// The check of an admission beside 20,000 audit entries, held against one plain scan of them.

import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { WorkspaceActorProjection } from "./workspace-admission.ts";

/**
 * Four audit entries go in for each human, so 5,000 humans give the 20,000 entries that the check
 * has to cope with.
 */
const HUMANS = 5_000;
const CHECKS = 20;
const humanId = (index: number) => `human://server/${index}`;
const binding = (index: number) => JSON.stringify(["corp", `user-${index}`]);

const { database } = openTestServerDatabase();
// One transaction covers all 35,000 rows, seven for each human, where separate inserts would each
// commit on their own.
database.transaction(() => {
  const actor = database.prepare("INSERT INTO actors VALUES (?, 'human', 'Someone', 1, 1, 0, NULL)");
  const login = database.prepare("INSERT INTO actor_bindings VALUES (?, ?)");
  const member = database.prepare("INSERT INTO members VALUES (?, 'member', 1)");
  const audit = database.prepare("INSERT INTO access_audit (at, operator, binding, action) VALUES (0, 'bench', ?, ?)");
  for (let index = 0; index < HUMANS; index += 1) {
    actor.run(humanId(index));
    login.run(binding(index), humanId(index));
    member.run(binding(index));
    for (const enabled of [true, false, true, true]) audit.run(binding(index), JSON.stringify({ enabled }));
  }
});
/**
 * The claim must carry the id of the entry that disabled the membership. The two enabling entries
 * after it leave that revision as it is, so the newest id would not match.
 */
const [{ revision }] = database
  .prepare<{ revision: number }>("SELECT id AS revision FROM access_audit WHERE binding = ? AND action LIKE '%false%'")
  .all(binding(17)) as [{ revision: number }];
const projection = new WorkspaceActorProjection(database);
const claim = { actorId: humanId(17), generation: 1, membershipRevision: revision };
// `current` turns errors into false, so without this check a failing query could be timed as if it
// were a working one.
if (!projection.current(claim)) throw new Error("The admission should hold");

const scan = database.prepare("SELECT MAX(id) FROM access_audit WHERE binding IN (?, ?)");
const repeat = (check: () => unknown) => () => {
  for (let count = 0; count < CHECKS; count += 1) check();
};
await reportComparedTimes(
  "current",
  repeat(() => projection.current(claim)),
  repeat(() => scan.get(claim.actorId, binding(17))),
  "one scan of the audit",
  2,
);
