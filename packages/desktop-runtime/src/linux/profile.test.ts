import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { after, test } from "node:test";
import { fileURLToPath } from "node:url";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { takeProfile } from "./profile.ts";

const root = temporaryDirectory({ after });

function newProfile() {
  const directory = mkdtempSync(join(root, "p"));
  return { directory, endpoint: join(directory, "desktop.sock") };
}

interface Launch {
  directory: string;
  endpoint: string;
  env?: NodeJS.ProcessEnv;
}

/** A process that wants the profile, and what it says line by line. */
function launch({ directory, endpoint, env = process.env }: Launch, ...argv: string[]) {
  const program = fileURLToPath(new URL("./profile-holder.fixture.ts", import.meta.url));
  const child = spawn(process.execPath, [program, directory, endpoint, ...argv], {
    env,
    stdio: ["pipe", "pipe", "inherit"],
  });
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  return { child, next: async () => JSON.parse(String((await lines.next()).value)) as unknown };
}

async function end(child: ChildProcess): Promise<void> {
  child.stdin?.end();
  if (child.exitCode === null && child.signalCode === null) await once(child, "exit");
}

test("a second launch hands over its arguments and goes, also after a holder that was killed", async () => {
  const profile = newProfile();
  const killed = launch(profile);
  assert.deepEqual(await killed.next(), { has: true });
  killed.child.kill("SIGKILL");
  await once(killed.child, "exit");
  assert.ok(existsSync(profile.endpoint));

  const first = launch(profile);
  assert.deepEqual(await first.next(), { has: true });
  const second = launch(profile, "running", "quillmoor://pair?x=ü\n");
  assert.deepEqual(await second.next(), { has: false });
  assert.deepEqual(await first.next(), { launched: ["quillmoor://pair?x=ü\n"] });
  await end(first.child);
  assert.equal(existsSync(profile.endpoint), false);
});

test("the holder can go on at the screen of the last launch that had one", async (t) => {
  const kept = { ...process.env };
  t.after(() => Object.assign(process.env, kept));
  process.env.WAYLAND_DISPLAY = "wayland-0";
  const profile = newProfile();
  const heard: unknown[] = [];
  const release = await takeProfile(profile.directory, profile.endpoint, (argv, moveToItsScreen) => {
    moveToItsScreen();
    const { DISPLAY, WAYLAND_DISPLAY, XAUTHORITY } = process.env;
    heard.push([...argv.slice(2), DISPLAY, WAYLAND_DISPLAY, XAUTHORITY]);
    return false;
  });
  t.after(() => release?.());
  for (const env of [{ DISPLAY: ":2", XAUTHORITY: "/run/a=b" }, { XAUTHORITY: "/run/c" }]) {
    assert.deepEqual(await launch({ ...profile, env }, "running").next(), { has: false });
    assert.deepEqual(heard.pop(), ["running", ":2", undefined, "/run/a=b"]);
  }
});

test("a launch while the holder quits waits, and takes over", async () => {
  const profile = newProfile();
  const quitting = launch(profile, "quitting");
  assert.deepEqual(await quitting.next(), { has: true });
  const next = launch(profile, "running");
  assert.deepEqual(await quitting.next(), { launched: [] });
  await end(quitting.child);
  assert.deepEqual(await next.next(), { has: true });
  await end(next.child);
});

test("ten launches at once leave one desktop, which hears of the nine others", async () => {
  const profile = newProfile();
  const launches = Array.from({ length: 10 }, (_, index) => launch(profile, "running", String(index)));
  const has = await Promise.all(launches.map(async ({ next }) => ((await next()) as { has: boolean }).has));
  const holder = launches[has.indexOf(true)]!;
  assert.deepEqual(has.toSorted(), [...Array(9).fill(false), true]);
  const heard = await Promise.all(Array.from({ length: 9 }, () => holder.next()));
  const others = launches.map((_, index) => String(index)).filter((index) => launches[Number(index)] !== holder);
  assert.deepEqual(heard.map((line) => (line as { launched: string[] }).launched[0]).toSorted(), others);
  await end(holder.child);
});

test("a holder that hangs keeps a launch waiting for no longer than its patience", async (t) => {
  const profile = newProfile();
  const hanging = launch(profile);
  await hanging.next();
  hanging.child.kill("SIGSTOP");
  t.after(() => hanging.child.kill("SIGKILL"));
  await assert.rejects(
    takeProfile(profile.directory, profile.endpoint, () => false, 200),
    /is still alive|held/,
  );
});

test("a profile that no waiting makes writable is given up at once", async () => {
  const directory = join(root, "x".repeat(300));
  await assert.rejects(
    takeProfile(directory, join(root, "none.sock"), () => false),
    { message: `The profile ${directory} can't be opened. Its path is too long.` },
  );
});

test("a damaged record of who had the profile last is told of at once", async () => {
  const { directory, endpoint } = newProfile();
  writeFileSync(join(directory, "quillmoor-desktop.lock.owner.json"), '{"version":1,"pi', { mode: 0o600 });
  await assert.rejects(
    takeProfile(directory, endpoint, () => false),
    /quillmoor-desktop\.lock\.owner\.json is damaged/,
  );
});

test("a profile that can't be had fails with the lock's own reason", async () => {
  const directory = join(root, "missing");
  await assert.rejects(
    takeProfile(directory, join(root, "none.sock"), () => false, 1),
    /ENOENT/,
  );
});
