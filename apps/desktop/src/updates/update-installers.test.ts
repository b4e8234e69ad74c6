/*
 * Drives applyStagedInstall for Linux, Windows and macOS on a fake runtime, but with real files
 * and real child processes where a program is started. openDesktop supplies the staged program and
 * a lifecycle whose callbacks write into `ended`, and process.exit writes there too, so that
 * `ended` tells in which order the runtime stopped, the tray went and the process would have
 * exited. An empty `ended` means that a failure came while the desktop still worked; a final 1
 * means that it came after the stop.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { DesktopState } from "../desktop-state.ts";
import { DesktopLifecycle } from "../lifecycle/desktop-lifecycle.ts";
import { PRODUCTION } from "../product/identity.ts";
import { resolveDesktopDirectoryPlan } from "../profile/directory-plan.ts";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";
import { applyStagedInstall, openExternalUrl } from "./update-installers.ts";

/**
 * A desktop with a staged program that says into the pipe `started` what it was started with.
 * @param whileStopping what happens when the desktop has begun to stop
 */
function openDesktop(context: TestContext, platform: "linux" | "darwin" | "win32", whileStopping = () => {}) {
  const directory = temporaryDirectory(context);
  const started = join(directory, "started");
  // Opening a named pipe waits for the other end. A readFile begun before the launch therefore
  // ends only when the program has written and closed it, and needs no polling.
  execFileSync("mkfifo", [started]);
  // Puts each argument on a line, then the two variables. The dot makes a removed
  // QUILLMOOR_RUN_AS_SCRIPT visible: the line is "." without it and "1." with the value that
  // runFromAppImage sets.
  const program = `#!/bin/sh\nprintf '%s\\n' "$@" "$QUILLMOOR_HOME" "$QUILLMOOR_RUN_AS_SCRIPT." > '${started}'\n`;
  const filePath = join(directory, "New program");
  // On Windows the staged file itself may be started and so has to be executable here. On Linux it
  // is a copy that runs, which gets its mode during the replacement.
  writeFileSync(filePath, program, { mode: platform === "win32" ? 0o700 : 0o600 });
  // Digest and size belong to the text just written, so verifyStagedFile accepts the file until a
  // test changes it.
  const artifact = {
    name: "New program",
    url: "https://a.example/",
    sha256: sha256Hex(program),
    size: Buffer.byteLength(program),
  };
  const release = { version: "1.2.0", tag: "v1.2.0", publishedAt: "2027-01-01", notes: "Größer" };
  const staged: StagedDesktopUpdate = { ...release, filePath, artifact, browserArtifact: artifact };

  const runtime = new FakeRuntime({ platform });
  const desktop = new DesktopState(runtime, {
    platform,
    thinServer: "https://server.example",
    directoryPlan: resolveDesktopDirectoryPlan({
      appDataDirectory: directory,
      homeDirectory: directory,
      product: PRODUCTION,
      requestedUserDataDirectory: "my profile",
      requestedProductHomeDirectory: "my home",
    }),
  });
  const ended: unknown[] = [];
  // Unlike the real exit this one returns, so the code behind it goes on and applyStagedInstall
  // settles. Without that no test could await an install that ends the process.
  context.mock.method(process, "exit", ((code: number) => void ended.push(code)) as never);
  desktop.lifecycle = new DesktopLifecycle({
    getWindow: () => null,
    createWindow: async () => {},
    keepFocus: async () => {},
    showDock: async () => {},
    hideDock() {},
    dockMode: () => "keep",
    confirmQuit: async () => "quit",
    // Runs after the preparation and before the hand-over, which makes whileStopping the place to
    // spoil something that was still right when it was checked.
    async stopRuntime() {
      ended.push("runtime");
      whileStopping();
    },
    destroyTray: () => void ended.push("tray"),
    reportError() {},
    // Not recorded, so that the codes in `ended` come from process.exit alone.
    exit() {},
  });
  return { desktop, runtime, directory, staged, program, started, ended };
}

