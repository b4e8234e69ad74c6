import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { after, before, type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { AppWindow } from "../../contract/window.ts";
import { openDesktopRuntime } from "../../open.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { enginesIn, realRuntime, run } from "../real-runtime.fixture.ts";
import { findEngine } from "./find-engine.ts";
import { OwnEngine } from "./own-engine.ts";
import { EnginePartition } from "./partition.ts";

const installed = findEngine();
const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": (_request, response) => response.setHeader("set-cookie", "kept=1; Max-Age=1000; HttpOnly").end("hello"),
  });
});
after(() => site.close());

test("a desktop that is killed leaves no engine, and the next one finds its cookies", async (t) => {
  const profile = temporaryDirectory(t);
  const program = fileURLToPath(new URL("./killed-desktop.fixture.ts", import.meta.url));
  const desktop = spawn(process.execPath, [program, profile, site.url("/")], { stdio: ["ignore", "pipe", "inherit"] });
  await once(desktop.stdout, "data");
  assert.notEqual(enginesIn(profile).length, 0);
  desktop.kill("SIGKILL");
  while (enginesIn(profile).length > 0) await delay(10);

  const next = await openDesktopRuntime("quillmoor-test");
  await next.takeProfile(profile, join(profile, "desktop.sock"));
  assert.deepEqual(await next.partition().cookies(site.url("/")), [{ name: "kept", value: "1" }]);
  await next.close();
});

test("a killed engine takes its windows along, which tell why, and the next one has the desktop's cookies", async (t) => {
  const partition = real.runtime.partition();
  const cookie = { url: site.url("/"), name: "owner", value: "proof", httpOnly: true, sameSite: "strict" } as const;
  await partition.setCookie(cookie);
  const page = await real.openPage(t, site.url("/"));
  const gone = new Promise<boolean>((resolve) => page.window!.on("crashed", resolve));
  const open = assert.rejects(
    page.debugger.send("Runtime.evaluate", { expression: "new Promise(() => {})", awaitPromise: true }),
  );
  for (const engine of enginesIn(real.profile)) process.kill(engine, "SIGKILL");
  await Promise.all([gone, open]);
  assert.equal(page.window?.destroyed, true);

  await real.openPage(t, site.url("/"));
  assert.match(site.requests.at(-1)?.headers.cookie ?? "", /owner=proof/);
});

test("an engine that hangs is ended all the same, and another one takes its place", async (t) => {
  const partition = real.runtime.partition(`persist:quillmoor-server-${"1".repeat(64)}`) as EnginePartition;
  await real.openPage(t, site.url("/"), { partition });
  for (const engine of enginesIn(partition.storagePath)) process.kill(engine, "SIGSTOP");
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let ended = false;
  void partition.end().then(() => {
    ended = true;
  });
  while (!ended) {
    t.mock.timers.tick(10_000);
    await new Promise(setImmediate);
  }
  t.mock.timers.reset();
  await real.openPage(t, site.url("/"), { partition });
});

test("pages can store things below a folder with an accent, also where no locale is set", async (t) => {
  const { LC_ALL = "" } = process.env;
  t.after(() => {
    process.env.LC_ALL = LC_ALL;
  });
  process.env.LC_ALL = "C";
  const directory = join(temporaryDirectory(t), "Téléchargements");
  const options = { directory, name: "quillmoor-test", screen: "none", portBoundCookies: false } as const;
  const partition = new EnginePartition(new OwnEngine(options));
  const page = await real.openPage(t, site.url("/"), { partition });
  const opened = `new Promise((resolve) => {
    indexedDB.open("drafts").onsuccess = () => resolve("opened");
  })`;
  assert.equal(await run(page, opened), "opened");
  await partition.end();
});

test("what a killed engine has left keeps nobody out after the computer has got another name", {
  // The tests' engine has no such lock.
  skip: installed === null && "Chromium isn't installed",
}, async (t) => {
  const directory = temporaryDirectory(t);
  symlinkSync("another-name-7", join(directory, "SingletonLock"));
  lookForEngineIn(t, dirname(installed!));
  const options = { directory, name: "quillmoor-test", screen: "none", portBoundCookies: false } as const;
  const partition = new EnginePartition(new OwnEngine(options));
  await real.openPage(t, site.url("/"), { partition });
  await partition.end();
});

test("pages that nobody sees have the graphics card", {
  skip: installed === null && "Chromium isn't installed",
}, async (t) => {
  const directory = temporaryDirectory(t);
  // One that the system only imitates will do. Chromium itself would leave it alone.
  const program = `#!/bin/sh\nexec "${installed}" --ignore-gpu-blocklist "$@"\n`;
  writeFileSync(join(directory, "chromium"), program, { mode: 0o755 });
  lookForEngineIn(t, `${directory}:${process.env.PATH}`);
  const options = { directory, name: "quillmoor-test", screen: "unseen", portBoundCookies: false } as const;
  const partition = new EnginePartition(new OwnEngine(options));
  const page = await real.openPage(t, site.url("/"), { partition });
  assert.equal(await run(page, `document.createElement("canvas").getContext("webgl2") !== null`), true);
  await partition.end();
});

function lookForEngineIn(t: TestContext, programs: string): void {
  const path = process.env.PATH!;
  t.after(() => {
    process.env.PATH = path;
  });
  process.env.PATH = programs;
}

/** A window whose engine is looked for on the given path. */
function createWindowWith(t: TestContext, programs: string): AppWindow {
  lookForEngineIn(t, programs);
  return real.runtime.createWindow({
    title: "Test",
    bounds: { width: 400, height: 300 },
    partition: real.runtime.partition(`persist:quillmoor-server-${"0".repeat(64)}`),
  });
}

test("an engine that never answers is given up, and the first page says so", async (t) => {
  const programs = temporaryDirectory(t);
  writeFileSync(join(programs, "chromium"), "#!/bin/sh\nexec /bin/sleep 600\n", { mode: 0o755 });
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let end: unknown = null;
  const window = createWindowWith(t, programs);
  window.page.load(site.url("/")).catch((error) => {
    end = error;
  });
  while (end === null) {
    t.mock.timers.tick(10_000);
    await new Promise(setImmediate);
  }
  assert.equal((end as Error).message, "Chromium has started, but doesn't answer");
  window.destroy();
});

for (const [what, said, code, message] of [
  ["may not use the display", "Missing X server or \\$DISPLAY", "NO_SCREEN", /^Chromium may not open windows on this/],
  [
    "has no sandbox",
    "No usable sandbox! If you want to live dangerously",
    "NO_SANDBOX",
    /Install the package chromium-sa/,
  ],
] as const) {
  test(`who ${what} is told so, and not what Chromium says of it`, async (t) => {
    const programs = temporaryDirectory(t);
    const program = `#!/bin/sh\necho "[7:7:ERROR:some.cc] ${said}" >&2\nexit 1\n`;
    writeFileSync(join(programs, "chromium"), program, { mode: 0o755 });
    const window = createWindowWith(t, programs);
    await assert.rejects(window.page.load(site.url("/")), { code, message });
    window.destroy();
  });
}

test("without Chromium, the first page says what to install, and its window can be closed", async (t) => {
  const window = createWindowWith(t, "");
  await assert.rejects(window.page.load(site.url("/")), {
    message: "Quillmoor needs Chromium: install the package chromium",
  });
  const closed = new Promise<void>((resolve) => window.on("closed", resolve));
  window.destroy();
  await closed;
});
