/*
 * Runs the terminal owner as a process of its own and checks what is left after it is killed,
 * stopped by signals, short of descriptors or unable to start. `makeDirectory` prepares a home and
 * a socket path, and its `start` spawns an owner there and returns the process, its exit and an
 * attached peer. Where timing matters, a test waits for what a terminal prints before it sends a
 * signal. The home directory outlives an owner, so a second start shows what the first has left in
 * it.
 */
import assert from "node:assert/strict";
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, chownSync, copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { processStat } from "@quillmoor/sqlite-node/process-stat";
import { TerminalPeer } from "./testing/terminal-peer.ts";

const program = fileURLToPath(new URL("./main.ts", import.meta.url));
const unix = { skip: process.platform === "win32" };

function makeDirectory(t: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "pty-"));
  const owners: ChildProcess[] = [];
  // Owners that are still running are killed before their directory goes. For one that has already
  // ended, `kill` does nothing.
  t.after(() => {
    for (const owner of owners) owner.kill("SIGKILL");
    rmSync(directory, { recursive: true });
  });
  const home = join(directory, "home");
  mkdirSync(home, { mode: 0o700 });
  const endpoint = join(directory, "socket");
  /** Starts an owner as a program of its own, after the shell has run `setting`, and attaches to it. */
  const start = async (setting = "true", launcher: readonly string[] = []) => {
    // The first word after the command is `$0`, the rest are `$@`: the launcher if there is one,
    // else Node itself. `exec` replaces the shell, so limits and variables from `setting` carry
    // over, and signals to the child reach the program.
    const command = `${setting}; exec "$0" "$@"`;
    const args = ["-c", command, ...launcher, process.execPath, program, "--terminal-pty-owner", home, endpoint];
    const owner = spawn("sh", args, { stdio: "inherit" });
    owners.push(owner);
    // Listened for before the attaching, so an exit in the meantime isn't lost.
    const exited = once(owner, "exit");
    return { owner, exited, peer: await TerminalPeer.attachTo(owner, endpoint) };
  };
  return { directory, home, endpoint, start };
}

test("terminals of an owner that was killed are gone and don't count", unix, async (t) => {
  const { start } = makeDirectory(t);
  // Sixteen terminals fill an owner: the seventeenth below is refused for "capacity".
  const handles = Array.from({ length: 16 }, (_, index) => `${index}`);
  const { owner, exited, peer } = await start();
  // `$$` is the shell's own process id, and `read` keeps the shell waiting.
  await Promise.all(handles.map((handle) => peer.run(handle, "echo pid $$; read line")));
  const shells = await Promise.all(
    handles.map(async (handle) => Number(/pid (\d+)\r/.exec(await peer.log.printed(handle, "\n"))?.[1])),
  );
  await assert.rejects(peer.run("one more", "true"), { message: "capacity" });
  owner.kill("SIGKILL");
  await exited;

  // The same home again. If the sixteen places of the killed owner still counted, none of these
  // could start.
  const next = await start();
  await Promise.all(handles.map((handle) => next.peer.run(handle, "read line")));
  // Where nobody collects them, they stay as zombies.
  const lives = (pid: number) => !["Z", "X", undefined].includes(processStat(pid)?.state);
  if (process.platform === "linux") while (shells.some(lives)) await setTimeout(1);
});

test("repeated signals begin one ending, which asks each program once and then kills the stubborn", unix, async (t) => {
  const { directory, home, endpoint, start } = makeDirectory(t);
  const { owner, exited, peer } = await start();
  const notes = join(directory, "notes");
  // Ignores both signals. When its terminal is gone `read` fails at once, and the short sleep
  // keeps the loop from spinning, so nothing but a kill ends it.
  await peer.run("stubborn", "trap '' HUP TERM; echo pid $$; while :; do read line || sleep 0.01; done");
  await peer.run(
    "polite",
    `trap '' HUP; trap 'echo asked >> "${notes}"' TERM; echo ready; while :; do sleep 0.01; done`,
  );
  // Both programs print after setting their traps. Once the output is here, a signal can't come
  // too early for them.
  const shell = Number(/pid (\d+)\r/.exec(await peer.log.printed("stubborn", "\n"))?.[1]);
  await peer.log.printed("polite", "ready");
  owner.kill("SIGINT");
  owner.kill("SIGTERM");
  while (!existsSync(notes)) await setTimeout(1);
  // The third signal comes when the ending is certainly under way, as the notes exist by then.
  owner.kill("SIGINT");
  assert.deepEqual(await exited, [0, null]);
  // One line after three signals: the later ones joined the first ending.
  assert.equal(readFileSync(notes, "utf8"), "asked\n");
  // Signal 0 is not delivered and only asks whether the process exists. ESRCH says that it
  // doesn't.
  assert.throws(() => process.kill(shell, 0), { code: "ESRCH" });
  // An orderly end also removes the socket and marks the lock beside the home as released.
  assert.equal(existsSync(endpoint), false);
  const record = JSON.parse(readFileSync(`${home}.lock.owner.json`, "utf8"));
  assert.equal(record.released, true);
});

