/*
 * Checks how a daemon's command line and environment are built, and how its log and token files
 * are kept between starts. The launch tests only compare the returned values and start nothing.
 * The file tests work in one temporary directory, under names of their own, and go through several
 * states in a row, so the steps within such a test depend on their order.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { asOrdinaryUser } from "@quillmoor/encoding/testing/ordinary-user";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { DAEMON_LOG_LIMIT, type DaemonLaunchOptions, daemonLaunchSpec, openDaemonLog } from "./daemon-launch.ts";
import { loadExistingToken, loadOrCreateToken } from "./daemon-token.ts";

const directory = temporaryDirectory({ after });

/**
 * Just the options that must be given. Tests spread it and add optional ones, so an additional
 * switch comes from what the test itself added.
 */
const required: DaemonLaunchOptions = {
  executable: "node",
  daemonEntry: "entry",
  endpoint: "socket",
  runtimeDirectory: "/runtime",
  zivExecutable: "ziv",
  dataDirectory: "data",
  codexExecutable: "codex",
  codexDataDirectory: "codex-data",
  nativeCodexHomeDirectory: "codex-home",
};

test("a daemon is told everything that it was given, in one order, and nothing else", () => {
  const { args } = daemonLaunchSpec(
    {
      ...required,
      zivCapabilityPlugin: "plugin",
      humanAccountDirectory: "accounts",
      modelStorageDirectory: "models",
      skillsDirectory: "",
      codexExecutableSource: "builtin",
      codexBridgeStack: "bridge",
      codexEngineHost: "only with a core",
    },
    "token",
  );
  // Two of the given options are missing here: the skills directory, because an empty value counts
  // as absent, and the engine host, because it is passed on only along with a core endpoint.
  assert.equal(
    args.join(" "),
    "entry --endpoint socket --runtime-directory /runtime --ziv-executable ziv --ziv-capability-plugin plugin " +
      "--data-directory data --human-account-directory accounts --model-storage-directory models " +
      "--codex-executable codex --codex-executable-source builtin --codex-data-directory codex-data " +
      "--native-codex-home-directory codex-home --codex-bridge-stack bridge",
  );
});

test("a core endpoint brings its own switches and leaves the bridge stack out", () => {
  const core = { codexCoreEndpoint: "core", codexCoreHostOverlays: true, codexEngineHost: "host", machineName: "m" };
  const { args, options } = daemonLaunchSpec({ ...required, ...core, codexBridgeStack: "bridge" }, "token");
  // The slice runs to the end of the list, so it also shows that no bridge switch follows. The
  // overlays switch stands alone, without a value.
  assert.deepEqual(args.slice(args.indexOf("--codex-core-endpoint")), [
    "--codex-core-endpoint",
    "core",
    "--codex-core-host-overlays",
    "--codex-engine-host",
    "host",
    "--machine-name",
    "m",
  ]);
  // The token travels in the environment, since a command line can be seen in process listings.
  assert.equal(args.includes("token"), false);
  assert.deepEqual(
    [options.cwd, options.env.QUILLMOOR_DAEMON_AUTH_TOKEN, options.env.QUILLMOOR_RUN_AS_SCRIPT, options.env.PATH],
    ["/runtime", "token", "1", process.env.PATH],
  );
});

test("the log is put aside once it is over its limit", async () => {
  const runtime = join(directory, "runtime");
  const path = join(runtime, "quillmoor-daemon.log");
  await (await openDaemonLog(runtime)).close();
  assert.equal(statSync(path).mode & 0o777, 0o600);
  writeFileSync(path, Buffer.alloc(DAEMON_LOG_LIMIT), { mode: 0o644 });
  await (await openDaemonLog(runtime)).close();
  // The limit itself is still allowed: at 5,242,880 bytes the log stays where it is and no older
  // one appears.
  assert.deepEqual([statSync(path).size, existsSync(`${path}.1`)], [DAEMON_LOG_LIMIT, false]);
  // One byte more makes 5,242,881, so the next opening renames the log and starts an empty one.
  writeFileSync(path, "x", { flag: "a" });
  await (await openDaemonLog(runtime)).close();
  assert.deepEqual([statSync(path).size, statSync(`${path}.1`).size], [0, DAEMON_LOG_LIMIT + 1]);
});

test("the log of a restored profile is written, though it was write-protected", () => {
  const runtime = join(directory, "restored");
  mkdirSync(runtime);
  writeFileSync(join(runtime, "quillmoor-daemon.log"), "", { mode: 0o400 });
  // An absolute URL, because a relative import in an --eval program would be resolved from the
  // working directory.
  const { href } = new URL("./daemon-launch.ts", import.meta.url);
  const program = `import("${href}").then((launch) => launch.openDaemonLog("${runtime}"))`;
  // Run in a child as an ordinary user, because file modes don't hold root back and the test would
  // then prove nothing. A rejected import or opening makes the child exit with a failure, which
  // execFileSync throws.
  execFileSync(...asOrdinaryUser("--eval", program), { stdio: "pipe" });
});

test("a token is kept as it is, and made anew only when it is missing or too short", () => {
  // The folder "new" doesn't exist yet, so the first call has to make it as well.
  const path = join(directory, "new", "token");
  const token = loadOrCreateToken(path);
  assert.match(token, /^[\w-]{64}$/);
  assert.equal(readFileSync(path, "utf8"), `${token}\n`);
  assert.deepEqual([loadOrCreateToken(path), loadExistingToken(path)], [token, token]);

  // Blanks around a token are not part of it. The 32 characters left are enough, though they take
  // 64 bytes.
  writeFileSync(path, ` ${"ä".repeat(32)} \n`);
  // Set by chmod, because writing to an existing file leaves its mode alone. Loading the token has
  // to narrow it again.
  chmodSync(path, 0o644);
  assert.equal(loadOrCreateToken(path), "ä".repeat(32));
  assert.equal(statSync(path).mode & 0o777, 0o600);

  writeFileSync(path, "s".repeat(31));
  // Must come before the next call, which replaces the short token that this one refuses.
  assert.throws(() => loadExistingToken(path), { message: "Invalid existing daemon token" });
  assert.equal(loadOrCreateToken(path).length, 64);
});

test("a token that can't be read is never replaced", () => {
  const path = join(directory, "unreadable");
  // A directory in the token's place fails to be read for any user, root included, which a file
  // mode wouldn't achieve.
  mkdirSync(path);
  assert.throws(() => loadOrCreateToken(path), { code: "EISDIR" });
  assert.equal(statSync(path).isDirectory(), true);
});
