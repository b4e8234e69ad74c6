// Checks of a browser login's token, held against its bare SELECT with one digest.
import { sha256Hex } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../actors/actor-store.ts";
import { HumanAccounts } from "./human-accounts.ts";

const CHECKS = 5_000;

const server = openTestServerDatabase();
const actors = new ActorStore(server, server.clock.now);
const accounts = new HumanAccounts(server, actors, server.clock.now);
const expiresAt = server.clock.time + 60_000;
const { token } = accounts.issue({
  provider: "corp",
  subject: "ada",
  displayName: "Ada",
  expiresAt,
  attributes: {},
  aliases: [],
});
/**
 * Prepared once, outside the measured loop, so the baseline pays for running the statement and not
 * for preparing it.
 */
const select = server.database.prepare("SELECT * FROM human_logins WHERE digest = ?");

const repeat = (check: () => unknown) => () => {
  for (let count = 0; count < CHECKS; count += 1) check();
};
// Both sides hash the token on every check. What authenticate takes beyond that is parsing the
// principal, checking the actor and its identity, and building the result; a "corp" login skips
// the local account check.
await reportComparedTimes(
  "authenticate",
  repeat(() => accounts.authenticate(token)),
  repeat(() => select.get(sha256Hex(token))),
  "its SELECT and one digest",
  3,
);
