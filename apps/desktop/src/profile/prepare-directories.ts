import { lstat, mkdir, rename, rm, symlink } from "node:fs/promises";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { isFileError, isPrivateDirectory } from "@quillmoor/private-files/private-files";
import { type DesktopDirectoryPlan, endpointFor, withUserDataDirectory } from "./directory-plan.ts";

export interface DesktopDirectoryPreparation {
  /** What the desktop works with from now on. */
  readonly paths: DesktopDirectoryPlan;
  readonly status: "explicit" | "canonical-existing" | "fresh" | "legacy-active" | "migrated" | "legacy-fallback";
  readonly diagnostic?: string;
}

export interface DesktopDirectoryFileSystem {
  readonly lstat: typeof lstat;
  readonly mkdir: typeof mkdir;
  readonly rename: typeof rename;
  readonly rm: typeof rm;
  readonly symlink: typeof symlink;
}

const REAL_FILE_SYSTEM: DesktopDirectoryFileSystem = { lstat, mkdir, rename, rm, symlink };

/** Makes the profile's directories, once an older profile has been moved to its new place. */
export async function prepareDesktopDirectories(
  plan: DesktopDirectoryPlan,
  { fileSystem = REAL_FILE_SYSTEM, legacyDaemonIsActive = isDaemonEndpointActive } = {},
): Promise<DesktopDirectoryPreparation> {
  const ready = async (status: DesktopDirectoryPreparation["status"], paths = plan, diagnostic?: string) => {
    await ensureDirectoryRoots(fileSystem, paths);
    return { paths, status, ...(diagnostic !== undefined && { diagnostic }) };
  };
  const { legacyUserDataDirectory: legacy, legacyDaemonName } = plan;
  if (!plan.migrationAllowed || legacy === null) return ready("explicit");
  if (await pathExists(fileSystem, plan.userDataDirectory)) return ready("canonical-existing");
  if (!(await pathExists(fileSystem, legacy))) return ready("fresh");
  if (legacyDaemonName === null) throw new Error("Legacy profile requires a daemon name");
  if (await legacyDaemonIsActive(endpointFor(legacy, plan.platform, legacyDaemonName))) {
    return ready(
      "legacy-active",
      withUserDataDirectory(plan, legacy),
      "The legacy Quillmoor profile is still owned by a running daemon; migration was deferred.",
    );
  }
  try {
    await moveProfile(fileSystem, plan, legacy, legacyDaemonName);
    return { paths: plan, status: "migrated" };
  } catch (error) {
    if (error instanceof RollbackFailure) throw error;
    return ready(
      "legacy-fallback",
      withUserDataDirectory(plan, legacy),
      `Quillmoor profile migration was deferred: ${error instanceof Error ? error.message : String(error)}`,
    );
  }
}

class RollbackFailure extends AggregateError {
  override readonly name = "RollbackFailure";
}

/** Moves a profile whole, or leaves it whole where it was. */
async function moveProfile(
  fileSystem: DesktopDirectoryFileSystem,
  plan: DesktopDirectoryPlan,
  legacy: string,
  legacyDaemonName: string,
): Promise<void> {
  const undo: (() => Promise<void>)[] = [];
  const move = async (from: string, to: string) => {
    await fileSystem.rename(from, to);
    undo.unshift(() => fileSystem.rename(to, from));
  };
  try {
    await move(legacy, plan.userDataDirectory);
    const legacyToken = join(plan.userDataDirectory, `${legacyDaemonName}.token`);
    if ((await pathExists(fileSystem, legacyToken)) && !(await pathExists(fileSystem, plan.daemonTokenPath))) {
      await move(legacyToken, plan.daemonTokenPath);
    }
    await fileSystem.rm(join(plan.userDataDirectory, `${legacyDaemonName}.sock`), { force: true });
    await ensureDirectoryRoots(fileSystem, plan);
    // Older releases, and whatever else remembers the old path, still find the profile.
    await fileSystem.symlink(plan.userDataDirectory, legacy, plan.platform === "win32" ? "junction" : "dir");
  } catch (error) {
    try {
      for (const step of undo) await step();
    } catch (rollbackError) {
      throw new RollbackFailure([error, rollbackError], "Quillmoor profile migration and rollback both failed");
    }
    throw error;
  }
}

/** Makes what is missing. A directory that exists keeps its mode. */
async function ensureDirectoryRoots(fileSystem: DesktopDirectoryFileSystem, plan: DesktopDirectoryPlan): Promise<void> {
  for (const directory of [plan.userDataDirectory, plan.runtimeDirectory, plan.productHomeDirectory]) {
    await fileSystem.mkdir(directory, { recursive: true, mode: 0o700 });
  }
  if (plan.platform === "win32") return;
  for (const endpoint of [plan.daemonEndpoint, instanceEndpoint(plan)]) {
    const directory = dirname(endpoint);
    if (directory === plan.userDataDirectory) continue;
    await fileSystem.mkdir(directory, { recursive: true, mode: 0o700 });
    // Anybody may make a directory under "/tmp", and whoever owns this one would own the sockets in it.
    if (!isPrivateDirectory(await fileSystem.lstat(directory))) {
      throw new Error(`The socket directory ${directory} isn't private to this user`);
    }
  }
}

/** Where later launches of the same profile reach the running desktop. */
export function instanceEndpoint({ userDataDirectory, platform }: DesktopDirectoryPlan): string {
  return endpointFor(userDataDirectory, platform, "quillmoor-instance");
}

/** Whether something accepts connections there. */
export function isDaemonEndpointActive(endpoint: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(endpoint);
    const settle = (active: boolean) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(active);
    };
    const timer = setTimeout(settle, 250, false).unref();
    socket.once("connect", () => settle(true)).on("error", () => settle(false));
  });
}

async function pathExists(fileSystem: DesktopDirectoryFileSystem, path: string): Promise<boolean> {
  try {
    await fileSystem.lstat(path);
    return true;
  } catch (error) {
    if (isFileError(error, "ENOENT")) return false;
    throw error;
  }
}
