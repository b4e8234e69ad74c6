import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { inspect } from "node:util";
import { EnvironmentLaunchReceiver } from "@quillmoor/execution-environment/environment-launch-receiver";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import type { StartData } from "./assets-storage.fixture.ts";
import type { AssetsMethods, DeliveryMethods } from "./assets-storage.ts";
import { E2B_ORIGINS, GITHUB } from "./deployment.ts";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";
import { accessTo, admissionOf } from "./testing/proofs.ts";
import { openServerDirectory } from "./testing/server-directory.ts";
import { StandInGithub } from "./testing/stand-in-github.ts";
import { ZavirariVadUziruStore } from "./vault/zavirari-vad-uziru-store.ts";

const TOKEN = "token-of-ann";
const connection = { username: "ann", name: "Ann", email: "7+ann@users.noreply.github.com", token: TOKEN };
/**
 * Revision 0 is that of an account where nothing was saved yet, so this action can succeed only
 * once per directory.
 */
const save = { host: GITHUB.host, action: "save", revision: 0, ...connection };

/** The worker of the fixture over a real server directory, where Ann has an account here and at GitHub. */
async function startWorker(context: TestContext) {
  const { directory, actorId } = openServerDirectory(context);
  const github = await StandInGithub.start();
  context.after(() => github.close());
  github.accounts.set(TOKEN, { login: "ann", id: 7, emails: [], keys: [] });
  const account = `actor:${actorId}`;
  // For the thread named `restless`, the fixture raises the lease generation each time the
  // execution is looked up.
  const workerData: StartData = { directory, account, github: github.origin, restlessThread: "restless" };
  const entry = new URL(import.meta.resolve("./assets-storage.fixture.ts"));
  const { owner, ready } = await WorkerOwner.open<AssetsMethods & DeliveryMethods, { environmentIssuer: string }>(
    entry,
    {
      name: "Assets",
      workerData,
      errors: [SandboxConfigurationError],
    },
  );
  context.after(() => owner.close());
  // `ann` makes a new admission for each call, so withdrawing one leaves the others valid.
  return { directory, github, account, ann: () => admissionOf(actorId), owner, issuer: ready.environmentIssuer };
}

test("a person's token is proved at GitHub, which learns the new signing key", async (t) => {
  const { github, ann, owner } = await startWorker(t);
  const { hosts } = await owner.call.actorGitUpdate(ann(), save);
  const { signing, tokenConfigured } = hosts[GITHUB.host]!;
  assert.deepEqual([tokenConfigured, signing?.registration, signing?.remoteKeyId], [true, "registered", 100]);
  assert.equal(github.accounts.get(TOKEN)!.keys[0]!.key, signing?.publicKey);
});

test("a call that is withdrawn while GitHub is asked changes nothing", async (t) => {
  const { github, ann, owner } = await startWorker(t);
  const before = await owner.call.actorGitSnapshot(ann());
  const admission = ann();
  github.intercept = () => {
    Atomics.store(admission.requestPermit, 0, 0);
    return undefined;
  };
  await assert.rejects(owner.call.actorGitUpdate(admission, save), { code: "forbidden", status: 403 });
  // One request was made before the withdrawal and none after it, so no signing key was registered
  // either.
  assert.equal(github.requests.length, 1);
  assert.deepEqual(await owner.call.actorGitSnapshot(ann()), before);
});

test("what launches need is answered while GitHub is still asked", async (t) => {
  const { github, ann, owner } = await startWorker(t);
  // `asked` settles once the request has arrived, and `answer` holds back the reply until `letGo`
  // is called.
  const { promise: asked, resolve: ask } = Promise.withResolvers<void>();
  const { promise: answer, resolve: letGo } = Promise.withResolvers<undefined>();
  github.intercept = () => {
    ask();
    return answer;
  };
  const saving = owner.call.actorGitUpdate(ann(), save);
  // Without this wait, the reads below might be answered before the save has reached GitHub, and
  // would prove nothing.
  await asked;
  assert.deepEqual(await owner.call.environmentProjects(ann()), []);
  const locator = { hostId: "quillmoor-server", threadId: "thread-1", turnId: "turn-1" };
  assert.match((await owner.call.executionGitGrant(locator))!.capability, /^v3/);
  // Only now can the save go on, and it must still succeed after the calls that overtook it.
  letGo(undefined);
  assert.equal((await saving).hosts[GITHUB.host]!.configured, true);
});

