/*
 * Checks what the metadata keeps about threads and projects, and how a request is settled from it.
 * Each test opens its own vault and reads results back through the same object, while a query on
 * the vault's table shows whether a call wrote anything. The last test goes below that object to
 * the stored document, because names and ids there have to stay as they are.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import type { EnvironmentAccountMapping } from "./environment-accounts.ts";
import {
  ENVIRONMENT_SCOPE,
  EnvironmentMetadata,
  environmentProjectId,
  environmentThreadProject,
} from "./environment-metadata.ts";

const HOST = "quillmoor-server";
const ANN = { account: "ann", hostId: HOST, projectId: null };
/**
 * A null account is a stored creator in its own right, and differs from a thread whose creator
 * isn't known.
 */
const NOBODY = { ...ANN, account: null };
const request = { account: "ann", hostId: HOST, threadId: "thread-1", projectId: null };

function openMetadata(accounts?: EnvironmentAccountMapping) {
  const { vault, connection } = openTestVault();
  // Adds up the revisions of all rows, so a call that skips its write leaves the sum as it was.
  const written = connection.prepare("SELECT sum(revision) AS writes FROM employee_git_credentials");
  return { vault, metadata: new EnvironmentMetadata(vault, accounts), writes: () => written.get()!.writes };
}

test("a thread belongs to the project that it was bound to last", () => {
  const { metadata, writes } = openMetadata();
  assert.equal(metadata.project(HOST, "thread-1"), null);
  metadata.bind(HOST, "thread-1", "one");
  // The same binding again is recognised by its revision and value, and isn't written.
  metadata.bind(HOST, "thread-1", "one");
  assert.equal(writes(), 1);
  metadata.bind(HOST, "thread-1", "two");
  assert.equal(metadata.project(HOST, "thread-1"), "two");
  metadata.bind(HOST, "thread-1", null);
  assert.equal(metadata.project(HOST, "thread-1"), null);
  assert.throws(() => metadata.bind(HOST, "thread-1", "a\nb"), { code: "invalid", status: 400 });
});

test("a request for a thread gets the thread's own project", () => {
  const { metadata } = openMetadata();
  const projectOf = (change: object) => metadata.admit({ ...request, ...change }).projectId;
  // The thread has no project, and the one asked for is dropped rather than believed. Only a
  // request without a thread may choose its project.
  assert.equal(projectOf({ projectId: "one" }), null);
  metadata.bind(HOST, "thread-1", "one");
  assert.deepEqual([projectOf({}), projectOf({ projectId: "one" })], ["one", "one"]);
  // A request that contradicts the binding is refused instead of being quietly moved to project
  // "one".
  assert.throws(() => projectOf({ projectId: "two" }), { code: "invalid" });
  assert.deepEqual(
    [projectOf({ threadId: null, projectId: "two" }), projectOf({ threadId: null, projectId: "" })],
    ["two", null],
  );
  // A projectId that is left out is refused, while null is a valid way to ask for no project.
  for (const change of [{ account: "" }, { hostId: "" }, { threadId: "" }, { projectId: undefined }]) {
    assert.throws(() => projectOf(change), { code: "invalid" }, JSON.stringify(change));
  }
});

test("a thread keeps its first creator, and then nobody can't use it", () => {
  const { metadata, writes } = openMetadata();
  metadata.bindCreator(ANN, "thread-1");
  metadata.bindCreator(ANN, "thread-1");
  metadata.bindCreator(NOBODY, "thread-2");
  assert.equal(writes(), 2);
  assert.throws(() => metadata.bindCreator(NOBODY, "thread-1"), { code: "conflict", status: 409 });
  // Nobody came first here, and a person can't take the thread over later.
  assert.throws(() => metadata.bindCreator(ANN, "thread-2"), { code: "conflict" });
  assert.throws(() => metadata.admit({ ...request, account: null }), { code: "unavailable", status: 403 });
  metadata.admit({ ...request, account: null, threadId: "thread-2" });
  // Only a request without an account is held against the creator. Another person's account
  // passes, though the thread was made by "ann".
  metadata.admit({ ...request, account: "ben" });
});

