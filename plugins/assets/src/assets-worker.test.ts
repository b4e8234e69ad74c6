import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { inspect } from "node:util";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import type { StartData } from "./assets-storage.fixture.ts";
import type { AssetsMethods } from "./assets-storage.ts";
import { E2B_ORIGINS, GITHUB } from "./deployment.ts";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";
import { accessTo, admissionOf } from "./testing/proofs.ts";
import { openServerDirectory } from "./testing/server-directory.ts";
import { StandInGithub } from "./testing/stand-in-github.ts";
import { ZavirariVadUziruStore } from "./vault/zavirari-vad-uziru-store.ts";

const TOKEN = "token-of-ann";
const connection = { username: "ann", name: "Ann", email: "7+ann@users.noreply.github.com", token: TOKEN };
const save = { host: GITHUB.host, action: "save", revision: 0, ...connection };

/** The worker of the fixture over a real server directory, where Ann has an account here and at GitHub. */
async function startWorker(context: TestContext) {
  const { directory, actorId } = openServerDirectory(context);
  const github = await StandInGithub.start();
  context.after(() => github.close());
  github.accounts.set(TOKEN, { login: "ann", id: 7, emails: [], keys: [] });
  const account = `actor:${actorId}`;
  const workerData: StartData = { directory, account, github: github.origin, restlessThread: "restless" };
  const entry = new URL(import.meta.resolve("./assets-storage.fixture.ts"));
  const { owner } = await WorkerOwner.open<AssetsMethods>(entry, {
    name: "Assets",
    workerData,
    errors: [SandboxConfigurationError],
  });
  context.after(() => owner.close());
  return { directory, github, account, ann: () => admissionOf(actorId), owner };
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
  assert.equal(github.requests.length, 1);
  assert.deepEqual(await owner.call.actorGitSnapshot(ann()), before);
});

test("no secret stands in clear once it was saved, in no file, no reply and no error", async (t) => {
  const { directory, account, ann, owner } = await startWorker(t);
  const heard: unknown[] = [];
  const hear = async (call: Promise<unknown>) => {
    heard.push(await call.catch((error) => error));
  };
  const endpoints = { apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox };
  const credential = { revision: 0, action: "save-credential", name: "Mine", ...endpoints, apiKey: "secret-api-key" };
  for (const _ of ["saved", "refused"]) {
    await hear(owner.call.actorGitUpdate(ann(), save));
    await hear(owner.call.actorConfigurationsUpdate(ann(), credential));
  }
  await hear(owner.call.gitSnapshot(accessTo(account)));
  await hear(owner.call.snapshot(accessTo(account)));
  const files = readdirSync(directory).map((name) => readFileSync(join(directory, name), "latin1"));
  await owner.close();

  const vault = await ZavirariVadUziruStore.open(directory);
  t.after(() => vault.close());
  const { credential: stored } = vault.read(account, GITHUB.host);
  const [, signingKey] = stored!.signing!.privateKey.split("\n");
  const everything = [...files, inspect(heard, { depth: null, maxStringLength: null })].join("\n");
  assert.deepEqual(
    [TOKEN, "secret-api-key", signingKey!].filter((secret) => everything.includes(secret)),
    [],
  );
});

test("an admitted execution gets its git grant, and none when its admission changes meanwhile", async (t) => {
  const { account, owner } = await startWorker(t);
  const locator = { hostId: "quillmoor-server", threadId: "thread-1", turnId: "turn-1" };
  const grant = await owner.call.executionGitGrant(locator);
  assert.equal(grant?.scope.account, account);
  assert.match(grant!.capability, /^v3\./);
  await assert.rejects(owner.call.executionGitGrant({ ...locator, threadId: "restless" }), {
    code: "execution_unavailable",
  });
});