/**
 * By default APPDIR is the folder of the running executable, and runningAppImage takes the path
 * for our own. Any folder that doesn't hold the executable makes it answer null.
 */
function runFromAppImage(context: TestContext, path: string, mountedAt = dirname(process.execPath)): void {
  writeFileSync(path, "Old program", { mode: 0o700 });
  const variables = { APPIMAGE: path, APPDIR: mountedAt, QUILLMOOR_HOME: "my home", QUILLMOOR_RUN_AS_SCRIPT: "1" };
  // Mocked as a whole property, so the real environment comes back when the test ends.
  context.mock.property(process, "env", { ...process.env, ...variables });
}

test("an AppImage is replaced, and the new one opens what the old one had open", async (t) => {
  const { desktop, directory, staged, program, started, ended } = openDesktop(t, "linux");
  const appImage = join(directory, "apps/Quillmoor.AppImage");
  mkdirSync(dirname(appImage));
  runFromAppImage(t, appImage);
  // Begun first, since the new program can't finish its write before somebody reads the pipe.
  const launch = readFile(started, "utf8");
  assert.equal(await applyStagedInstall(desktop, staged), "installed");
  // Three switches, the home as an absolute path, the bare dot for the variable that was dropped,
  // and an empty piece after the last line break. The script then ends with code 0, which
  // startNextVersion takes for success just like a launch that carries the mark.
  assert.deepEqual((await launch).split("\n"), [
    `--user-data-dir=${resolve("my profile")}`,
    "--server-url=https://server.example",
    `--replaces=${process.pid}`,
    resolve("my home"),
    ".",
    "",
  ]);
  assert.equal(readFileSync(appImage, "utf8"), program);
  assert.equal(statSync(appImage).mode & 0o777, 0o755);
  assert.deepEqual(readdirSync(dirname(appImage)), ["Quillmoor.AppImage"]);
  assert.deepEqual(ended, ["runtime", "tray", 0]);
});

test("the file of another AppImage is never touched, and the desktop goes on", async (t) => {
  const { desktop, directory, staged, ended } = openDesktop(t, "linux");
  const other = join(directory, "Other.AppImage");
  // The executable isn't under this directory, so the install fails before anything is prepared or
  // stopped.
  runFromAppImage(t, other, directory);
  await assert.rejects(applyStagedInstall(desktop, staged), {
    message: "APPIMAGE path is unavailable for in-place replacement",
  });
  assert.equal(readFileSync(other, "utf8"), "Old program");
  assert.deepEqual(ended, []);
});

test("an update that can't be copied leaves the desktop running, and nothing beside the AppImage", async (t) => {
  const { desktop, directory, staged, ended } = openDesktop(t, "linux");
  const appImage = join(directory, "apps/Quillmoor.AppImage");
  mkdirSync(dirname(appImage));
  runFromAppImage(t, appImage);
  // Size and digest no longer match. This shows during the preparation, when stopAndHandOver
  // hasn't yet noted that it is stopping, and so the error reaches the caller.
  writeFileSync(staged.filePath, "Another program");
  await assert.rejects(applyStagedInstall(desktop, staged), /missing or modified/);
  assert.deepEqual([ended, readdirSync(dirname(appImage))], [[], ["Quillmoor.AppImage"]]);
});

test("a desktop that has stopped and can't be replaced says so and ends", async (t) => {
  // With a directory in its place the AppImage can't be renamed over, which gives EISDIR only
  // after the stop. The callback may name appImage before its declaration because it runs much
  // later.
  const { desktop, runtime, directory, staged, ended } = openDesktop(t, "linux", () => {
    rmSync(appImage);
    mkdirSync(appImage);
  });
  const appImage = join(directory, "Quillmoor.AppImage");
  runFromAppImage(t, appImage);
  const log = t.mock.method(console, "error", () => {}).mock;
  // Doesn't reject: after the stop endAfterFailure logs the error, shows it and exits with 1.
  await applyStagedInstall(desktop, staged);
  assert.deepEqual(ended, ["runtime", "tray", 1]);
  assert.equal(runtime.errors[0]?.title, "Quillmoor failed to update");
  assert.match(runtime.errors[0]?.text ?? "", /EISDIR/);
  assert.equal(log.callCount(), 1);
});

