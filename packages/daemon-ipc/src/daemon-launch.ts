import { chmod, type FileHandle, mkdir, open, rename, stat } from "node:fs/promises";
import { join } from "node:path";
import { isFileError } from "@quillmoor/private-files/private-files";

/** What a daemon is started with. An absent or empty value leaves its switch out. */
export interface DaemonLaunchOptions {
  /** The program that runs the entry file. */
  readonly executable: string;
  readonly daemonEntry: string;
  readonly endpoint: string;
  readonly runtimeDirectory: string;
  readonly zivExecutable: string;
  readonly zivCapabilityPlugin?: string | undefined;
  readonly dataDirectory: string;
  readonly humanAccountDirectory?: string | undefined;
  readonly modelStorageDirectory?: string | undefined;
  readonly skillsDirectory?: string | undefined;
  readonly codexExecutable: string;
  readonly codexExecutableSource?: string | undefined;
  readonly codexDataDirectory: string;
  readonly nativeCodexHomeDirectory: string;
  readonly codexCoreEndpoint?: string | undefined;
  readonly codexCoreHostOverlays?: boolean | undefined;
  readonly codexBridgeStack?: string | undefined;
  readonly codexEngineHost?: string | undefined;
  readonly machineName?: string | undefined;
}

interface DaemonLaunch {
  readonly executable: string;
  readonly args: readonly string[];
  readonly options: { readonly cwd: string; readonly env: NodeJS.ProcessEnv };
}

/** Past this size the log is put aside before the next daemon writes to it. */
export const DAEMON_LOG_LIMIT = 5 * 1024 * 1024;

export function daemonLaunchSpec(options: DaemonLaunchOptions, authToken: string): DaemonLaunch {
  const core = options.codexCoreEndpoint;
  return {
    executable: options.executable,
    args: [
      options.daemonEntry,
      "--endpoint",
      options.endpoint,
      "--runtime-directory",
      options.runtimeDirectory,
      "--ziv-executable",
      options.zivExecutable,
      ...when("--ziv-capability-plugin", options.zivCapabilityPlugin),
      "--data-directory",
      options.dataDirectory,
      ...when("--human-account-directory", options.humanAccountDirectory),
      ...when("--model-storage-directory", options.modelStorageDirectory),
      ...when("--skills-directory", options.skillsDirectory),
      "--codex-executable",
      options.codexExecutable,
      ...when("--codex-executable-source", options.codexExecutableSource),
      "--codex-data-directory",
      options.codexDataDirectory,
      "--native-codex-home-directory",
      options.nativeCodexHomeDirectory,
      ...when("--codex-core-endpoint", core),
      ...(core && options.codexCoreHostOverlays ? ["--codex-core-host-overlays"] : []),
      ...when("--codex-bridge-stack", core ? undefined : options.codexBridgeStack),
      ...when("--codex-engine-host", core ? options.codexEngineHost : undefined),
      ...when("--machine-name", options.machineName),
    ],
    options: {
      cwd: options.runtimeDirectory,
      // The first variable makes a packaged executable run the entry file instead of another desktop.
      env: { ...process.env, QUILLMOOR_RUN_AS_SCRIPT: "1", QUILLMOOR_DAEMON_AUTH_TOKEN: authToken },
    },
  };
}

export function daemonLogPath(runtimeDirectory: string): string {
  return join(runtimeDirectory, "quillmoor-daemon.log");
}

/** Opens the log for the next daemon. One older log stays beside it. */
export async function openDaemonLog(runtimeDirectory: string): Promise<FileHandle> {
  const path = daemonLogPath(runtimeDirectory);
  await mkdir(runtimeDirectory, { recursive: true, mode: 0o700 });
  if ((await sizeOf(path)) > DAEMON_LOG_LIMIT) await rename(path, `${path}.1`);
  try {
    // Others may read an older one, and in a restored profile it may be write-protected.
    await chmod(path, 0o600);
  } catch (error) {
    if (!isFileError(error, "ENOENT")) throw error;
  }
  return open(path, "a", 0o600);
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (isFileError(error, "ENOENT")) return 0;
    throw error;
  }
}

function when(name: string, value: string | undefined): string[] {
  return value ? [name, value] : [];
}
