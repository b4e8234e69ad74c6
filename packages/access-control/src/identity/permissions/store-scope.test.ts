import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import { ActorStore } from "../actors/actor-store.ts";
import { HumanAccounts } from "../logins/human-accounts.ts";
import { MembershipStore } from "./membership-store.ts";
import { ThreadAccessStore } from "./thread-access.ts";

test("the identity stores also keep their rows in older files of their own", (context) => {
  const directory = temporaryDirectory(context);
  const open = () => {
    const actors = new ActorStore(join(directory, "actors.sqlite"));
    const accounts = new HumanAccounts(join(directory, "human-logins.sqlite"), actors);
    const members = new MembershipStore(join(directory, "memberships.sqlite"));
    const access = new ThreadAccessStore(join(directory, "thread-access.sqlite"), actors);
    const close = () => {
      for (const store of [access, members, accounts, actors]) store.close();
    };
    return { actors, accounts, members, access, close };
  };
  const expiresAt = Date.now() + 60_000;
  const ada = parsePrincipal({ provider: "corp", subject: "ada", displayName: "Ada", expiresAt });

  const first = open();
  const { token, login } = first.accounts.issue(ada);
  first.actors.bindHuman(login.context, { ...ada, subject: "lovelace" });
  first.members.set(ada, "admin", true, "operator");
  first.access.created("server", "thread", login.context, "private");
  const reservation = { binding: { provider: "chat", subject: "U1" }, loginProvider: "corp", alias: "ben" };
  assert.throws(() => first.actors.reserveHuman(reservation), {
    message: "Human reservation requires storage Worker",
  });
  first.close();

  const second = open();
  assert.deepEqual(second.accounts.authenticate(token), login);
  assert.equal(second.actors.bindings(login.context.actorId).length, 2);
  assert.equal(second.members.role(ada), "admin");
  assert.deepEqual(
    [second.access.allows("server", "thread", login.context), second.access.allows("server", "thread")],
    [true, false],
  );
  second.actors.setEnabled(login.context.actorId, false, "operator");
  assert.equal(second.accounts.authenticate(token), null);
  second.close();
});