test("the message of a failed update keeps no new launch waiting", async (t) => {
  t.mock.method(console, "error", () => {});
  const { desktop, runtime, staged, ended } = openDesktop(t, "win32");
  const shown = Promise.withResolvers<void>();
  t.mock.method(runtime, "showError", () => {
    shown.resolve();
    // Like a message that nobody closes. The exit behind showError is then never reached, and the
    // single 1 below has to come from the secondLaunch listener.
    return new Promise<never>(() => {});
  });
  rmSync(staged.filePath);
  // Not awaited, since it stays pending as long as the message does.
  void applyStagedInstall(desktop, staged);
  await shown.promise;
  runtime.emit("secondLaunch", []);
  assert.deepEqual(ended, ["runtime", "tray", 1]);
});

test("a setup program that was changed at the last moment is not opened", async (t) => {
  t.mock.method(console, "error", () => {});
  const { desktop, runtime, staged, ended } = openDesktop(t, "win32");
  // There is no preparation on Windows. The file is verified at the hand-over, right before it
  // would be opened, so the failure is shown to the person instead of thrown.
  writeFileSync(staged.filePath, "Another program");
  await applyStagedInstall(desktop, staged);
  assert.match(runtime.errors[0]?.text ?? "", /missing or modified/);
  assert.deepEqual([ended.at(-1), runtime.openedFiles], [1, []]);
});

test("an AppImage that doesn't start gives the old one its place back, whatever else is started meanwhile", async (t) => {
  t.mock.method(console, "error", () => {});
  const { desktop, runtime, directory, staged, started, ended } = openDesktop(t, "linux");
  const appImage = join(directory, "apps/Quillmoor.AppImage");
  mkdirSync(dirname(appImage));
  runFromAppImage(t, appImage);
  // The first echo tells the test that the program runs; the read then holds it until the test
  // writes a line. So the other launch surely falls between start and exit.
  const program = `#!/bin/sh\necho > '${started}'\nread -r _ < '${started}'\nexit 3\n`;
  writeFileSync(staged.filePath, program);
  // The digest fits the new script, so verification passes and only the start fails.
  const artifact = { ...staged.artifact, sha256: sha256Hex(program), size: Buffer.byteLength(program) };
  const installed = applyStagedInstall(desktop, { ...staged, artifact });
  await readFile(started);
  // Without the --replaces mark this launch must not count as the successor. Otherwise the install
  // would be taken for done and the old program would be lost.
  runtime.emit("secondLaunch", []);
  await writeFile(started, "\n");
  await installed;
  assert.equal(runtime.errors[0]?.text, "The new version has ended with code 3");
  assert.deepEqual(ended, ["runtime", "tray", 1]);
  assert.equal(readFileSync(appImage, "utf8"), "Old program");
  assert.deepEqual(readdirSync(dirname(appImage)), ["Quillmoor.AppImage"]);
});

test("on Windows the setup program is opened, or started if the system can't open it", async (t) => {
  const opened = openDesktop(t, "win32");
  await applyStagedInstall(opened.desktop, opened.staged);
  assert.deepEqual(opened.runtime.openedFiles, [opened.staged.filePath]);
  assert.deepEqual(opened.ended, ["runtime", "tray", 0]);

  const { desktop, runtime, staged, started } = openDesktop(t, "win32");
  // A refusal in words makes the hand-over start the file itself, with --updated as its only
  // argument.
  runtime.openFileResult = "No application knows it";
  const launch = readFile(started, "utf8");
  await applyStagedInstall(desktop, staged);
  assert.match(await launch, /^--updated\n/);
});