test("where a thread came from is remembered once, and whole or not at all", () => {
  const { metadata } = openMetadata();
  metadata.rememberCreation({ ...ANN, projectId: "one" }, "thread-1");
  const origin = { ...ANN, projectId: "one", threadId: "thread-1" };
  assert.deepEqual(metadata.creation(HOST, "thread-1"), origin);
  assert.deepEqual(metadata.creator(HOST, "thread-1"), { account: "ann" });
  // An origin is written once: a second one is refused even from the same account.
  assert.throws(() => metadata.rememberCreation(ANN, "thread-1"), { code: "conflict", status: 409 });
  metadata.bindCreator(NOBODY, "thread-2");
  // The creator on record is compared before the origin is written, so the refusal leaves no
  // origin behind, as the next check shows.
  assert.throws(() => metadata.rememberCreation(ANN, "thread-2"), { code: "conflict" });
  assert.equal(metadata.creation(HOST, "thread-2"), null);
});

test("a host's projects keep their order, take new names, and make room for new ones", () => {
  const { metadata, writes } = openMetadata();
  // The ids run from "1000" down to "1". A plain object would list such keys in ascending order,
  // so this order survives only if the merge keeps the order of insertion.
  const projects = Array.from({ length: 1_000 }, (_, index) => ({ id: `${1_000 - index}`, name: "Old" }));
  metadata.rememberProjects(HOST, projects);
  metadata.rememberProjects(HOST, projects.slice(0, 5));
  assert.equal(writes(), 1);
  // "999" takes its new name in second place and "1001" goes to the end, which makes 1,001
  // projects. The oldest, "1000", falls out, and "999" moves up to the front.
  metadata.rememberProjects(HOST, [
    { id: "999", name: "New" },
    { id: "1001", name: "Last" },
  ]);
  const known = metadata.projects();
  assert.equal(known.length, 1_000);
  assert.deepEqual(
    [known[0], known.at(-1)],
    [
      { id: environmentProjectId(HOST, "999"), name: "New" },
      { id: environmentProjectId(HOST, "1001"), name: "Last" },
    ],
  );
  // The limit counts entries as given, so 1,001 are refused although two of them share an id.
  assert.throws(() => metadata.rememberProjects(HOST, [...projects, projects[0]!]), { code: "invalid" });
  assert.throws(() => metadata.rememberProjects(HOST, [{ id: "1", name: "" }]), { code: "invalid" });
});

test("an installation may keep a person's variables under another account, while it says so", () => {
  let current = true;
  const forLogin = (account: string) => {
    // A mapping that throws refuses the person with 403. The error must not lead back to the
    // person's own account.
    if (account !== "ann") throw new Error("unknown");
    return { partition: "partition-1", current: () => current };
  };
  const { metadata } = openMetadata({ forLogin, forActor: forLogin });
  assert.equal(metadata.admit(request).account, "partition-1");
  assert.throws(() => metadata.admit({ ...request, account: "ben" }), { code: "unavailable", status: 403 });
  // The mapping still names a partition, but current() is asked last, after the scope is settled,
  // and has the final say.
  current = false;
  assert.throws(() => metadata.admit(request), { code: "unavailable", status: 403 });
});

test("what is stored is found under the same name by every version, and a damaged binding binds to nothing", () => {
  const { vault, metadata } = openMetadata();
  metadata.bind(HOST, "thread-1", "one");
  // Written out instead of computed, so that a change to the digest or its input fails here.
  // Bindings already stored would otherwise no longer be found.
  const name = "document-env-thread-d16f690ea96f493523c85ca2a261d4cca8bd609862fbaa36f0999bbd71736f82";
  assert.deepEqual(vault.readDocument(ENVIRONMENT_SCOPE, name).document, { projectId: "one" });
  // Replaces revision 1 with a projectId that isn't a valid name. Reading it gives no project and
  // doesn't throw.
  vault.writeDocument(ENVIRONMENT_SCOPE, name, 1, { projectId: "" });
  assert.equal(environmentThreadProject(vault, HOST, "thread-1"), null);
  // Accounts keep their project variables under this id, so another digest would cut them off from
  // what they have set.
  assert.equal(
    environmentProjectId(HOST, "one"),
    "project-6919267b3891a53bd2ddffdef96e8c8c0df7666347d156836334098d670cbdd8",
  );
});
