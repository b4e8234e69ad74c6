/*
 * Runs whole terminal owners in the test's own process and talks to them over their sockets.
 * startOwner gives a test an owner in a private directory, a function that attaches peers to it,
 * and a view of the journal's reservations; a few tests start and stop owners by hand, because
 * stopping is part of what they look at. The tests cover who may attach and what is refused, how
 * requests and output are ordered and limited, when places are freed, and how an owner ends. What
 * happens out of a peer's sight is polled for, or steered by the prepare and onIdle hooks.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { replaceFs } from "@quillmoor/encoding/testing/replaced-fs";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { EnvironmentLaunchIssuer } from "@quillmoor/execution-environment/environment-launch-issuer";
import { textOf } from "../../testing/terminal-log.ts";
import { TerminalPeer } from "../../testing/terminal-peer.ts";
import type { ProcessIdentity, ProcessSnapshot } from "../terminal-protocol.ts";
import { startTerminalPtyOwner, type TerminalOwnerOptions } from "./terminal-owner.ts";

function makeDirectory(t: TestContext) {
  // Short, because a socket's path may have no more than 107 bytes.
  const directory = temporaryDirectory(t);
  const home = join(directory, "home");
  mkdirSync(home, { mode: 0o700 });
  const journal = join(home, "terminal-admission.json");
  return { home, endpoint: join(directory, "socket"), journal };
}

async function startOwner(t: TestContext, options: TerminalOwnerOptions = {}) {
  // The hook is registered before there is an owner, so it calls whatever stop is by then:
  // nothing, if the start failed.
  let stop = async () => {};
  // Before the directory is removed.
  t.after(() => stop());
  const places = makeDirectory(t);
  stop = await startTerminalPtyOwner(places.home, places.endpoint, options);
  const peer = (hello?: object, identity?: Partial<ProcessIdentity>) => {
    const attached = new TerminalPeer(places.endpoint, hello, identity);
    t.after(() => attached.close());
    return attached;
  };
  // Read afresh from the file each time, so a test sees what the journal has written and not what
  // the owner remembers.
  const reservations = () => JSON.parse(readFileSync(places.journal, "utf8")).reservations;
  return { ...places, peer, reservations };
}

const windows = process.platform === "win32";
const unavailable = { message: "unavailable" };

test("a peer starts a terminal and types into it, and every peer hears it", async (t) => {
  const { endpoint, peer, reservations } = await startOwner(t);
  if (!windows) assert.equal(statSync(endpoint).mode & 0o777, 0o600);
  const [one, other] = [peer(), peer({}, { owner: "somebody else" })];
  assert.deepEqual(await one.answer, { type: "attached", protocol: 1, pid: process.pid, terminalAdmission: 1 });
  await other.answer;
  assert.deepEqual(await one.run("shell", 'read line; echo "got $line"; exit 2', { cwd: "/" }), {
    processHandle: "shell",
  });
  assert.equal(reservations().length, 1);
  await one.type("shell", "it\n");
  // Output and exit go to the other peer too, although its identity names another owner; attaching
  // is refused to it.
  assert.equal(await other.log.exited("shell"), 2);
  assert.match(other.log.output("shell"), /got it/);
  await assert.rejects(other.call("attach", { processHandle: "shell", afterSequence: 0 }), unavailable);
  const { output, context } = await one.call<ProcessSnapshot>("attach", { processHandle: "shell", afterSequence: 0 });
  // Only the owner itself may say where a program starts, beside the spawn's own parameters.
  assert.equal(context.cwd, homedir());
  assert.equal(output.map(textOf).join(""), other.log.output("shell"));
  // The place may be freed a little after the exit is announced, so the file is polled.
  while (reservations().length > 0) await setTimeout(1);
});

for (const [what, hello, answer] of [
  ["a probe is told that the owner is well", { type: "probe" }, { type: "healthy", protocol: 1 }],
  ["a later protocol is refused", { protocol: 2 }, { type: "incompatible" }],
  ["a wrong token is not answered", { token: "Token" }, null],
  ["a missing token is not answered", { type: "probe", token: null }, null],
] as const) {
  test(`${what}, and the connection ends`, async (t) => {
    const { peer } = await startOwner(t, { token: "token" });
    const stranger = peer({ token: "token", ...hello });
    // Listened for before the answer is awaited, as the connection could close in between and the
    // event would be missed.
    const closed = once(stranger.socket, "close");
    assert.deepEqual(await stranger.answer, answer);
    await closed;
  });
}

for (const [what, request] of [
  ["id 0", { id: 0 }],
  ["a foreign method", { method: "thread/list" }],
  ["no quota owner", { identity: {} }],
] as const) {
  test(`a request with ${what} costs the connection`, async (t) => {
    const rude = (await startOwner(t)).peer();
    // The request is valid until the spread replaces one field, so that field alone costs the
    // connection.
    rude.send({ id: 1, method: "process/list", identity: { quotaOwner: "ada" }, ...request });
    await once(rude.socket, "close");
  });
}

test("32 peers are served, and one more isn't", async (t) => {
  const { peer } = await startOwner(t);
  const peers = Array.from({ length: 32 }, () => peer());
  for (const { answer } of peers) assert.notEqual(await answer, null);
  assert.equal(await peer().answer, null);
  await peers[0]!.close();
  // The owner hears of the end a moment later.
  while ((await peer().answer) === null);
});

test("a peer may have 128 requests at a time", async (t) => {
  // No request can finish before this promise resolves, so they pile up: 128 stay within the
  // limit, while the 129th ends the connection and with it the 128 before it.
  const prepared = Promise.withResolvers<void>();
  const prepare = (_method: string, _params: unknown, identity: ProcessIdentity) =>
    prepared.promise.then(() => identity);
  const { peer } = await startOwner(t, { prepare });
  const [busy, tooBusy] = [peer(), peer()];
  const calls = Array.from({ length: 128 }, () => busy.call("list"));
  const lost = Array.from({ length: 129 }, () => assert.rejects(tooBusy.call("list"), { message: "Connection lost" }));
  await Promise.all(lost);
  prepared.resolve();
  await Promise.all(calls);
});

test("typed text keeps its order while identities are prepared", async (t) => {
  // The later a request comes, the sooner it is prepared.
  let wait = 40;
  const prepare = async (method: string, _params: unknown, identity: ProcessIdentity) => {
    // Counts 39, 38 and so on to 0, then starts again at 40. Each turn is one microtask, so unless
    // the owner keeps the order, a later letter would overtake an earlier one.
    wait = wait === 0 ? 40 : wait - 1;
    if (method === "process/writeStdin") for (let turn = 0; turn < wait; turn += 1) await null;
    return identity;
  };
  const one = (await startOwner(t, { prepare })).peer();
  await one.run("cat", "stty -echo; echo ready; cat");
  await one.log.printed("cat", "ready\r\n");
  const lines = Array.from({ length: 200 }, (_, line) => `echo ${line}\n`);
  // The letters of one line are sent without waiting for each other, and only the lines take
  // turns.
  for (const line of lines) await Promise.all(Array.from(line, (letter) => one.type("cat", letter)));
  const typed = await one.log.printed("cat", "echo 199\r\n");
  assert.equal(typed, `ready\n${lines.join("")}`.replaceAll("\n", "\r\n"));
});

test("a spawn that is refused leaves no reservation", async (t) => {
  const { peer, reservations } = await startOwner(t);
  const one = peer();
  await assert.rejects(one.run("one", "true", { env: null }), unavailable);
  assert.deepEqual(reservations(), []);
  await assert.rejects(one.run("one", "true", { launch: {} }), unavailable);
});

test("a terminal whose peer is gone doesn't start, and leaves no reservation", async (t) => {
  // asked resolves when the spawn has reached prepare, and gone when the owner has noticed that
  // the peer left. The spawn goes on only after that.
  const [asked, gone] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const prepare = async (method: string, _params: unknown, identity: ProcessIdentity) => {
    if (method === "process/spawn") asked.resolve();
    await gone.promise;
    return identity;
  };
  // With idleMs at 1 the owner may report being idle before the peer has attached, which must not
  // count.
  let leaves = false;
  // The owner is idle once it has heard that its only peer is gone.
  const onIdle = () => leaves && gone.resolve();
  const { peer, journal, reservations } = await startOwner(t, { prepare, onIdle, idleMs: 1 });
  const going = peer();
  going.run("one", "true").catch(() => {});
  await asked.promise;
  leaves = true;
  await going.close();
  await gone.promise;
  while (!existsSync(journal) || reservations().length > 0) await setTimeout(1);
  assert.deepEqual(await peer().call("list"), { processes: [] });
});

test("a place that is given up while it is still being reserved is free", async (t) => {
  const { peer, reservations } = await startOwner(t, { environmentLaunch: true });
  const scope = { account: "actor:human://local/ada", hostId: "local-codex", threadId: null };
  const one = peer({ environmentIssuer: new EnvironmentLaunchIssuer().key }, { scope });
  const admission = { ...scope, actorGeneration: 1, membershipRevision: 0 };
  // Both requests leave together. Abandoning does nothing for a handle that isn't held yet, so the
  // empty list shows that the owner let the reservation finish first.
  await Promise.all([
    one.call("environmentReserve", { processHandle: "one", admission }),
    one.call("environmentAbandon", { processHandle: "one" }),
  ]);
  assert.deepEqual(reservations(), []);
});

test("the server's lifecycle counts terminals that run elsewhere", async (t) => {
  const { peer, reservations } = await startOwner(t);
  const server = peer({}, { lifecycleAuthority: true });
  assert.equal(await server.call("quotaProbe"), undefined);
  const token = await server.call("quotaReserve", { resource: "box", operation: "one" });
  await server.call("quotaReserve", { resource: "box", operation: "two" });
  await assert.rejects(server.call("quotaRelease", { token, proof: "perhaps" }), unavailable);
  await server.call("quotaRelease", { token, proof: "exited" });
  assert.equal(reservations().length, 1);
  // Destroying the box frees what was still counted for it, here operation two, without a token.
  await server.call("quotaResourceDestroyed", { resource: "box" });
  assert.deepEqual(reservations(), []);
  await assert.rejects(peer().call("quotaProbe"), unavailable);
  // Sixteen reservations elsewhere use up the capacity, so the owner refuses a terminal although
  // it runs none itself.
  for (let reserved = 0; reserved < 16; reserved += 1) {
    await server.call("quotaReserve", { resource: "box", operation: `${reserved}` });
  }
  await assert.rejects(server.run("one more", "true"), { message: "capacity" });
});

test("a socket is closed to other users before they could connect", { skip: windows }, async (t) => {
  // A umask of 0 takes nothing away, so the socket is closed to others only if the owner sees to
  // it.
  const umask = process.umask(0);
  t.after(() => process.umask(umask));
  const { home, endpoint } = makeDirectory(t);
  const found: number[] = [];
  // Takes the place of chmodSync and notes which rights others have at that moment. One entry of 0
  // means the socket was closed to them even before the call.
  replaceFs(t, "chmodSync", () => (path) => {
    if (path === endpoint) found.push(statSync(path).mode & 0o077);
  });
  const stop = await startTerminalPtyOwner(home, endpoint);
  await stop();
  assert.deepEqual([found, process.umask()], [[0], 0]);
});

test("one owner at a time serves a directory, and leaves nothing behind", async (t) => {
  const { home, endpoint } = makeDirectory(t);
  writeFileSync(endpoint, "left by an owner that was killed");
  const stop = await startTerminalPtyOwner(home, endpoint);
  // The lock belongs to the home, so another socket path doesn't help.
  await assert.rejects(startTerminalPtyOwner(home, `${endpoint}2`), { code: "ELOCKED" });
  await Promise.all([stop(), stop()]);
  assert.equal(existsSync(endpoint), false);
  await assert.rejects(startTerminalPtyOwner(home, join(endpoint, "nowhere")), { code: "EACCES" });
  // The failed start above must have let go of the lock, or this one would be refused.
  await (await startTerminalPtyOwner(home, endpoint))();
});

test("an owner is idle without peers and terminals, whoever probes it", async (t) => {
  let shell = 0;
  let attached = false;
  let idle = Promise.withResolvers<unknown>();
  const onIdle = () => idle.resolve({ attached, runs: isRunning(shell) });
  const { peer } = await startOwner(t, { onIdle, idleMs: 1 });
  const one = peer();
  await one.answer;
  attached = true;
  // It may have been idle before.
  idle = Promise.withResolvers();
  // The shell prints its process id and can outlive the peer's visit by a little, so that idleness
  // has to wait for its end too.
  await one.run("one", "echo $$; sleep 0.1");
  shell = Number(await one.log.printed("one", "\n"));
  await peer({ type: "probe" }).answer;
  attached = false;
  await one.close();
  assert.deepEqual(await idle.promise, { attached: false, runs: false });
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 only asks whether the process exists, and throws if it doesn't. Pid 0 would mean
    // the caller's own process group, so it is ruled out first.
    return pid !== 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}

test("after a failed journal write terminals go on, new ones are refused, and the next owner starts", async (t) => {
  const { home, endpoint, journal } = makeDirectory(t);
  const stop = await startTerminalPtyOwner(home, endpoint);
  const one = new TerminalPeer(endpoint);
  t.after(() => one.close());
  await one.run("open", "read line; echo goes on; read line");
  rmSync(journal);
  mkdirSync(journal);
  await assert.rejects(one.run("new", "true"), unavailable);
  rmdirSync(journal);
  // The obstacle is gone, but after one failed write this owner goes on refusing new terminals.
  await assert.rejects(one.run("new", "true"), unavailable);
  await one.type("open", "\n");
  await one.log.printed("open", "goes on");
  // Stopping reports the failure, and yet leaves the home usable for the next owner.
  await assert.rejects(stop(), { message: "Terminal admission journal cleanup unconfirmed" });

  const stopNext = await startTerminalPtyOwner(home, endpoint);
  const next = new TerminalPeer(endpoint);
  await next.run("new", "echo started");
  await next.log.printed("new", "started");
  await next.close();
  await stopNext();
});

test("terminals full of output can be picked up all at once", async (t) => {
  const { peer } = await startOwner(t);
  const one = peer();
  const handles = ["a", "b", "c", "d", "e", "f"];
  await Promise.all(handles.map((handle) => one.run(handle, "head -c 1000000 /dev/zero | tr '\\0' x")));
  await Promise.all(handles.map((handle) => one.log.exited(handle)));
  const back = peer();
  // Six snapshots of more than 700,000 characters make over 4.2 million, more than the 4,194,304
  // bytes writeOwnerFrame lets wait on a socket. The owner therefore can't queue them all at once.
  const calls = handles.map((processHandle) =>
    back.call<ProcessSnapshot>("attach", { processHandle, afterSequence: 0 }),
  );
  for (const { output, truncated } of await Promise.all(calls)) {
    assert.equal(truncated, true);
    assert.ok(output.map(textOf).join("").length > 700_000);
  }
});

test("a peer that stops reading for a while still gets everything", async (t) => {
  const { peer } = await startOwner(t);
  const [one, slow] = [peer(), peer()];
  await Promise.all([one.answer, slow.answer]);
  slow.socket.pause();
  const handles = Array.from({ length: 16 }, (_, index) => `${index}`);
  await Promise.all(handles.map((handle) => one.run(handle, "head -c 300000 /dev/zero | tr '\\0' x")));
  const printed = async (length: number) => {
    while (handles.reduce((sum, handle) => sum + one.log.output(handle).length, 0) < length) await setTimeout(1);
    return performance.now();
  };
  // By now the slow one has more than a megabyte to read, and only a few terminals at a time go on.
  const begin = await printed(1_300_000);
  // The next 400,000 characters take more than 300 ms, because the peer that reads is held back
  // along with the paused one.
  assert.ok((await printed(1_700_000)) - begin > 300);
  slow.socket.resume();
  for (const handle of handles) {
    await slow.log.exited(handle);
    assert.equal(slow.log.output(handle).length, 300_000);
  }
});

test("a peer that never reads is dropped, and the others get everything", async (t) => {
  const { peer } = await startOwner(t);
  const [one, stuck] = [peer(), peer()];
  await Promise.all([one.answer, stuck.answer]);
  stuck.socket.pause();
  // Sixteen times 400,000 characters are 6.4 million, more than the 4,194,304 bytes that may wait
  // for one peer. The paused one loses its connection, so that the other can get the rest.
  const handles = Array.from({ length: 16 }, (_, index) => `${index}`);
  await Promise.all(handles.map((handle) => one.run(handle, "head -c 400000 /dev/zero | tr '\\0' x")));
  for (const handle of handles) {
    await one.log.exited(handle);
    assert.equal(one.log.output(handle).length, 400_000);
  }
  // The rejection is expected before the socket resumes, because only reading again lets the peer
  // notice that it was dropped.
  const lost = assert.rejects(stuck.call("list"), { message: "Connection lost" });
  stuck.socket.resume();
  await lost;
});
