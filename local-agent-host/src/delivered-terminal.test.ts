// The whole road of a secret variable, from the person who stores it to the terminal that prints it.
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import type { AssetsMethods, DeliveryMethods } from "@quillmoor/assets/assets-storage";
import type { StartData } from "@quillmoor/assets/assets-storage.fixture";
import { admissionOf } from "@quillmoor/assets/testing/proofs";
import { openServerDirectory } from "@quillmoor/assets/testing/server-directory";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import type { TerminalEnvironmentReservation } from "./terminals/owner/terminal-environment-launch.ts";
import { startTerminalPtyOwner } from "./terminals/owner/terminal-owner.ts";
import type { ProcessIdentity } from "./terminals/terminal-protocol.ts";
import { TerminalPeer } from "./testing/terminal-peer.ts";

/**
 * Plain ASCII, and distinctive enough that finding it in a file or a frame can't be a coincidence.
 */
const SECRET = "only the terminal says this";

/** Gives terminals what no account may set. */
function prepare(_method: string, _params: unknown, identity: ProcessIdentity): ProcessIdentity {
  // `identity.env` is spread last, so what the identity brings wins over these two. Without PATH
  // the shell might not find `printenv`.
  return { ...identity, env: { PATH: process.env.PATH!, HOME: "/", ...identity.env } };
}

test("a person's secret reaches the terminal that it was sealed for, and nobody on the way", async (t) => {
  const { directory, actorId } = openServerDirectory(t);
  const account = `actor:${actorId}`;
  const entry = new URL(import.meta.resolve("@quillmoor/assets/assets-storage.fixture"));
  const workerData: StartData = { directory, account };
  // The worker's `ready` message names the issuer of its sealed environments. The peer passes that
  // on to the terminal owner below, which links the two sides.
  const { owner: assets, ready } = await WorkerOwner.open<
    AssetsMethods & DeliveryMethods,
    { environmentIssuer: string }
  >(entry, { name: "Assets", workerData });
  t.after(() => assets.close());
  // Stored for the account without a project, and marked as secret.
  const variable = { name: "API_KEY", value: SECRET, secret: true };
  await assets.call.environmentReplace(admissionOf(actorId), { projectId: null }, 0, [variable]);

  const places = mkdtempSync(join(tmpdir(), "pty-"));
  const home = join(places, "home");
  mkdirSync(home, { mode: 0o700 });
  const endpoint = join(places, "socket");
  const stop = await startTerminalPtyOwner(home, endpoint, { environmentLaunch: true, prepare });
  const scope = { account, hostId: "local-codex", threadId: null };
  const peer = new TerminalPeer(endpoint, { environmentIssuer: ready.environmentIssuer }, { env: {}, scope });
  t.after(async () => {
    await peer.close();
    await stop();
    rmSync(places, { recursive: true });
  });
  // Collects the raw bytes that the terminal owner sends, to be searched for the secret at the
  // end.
  const frames: Buffer[] = [];
  peer.socket.on("data", (bytes) => frames.push(bytes));
  assert.equal(((await peer.answer) as { environmentLaunch?: 1 }).environmentLaunch, 1);

  const claim = { ...scope, actorGeneration: 1, membershipRevision: 0 };
  // The terminal owner first reserves a place for one process handle, and answers with an
  // admission and a target to seal for.
  const reserve = (processHandle: string) =>
    peer.call<TerminalEnvironmentReservation>("environmentReserve", { processHandle, admission: claim });
  // The assets owner seals the account's variables for that target and binds them to the
  // admission. Context and capsule together are the `launch` that `run` takes.
  const seal = async ({ admission, target }: TerminalEnvironmentReservation) => {
    const context = { version: 2, admission } as const;
    return { context, capsule: await assets.call.executionEnvironmentLaunch(target, context) };
  };
  const launch = await seal(await reserve("one"));
  // The capsule was sealed for "one", so "two" can't use it. The refusal doesn't spend it either,
  // as the next run shows.
  await assert.rejects(peer.run("two", "printenv API_KEY", { launch }), { message: "unavailable" });
  await peer.run("one", "printenv API_KEY", { launch });
  assert.equal(await peer.log.exited("one"), 0);
  // The terminal turns the newline of `printenv` into a carriage return and a newline.
  assert.equal(peer.log.output("one"), `${SECRET}\r\n`);

  // Four more ways to be refused: using a capsule again, using it for another handle although that
  // has a reservation, running with no launch, and, below, running with the lifecycle's authority.
  await assert.rejects(peer.run("one", "printenv API_KEY", { launch }), { message: "unavailable" });
  await reserve("two");
  await assert.rejects(peer.run("two", "printenv API_KEY", { launch }), { message: "unavailable" });
  await assert.rejects(peer.run("three", "printenv API_KEY"), { message: "unavailable" });
  // The server's lifecycle speaks for nobody whose secrets it could have.
  const lifecycle = { launch: await seal(await reserve("four")), lifecycleAuthority: true };
  await assert.rejects(peer.run("four", "printenv API_KEY", lifecycle), { message: "unavailable" });

  // Neither the terminal that has ended nor those that were refused keep a place.
  const journal = join(home, "terminal-admission.json");
  // The places are given back some time after the answers, so the journal is read until it lists
  // none.
  while (JSON.parse(readFileSync(journal, "utf8")).reservations.length > 0) await setTimeout(1);

  // Both trees are searched, that of the assets and that of the terminals. The filter leaves out
  // directories and the socket, which can't be read as files.
  const files = [directory, places].flatMap((path) =>
    readdirSync(path, { recursive: true, withFileTypes: true }).filter((found) => found.isFile()),
  );
  // With latin1 each byte becomes one character, so the text would also be found in the middle of
  // a binary file such as a database.
  const texts = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1"));
  // The terminal's own output is in base64.
  assert.equal([...texts, ...frames, launch.capsule].join("\n").includes(SECRET), false);
});