test("no secret stands in clear once it was saved, in no file, no reply and no error", async (t) => {
  const { directory, account, ann, owner } = await startWorker(t);
  const heard: unknown[] = [];
  // Keeps the reply or the error, whichever comes, since both could carry a secret.
  const hear = async (call: Promise<unknown>) => {
    heard.push(await call.catch((error) => error));
  };
  const endpoints = { apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox };
  const credential = { revision: 0, action: "save-credential", name: "Mine", ...endpoints, apiKey: "secret-api-key" };
  const variable = { name: "TOKEN", value: "secret-value", secret: true };
  // The second round sends the same revisions again. They are out of date by then, so the calls
  // are refused, and their errors are searched as well.
  for (const _ of ["saved", "refused"]) {
    await hear(owner.call.actorGitUpdate(ann(), save));
    await hear(owner.call.actorConfigurationsUpdate(ann(), credential));
    await hear(owner.call.environmentReplace(ann(), { projectId: null }, 0, [variable]));
  }
  await hear(owner.call.gitSnapshot(accessTo(account)));
  await hear(owner.call.snapshot(accessTo(account)));
  // Read while the worker still has the vault open, so files that exist only during its work are
  // included. As latin1, each byte becomes one character, and plain text can be found within
  // binary data.
  const files = readdirSync(directory).map((name) => readFileSync(join(directory, name), "latin1"));
  await owner.close();

  const vault = await ZavirariVadUziruStore.open(directory);
  t.after(() => vault.close());
  // The signing key was made by the worker, so only the vault can tell what to search for.
  const { credential: stored } = vault.read(account, GITHUB.host);
  // Takes a single line from inside the key, which can be found however line breaks are written in
  // the output.
  const [, signingKey] = stored!.signing!.privateKey.split("\n");
  // By default `inspect` cuts off deep objects and long strings, which could hide a secret from
  // the search.
  const everything = [...files, inspect(heard, { depth: null, maxStringLength: null })].join("\n");
  assert.deepEqual(
    [TOKEN, "secret-api-key", "secret-value", signingKey!].filter((secret) => everything.includes(secret)),
    [],
  );
});

test("an admitted execution gets its git grant, and none when its admission changes meanwhile", async (t) => {
  const { account, owner } = await startWorker(t);
  const locator = { hostId: "quillmoor-server", threadId: "thread-1", turnId: "turn-1" };
  const grant = await owner.call.executionGitGrant(locator);
  assert.equal(grant?.scope.account, account);
  assert.match(grant!.capability, /^v3\./);
  // The execution is looked up more than once for a grant. Here the first look sees lease
  // generation 2 and the next one 3, so the admission no longer matches.
  await assert.rejects(owner.call.executionGitGrant({ ...locator, threadId: "restless" }), {
    code: "execution_unavailable",
  });
});

test("a variable reaches the execution that it is for, and nobody else can open its capsule", async (t) => {
  const { account, ann, owner, issuer } = await startWorker(t);
  // The thread has to be bound to a project that is known, as the variable is saved for the
  // project while the launch names only the thread.
  await owner.call.environmentMetadataRememberProjects("quillmoor-server", [{ id: "project-1", name: "One" }]);
  await owner.call.environmentMetadataBind("quillmoor-server", "thread-1", "project-1");
  // The list gives the project's id as it is used for saving, so the test does not assume that it
  // equals the host's `project-1`.
  const [project] = await owner.call.environmentProjects(ann());
  const variable = { name: "TOKEN", value: "secret-value", secret: true };
  await owner.call.environmentReplace(ann(), { projectId: project!.id }, 0, [variable]);

  // Each call makes another receiver with the same settings, so two of them differ only in what
  // they create for themselves.
  const receiver = () =>
    new EnvironmentLaunchReceiver({ purpose: "ziv", instance: "engine-1", issuer, authorize: async () => {} });
  const engine = receiver();
  const locator = { kind: "turn", hostId: "quillmoor-server", threadId: "thread-1", inputId: "input-1" } as const;
  const reply = await owner.call.environmentLaunchRecord(engine.target, locator);
  assert.ok(reply.context);
  assert.equal(reply.context.admission.account, account);
  // The wrong receiver has purpose, instance and issuer in common with the right one and still
  // fails. Its attempt comes first, and does not keep the right one from opening the capsule
  // afterwards.
  await assert.rejects(receiver().open(reply.capsule, reply.context));
  const snapshot = await engine.open(reply.capsule, reply.context);
  assert.deepEqual(snapshot.apply({}), { TOKEN: "secret-value" });
  // As with the git grant, a lease that changes between two looks means that nothing is delivered.
  await assert.rejects(owner.call.environmentLaunchRecord(engine.target, { ...locator, threadId: "restless" }), {
    code: "execution_unavailable",
  });
});