test("a terminal that couldn't start frees its place", unix, async (t) => {
  const { home, start } = makeDirectory(t);
  // With one descriptor left the journal can be written, but no terminal be opened.
  const { peer } = await start("ulimit -n 40");
  const reservations = () => JSON.parse(readFileSync(join(home, "terminal-admission.json"), "utf8")).reservations;
  // Raised after a successful run only. When the descriptors run out it holds the number of
  // running terminals, say 5 for the handles "0" to "4".
  let started = 0;
  const startAll = async () => {
    for (; started < 16; started += 1) await peer.run(`${started}`, "read line");
  };
  await assert.rejects(startAll(), { message: "unavailable" });
  // The failed start had its own reservation, which makes one more than `started` until it is
  // freed.
  while (reservations().length > started) await setTimeout(1);
  // One ended terminal must give back enough for a new one to open.
  await peer.call("kill", { processHandle: "0" });
  await peer.log.exited("0");
  await peer.run("new", "read line");
});

test("a program that became another user ends with its terminal, and blocks neither release nor stop", async (t) => {
  const { directory, home, start } = makeDirectory(t);
  // As `sudo` does it, without its questions.
  const sudo = join(directory, "sudo");
  const become = (uid: number) => [`--reuid=${uid}`, `--regid=${uid}`, "--clear-groups"];
  const nobody = 65_534;
  try {
    // A copy of `setpriv` that belongs to root and has the setuid bit, so whoever runs it acts as
    // root.
    copyFileSync("/usr/bin/setpriv", sudo);
    chmodSync(sudo, 0o4755);
    // The owner will run as this user, and has to write in both directories.
    for (const path of [directory, home]) chownSync(path, nobody, nobody);
    // A trial of both needs: that the user can read the program, and that the setuid bit works
    // where the temporary directory lies. A failure of either skips the test.
    execFileSync("setpriv", [...become(nobody), "test", "-r", program], { stdio: "ignore" });
    execFileSync("setpriv", [...become(nobody), sudo, ...become(0), "true"], { stdio: "ignore" });
  } catch {
    t.skip("Needs root, setpriv and a place for a program that changes its user");
    return;
  }
  const { owner, exited, peer } = await start(`export HOME=${directory}`, ["setpriv", ...become(nobody)]);
  const identity = { lifecycleAuthority: true, scope: { hostId: "host", threadId: "thread" } };
  // The program in the terminal now belongs to root, and the owner's unprivileged user isn't
  // allowed to signal it. It has to end through the loss of its terminal, long before its 60
  // seconds are over.
  await peer.run("one", `exec ${sudo} ${become(0).join(" ")} sh -c 'echo ready; sleep 60'`, identity);
  await peer.log.printed("one", "ready");
  // The first release finds one terminal that is still ending, and the second, after its exit,
  // finds none.
  assert.deepEqual(await peer.call("releaseThread", {}, identity), { pending: 1 });
  await peer.log.exited("one");
  assert.deepEqual(await peer.call("releaseThread", {}, identity), { pending: 0 });
  owner.kill("SIGTERM");
  assert.deepEqual(await exited, [0, null]);
});

test("an owner that can't start says why", unix, async (t) => {
  const { home, endpoint } = makeDirectory(t);
  const owner = spawn(process.execPath, [program, "--terminal-pty-owner", join(home, "absent"), endpoint]);
  // Reading starts before the exit is awaited, so the message is collected whenever it comes.
  const said = owner.stderr.toArray();
  assert.deepEqual(await once(owner, "exit"), [1, null]);
  assert.match((await said).join(""), /ENOENT/);
});
