import assert from "node:assert/strict";
import { chmodSync, existsSync, lstatSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import * as fileSystem from "node:fs/promises";
import { createServer } from "node:net";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { PRODUCTION } from "../product/identity.ts";
import { endpointFor, resolveDesktopDirectoryPlan, UNIX_SOCKET_MAX_UTF8_BYTES } from "./directory-plan.ts";
import { instanceEndpoint, isDaemonEndpointActive, prepareDesktopDirectories } from "./prepare-directories.ts";

const root = temporaryDirectory({ after });

let desktops = 0;
function plan(options: { legacy?: string; profile?: string; home?: string } = {}) {
  const appDataDirectory = join(root, `${desktops++}`);
  mkdirSync(appDataDirectory);
  return resolveDesktopDirectoryPlan({
    appDataDirectory,
    homeDirectory: appDataDirectory,
    product: { ...PRODUCTION, legacyProfileDirectoryNames: options.legacy ? [options.legacy] : [] },
    requestedUserDataDirectory: options.profile,
    requestedProductHomeDirectory: options.home,
  });
}

/** A profile of an older release, with a file to recognise it by. */
function legacyProfile() {
  const moved = plan({ legacy: "Older" });
  const legacy = moved.legacyUserDataDirectory as string;
  mkdirSync(legacy);
  writeFileSync(join(legacy, "quillmoor-daemon.token"), "token");
  writeFileSync(join(legacy, "quillmoor-daemon.sock"), "");
  return { plan: moved, legacy };
}

test("without a request the profile lies among the application data; blanks are no request", async () => {
  const blank = plan({ profile: "  ", home: "  " });
  assert.equal(blank.userDataDirectory, join(dirname(blank.productHomeDirectory), "Quillmoor"));
  assert.equal(blank.productHomeDirectory.endsWith(".quillmoor"), true);
  assert.equal((await prepareDesktopDirectories(blank)).status, "explicit");
  assert.equal(statSync(blank.runtimeDirectory).mode & 0o777, 0o700);
});

test("a requested profile is made absolute against the working directory", () => {
  assert.equal(plan({ profile: " mine " }).userDataDirectory, join(process.cwd(), "mine"));
});

test("a socket stays in the profile as long as its path has at most 100 bytes", () => {
  const fits = `/${"p".repeat(UNIX_SOCKET_MAX_UTF8_BYTES - "//quillmoor-daemon.sock".length)}`;
  assert.equal(endpointFor(fits, "linux"), `${fits}/quillmoor-daemon.sock`);
  for (const tooLong of [`${fits}p`, fits.replace("p", "ä")]) {
    assert.match(endpointFor(tooLong, "linux"), /^\/tmp\/qm-\d+-[0-9a-f]{16}\/d\.sock$/);
  }
  assert.notEqual(endpointFor(`${fits}p`, "linux"), endpointFor(`${fits}q`, "linux"));
  assert.match(endpointFor("C:\\profile", "win32"), /^\\\\\.\\pipe\\quillmoor-daemon-[0-9a-f]{24}$/);
});

test("the directories of sockets outside the profile are private, or nothing starts", async () => {
  const long = plan({ profile: join(root, "p".repeat(100)) });
  const directories = [long.daemonEndpoint, instanceEndpoint(long)].map((endpoint) => dirname(endpoint));
  try {
    await prepareDesktopDirectories(long);
    for (const directory of directories) assert.equal(lstatSync(directory).mode & 0o777, 0o700);
    chmodSync(directories[1] as string, 0o755);
    await assert.rejects(prepareDesktopDirectories(long), /isn't private to this user/);
  } finally {
    for (const directory of directories) rmSync(directory, { recursive: true, force: true });
  }
});

test("an older profile is moved whole and still found under its old path", async () => {
  const { plan, legacy } = legacyProfile();
  assert.deepEqual(await prepareDesktopDirectories(plan), { paths: plan, status: "migrated" });
  assert.equal(readFileSync(plan.daemonTokenPath, "utf8"), "token");
  assert.equal(lstatSync(legacy).isSymbolicLink(), true);
  assert.equal(existsSync(plan.daemonEndpoint), false);
  assert.equal((await prepareDesktopDirectories(plan)).status, "canonical-existing");
});

test("an older profile whose daemon still answers stays where it is", async () => {
  const { plan, legacy } = legacyProfile();
  const { paths, status } = await prepareDesktopDirectories(plan, { legacyDaemonIsActive: async () => true });
  assert.deepEqual([paths.userDataDirectory, status], [legacy, "legacy-active"]);
  assert.equal(existsSync(plan.userDataDirectory), false);
});

test("a move that fails leaves the older profile as it was, or says that it couldn't", async () => {
  const failing = { ...fileSystem, symlink: () => Promise.reject(new Error("no links here")) };
  const { plan, legacy } = legacyProfile();
  const { paths, status, diagnostic } = await prepareDesktopDirectories(plan, { fileSystem: failing });
  assert.deepEqual([paths.userDataDirectory, status], [legacy, "legacy-fallback"]);
  assert.equal(diagnostic, "Quillmoor profile migration was deferred: no links here");
  assert.equal(readFileSync(join(legacy, "quillmoor-daemon.token"), "utf8"), "token");
  assert.equal(existsSync(plan.userDataDirectory), false);

  const stuck = {
    ...failing,
    rename: (from: string, to: string) =>
      to === legacy ? Promise.reject(new Error("stuck")) : fileSystem.rename(from, to),
  };
  await assert.rejects(prepareDesktopDirectories(plan, { fileSystem: stuck as typeof fileSystem }), {
    message: "Quillmoor profile migration and rollback both failed",
  });
});

test("an endpoint is active while something accepts connections there", async () => {
  const endpoint = join(root, "active.sock");
  assert.equal(await isDaemonEndpointActive(endpoint), false);
  const server = createServer((socket) => socket.destroy());
  await new Promise<void>((resolve) => server.listen(endpoint, resolve));
  assert.equal(await isDaemonEndpointActive(endpoint), true);
  server.close();
});
