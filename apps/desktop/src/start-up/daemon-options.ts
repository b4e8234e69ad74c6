import { homedir } from "node:os";
import { join, resolve } from "node:path";
import type { DaemonClientOptions } from "@quillmoor/daemon-ipc/daemon-client-manager";
import { readHumanSession } from "../account/desktop-account.ts";
import type { DesktopState } from "../desktop-state.ts";
import { codexLaunchOptions, resolveCodexLaunch } from "../engines/codex-launch.ts";

/** Paths from the environment mean this directory, and the desktop leaves it for its own. */
const LAUNCH_DIRECTORY = process.cwd();

/** How the daemon of this profile is reached, and started. */
export async function daemonOptions(desktop: DesktopState): Promise<DaemonClientOptions> {
  const { packaged, platform, resourcesDirectory } = desktop;
  const paths = desktop.desktopPaths!;
  const programs = packaged ? join(resourcesDirectory, "runtime") : resourcesDirectory;
  const codex = await resolveCodexLaunch({
    explicit: process.env.QUILLMOOR_CODEX_EXECUTABLE,
    bundled: packaged
      ? join(programs, `codex-${process.arch}`, "bin", platform === "win32" ? "codex.exe" : "codex")
      : undefined,
    platform,
    path: process.env.PATH,
    homeDirectory: homedir(),
  });
  return {
    endpoint: paths.daemonEndpoint,
    tokenPath: paths.daemonTokenPath,
    runtimeDirectory: paths.runtimeDirectory,
    executable: process.execPath,
    daemonEntry: join(programs, "quillmoor-daemon.mjs"),
    zivExecutable: (packaged && environmentPath("QUILLMOOR_ZIV_EXECUTABLE")) || join(programs, "ziv/ziv"),
    zivCapabilityPlugin: join(programs, "ziv/quillmoor-capability-plugin"),
    dataDirectory: paths.zivDataDirectory,
    humanAccountDirectory: join(paths.userDataDirectory, "human-account"),
    createHumanSession: () => readHumanSession(desktop),
    modelStorageDirectory: environmentPath("QUILLMOOR_MODEL_STORAGE_DIRECTORY") ?? paths.productHomeDirectory,
    skillsDirectory: environmentPath("QUILLMOOR_SKILLS_DIRECTORY") ?? join(paths.productHomeDirectory, "skills"),
    ...codexLaunchOptions(codex, packaged),
    codexDataDirectory: paths.codexDataDirectory,
    nativeCodexHomeDirectory: environmentPath("CODEX_HOME") ?? join(homedir(), ".codex"),
    codexBridgeStack:
      (!packaged && environmentPath("QUILLMOOR_CODEX_BRIDGE_PROGRAMS")) || join(programs, "codex-bridge"),
  };
}

function environmentPath(name: string): string | undefined {
  const value = process.env[name]?.trim();
  return value ? resolve(LAUNCH_DIRECTORY, value) : undefined;
}