test("macOS takes the update from a feed of the desktop's own, which then ends", async (t) => {
  const { desktop, runtime, staged, program, ended } = openDesktop(t, "darwin");
  const { updater } = runtime.mac!;
  // Plays the native updater: reads the feed, fetches the archive from the address in it, and
  // reports the download.
  t.mock.method(updater, "check", async () => {
    const feed = await fetch(updater.feed!);
    const { url, ...release } = (await feed.json()) as { url: string };
    assert.deepEqual(release, { name: "v1.2.0", notes: "Größer", pub_date: "2027-01-01" });
    assert.equal((await fetch(`${updater.feed}?x`)).status, 404);
    const archive = await fetch(url);
    assert.equal(archive.headers.get("content-length"), String(Buffer.byteLength(program)));
    assert.equal(await archive.text(), program);
    // All this belongs to the preparation, so nothing has been stopped yet.
    assert.deepEqual(ended, []);
    updater.emit("downloaded");
  });
  assert.equal(await applyStagedInstall(desktop, staged), "installed");
  assert.deepEqual([updater.installing, desktop.allowNativeQuitForUpdate], [true, true]);
  // No exit code here, because quitAndInstall is what ends the process on macOS.
  assert.deepEqual(ended, ["runtime", "tray"]);
  await assert.rejects(fetch(updater.feed!));

  t.mock.method(console, "error", () => {});
  updater.emit("error", new Error("Not installed"));
  // The listener's work is asynchronous; one turn of the event loop lets it show the message and
  // get to the exit.
  await setImmediate();
  assert.deepEqual([runtime.errors[0]?.text, ended.at(-1)], ["Not installed", 1]);
});

test("what macOS doesn't take leaves the desktop running", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { desktop, runtime, staged, ended } = openDesktop(t, "darwin");
  const { updater } = runtime.mac!;
  // The check finds nothing, fails, or stays silent until the mocked clock has moved by 90,000 ms.
  // All three run on one desktop, so each failure must also leave it able to try again.
  for (const [message, answer] of [
    ["Squirrel.Mac reported no update available from local feed", () => updater.emit("none")],
    ["Not signed", () => updater.emit("error", new Error("Not signed"))],
    ["Timed out staging update with Squirrel.Mac", () => t.mock.timers.tick(90_000)],
  ] as const) {
    const { mock } = t.mock.method(updater, "check", answer);
    await assert.rejects(applyStagedInstall(desktop, staged), { message });
    mock.restore();
  }
  assert.deepEqual([ended, desktop.allowNativeQuitForUpdate, desktop.lifecycle.quitting], [[], false, false]);
});

test("only safe addresses open in the browser, and those of a feed under test", async (t) => {
  const { desktop, runtime } = openDesktop(t, "linux");
  const refused = { message: "Refusing to open non-HTTPS update URL" };
  // The address is normalised before it is judged and opened: the scheme becomes lower case and
  // the space %20, as the last assertion shows.
  await openExternalUrl(desktop, "HTTPS://a.example/b c", {});
  await openExternalUrl(desktop, "http://localhost:8080/", { allowHttpLoopback: true });
  await assert.rejects(openExternalUrl(desktop, "http://localhost:8080/", {}), refused);
  // Refused even where loopback is allowed: a remote host without TLS, the IPv6 loopback, an
  // address with a user name, and a scheme other than HTTP.
  for (const url of ["http://a.example/", "http://[::1]/", "https://me@a.example/", "file:///bin/sh"]) {
    await assert.rejects(openExternalUrl(desktop, url, { allowHttpLoopback: true }), refused, url);
  }
  assert.deepEqual(runtime.openedUrls, ["https://a.example/b%20c", "http://localhost:8080/"]);
});
