import { execFile } from "node:child_process";
import { access, constants, lstat, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";

/** What the desktop may do about a new release, decided once for each start. */
export interface DesktopUpdateMode {
  /** Never looks by itself; looks, and leaves the rest to the person; or downloads and installs too. */
  readonly mode: "disabled" | "manual-download" | "in-place";
  readonly disabledReason: "development" | "unsigned-preview" | "unwritable-install" | "read-only-volume" | null;
}

export interface DesktopUpdateModeInput {
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  readonly isPreviewProduct: boolean;
  readonly devWorktreeLabel: string | null;
  readonly execPath: string;
  /** The AppImage that the program runs from. */
  readonly appImagePath: string | null;
  readonly feedOriginOverride: string | null;
}

const IN_PLACE: DesktopUpdateMode = { mode: "in-place", disabledReason: null };
const CODESIGN_MS = 8000;
const STICKY = 0o1000;

export async function detectDesktopUpdateMode(input: DesktopUpdateModeInput): Promise<DesktopUpdateMode> {
  const { platform, isPackaged, execPath, appImagePath } = input;
  if (input.feedOriginOverride !== null) {
    if (!isPackaged) return manualDownload(null);
  } else if (!isPackaged || input.devWorktreeLabel !== null) {
    return { mode: "disabled", disabledReason: "development" };
  } else if (input.isPreviewProduct) {
    return { mode: "disabled", disabledReason: "unsigned-preview" };
  }
  if (platform === "darwin") return detectOnMac(execPath);
  if (platform === "win32") {
    // The setup program leaves it beside what it has installed.
    const installed = await permits(join(dirname(execPath), "Uninstall Quillmoor.exe"), constants.F_OK);
    return installed ? IN_PLACE : manualDownload(null);
  }
  if (platform === "linux") {
    return appImagePath !== null && (await isReplaceable(appImagePath))
      ? IN_PLACE
      : manualDownload("unwritable-install");
  }
  return { mode: "disabled", disabledReason: "development" };
}

async function detectOnMac(execPath: string): Promise<DesktopUpdateMode> {
  const bundle = resolveMacAppBundlePath(execPath);
  if (bundle === null) return manualDownload("unwritable-install");
  // The system runs a program that was never moved out of its download from a read-only copy.
  if (bundle.startsWith("/Volumes/") || bundle.includes("/AppTranslocation/"))
    return manualDownload("read-only-volume");
  if (!(await isReplaceable(bundle))) return manualDownload("unwritable-install");
  return (await hasDeveloperSignature(bundle)) ? IN_PLACE : manualDownload("unsigned-preview");
}

function manualDownload(disabledReason: DesktopUpdateMode["disabledReason"]): DesktopUpdateMode {
  return { mode: "manual-download", disabledReason };
}

function resolveMacAppBundlePath(execPath: string): string | null {
  const path = execPath.replaceAll("\\", "/");
  const end = path.indexOf(".app/Contents/MacOS/");
  return end === -1 ? null : path.slice(0, end + ".app".length);
}

/** The system's installer takes only what a known developer has signed. */
async function hasDeveloperSignature(bundle: string): Promise<boolean> {
  try {
    const options = { timeout: CODESIGN_MS };
    const { stdout, stderr } = await promisify(execFile)("codesign", ["-dv", "--verbose=2", bundle], options);
    return /^TeamIdentifier=[A-Z0-9]{10}$/m.test(`${stdout}\n${stderr}`);
  } catch {
    // Unsigned, too slow, or no such tool.
    return false;
  }
}

async function isReplaceable(path: string): Promise<boolean> {
  const folder = dirname(path);
  const isWritable = (await permits(folder, constants.W_OK)) && (await permits(path, constants.W_OK));
  return isWritable && mayRename(path, folder);
}

/** In a folder like /tmp, only who owns a file may put another one in its place, and who owns the folder. */
async function mayRename(path: string, folder: string): Promise<boolean> {
  try {
    const [{ mode, uid }, program] = await Promise.all([stat(folder), lstat(path)]);
    return (mode & STICKY) === 0 || [0, uid, program.uid].includes(process.getuid!());
  } catch {
    return false; // It has gone meanwhile.
  }
}

async function permits(path: string, mode: number): Promise<boolean> {
  return access(path, mode).then(
    () => true,
    () => false,
  );
}
