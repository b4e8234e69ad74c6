import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import { DaemonServer, type DaemonServerOptions } from "@quillmoor/daemon-ipc/daemon-server";
import { sha256Hex } from "@quillmoor/encoding/digests";

const TOKEN = "t".repeat(40);
/**
 * Its text is both written to the entry file and hashed for the fingerprint, so the file and the
 * running daemon match.
 */
const ENTRY = "// The daemon runs in the test's own process.";

/** A daemon that serves as the test says, and the desktop's client of it. */
export async function openDaemon(
  context: TestContext,
  options: Partial<DaemonServerOptions> & { createHumanSession?: () => Promise<string | undefined> } = {},
): Promise<{ daemon: DaemonServer; manager: QuillmoorDaemonClientManager }> {
  const directory = mkdtempSync(join(tmpdir(), "qm-daemon-"));
  const [endpoint, daemonEntry, tokenPath] = ["d.sock", "entry.mjs", "token"].map((name) => join(directory, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(daemonEntry, ENTRY);
  writeFileSync(tokenPath, TOKEN);
  // The options come last, so a test can replace the token or the fingerprint, for example to make
  // the two sides disagree.
  const daemon = new DaemonServer({ authToken: TOKEN, daemonFingerprint: sha256Hex(ENTRY), ...options });
  await daemon.listen(endpoint);
  context.after(async () => {
    await daemon.close();
    rmSync(directory, { recursive: true });
  });
  // The default session replaces a missing function only; a function that returns `undefined` is
  // used as it is.
  const manager = await QuillmoorDaemonClientManager.open({
    executable: process.execPath,
    daemonEntry,
    endpoint,
    tokenPath,
    runtimeDirectory: directory,
    zivExecutable: "ziv",
    dataDirectory: directory,
    codexExecutable: "codex",
    codexDataDirectory: directory,
    nativeCodexHomeDirectory: directory,
    createHumanSession: options.createHumanSession ?? (async () => "session"),
  });
  return { daemon, manager };
}
