import type { ReleaseChannelDocument, ReleasePlatformArtifact } from "@quillmoor/app-host-protocol/release-channel";
import type { DesktopUpdateMode } from "./update-mode.ts";

export type DesktopPlatform = "darwin" | "win32" | "linux";

interface DesktopPlatformArtifacts {
  /** What the desktop installs by itself, or null. */
  readonly downloadArtifact: ReleasePlatformArtifact | null;
  readonly browserArtifact: ReleasePlatformArtifact;
}

/** The file that is installed in place, and those for a person, of which the first that there is counts. */
const PLATFORM_FILES = {
  darwin: { inPlace: "darwinUniversalZip", browser: ["darwinUniversalDmg", "darwinUniversalZip"] },
  win32: { inPlace: "win32X64Setup", browser: ["win32X64Setup", "win32X64Zip"] },
  linux: { inPlace: "linuxX64AppImage", browser: ["linuxX64AppImage"] },
} as const;

/** The files of a release for this machine, or null when it has none. */
export function selectDesktopPlatformArtifacts(
  platform: DesktopPlatform,
  { platforms }: ReleaseChannelDocument,
  mode: DesktopUpdateMode["mode"],
  architecture: string = process.arch,
): DesktopPlatformArtifacts | null {
  // Nothing on Linux runs a program for another processor.
  if (platform === "linux" && architecture !== "x64") return null;
  const { inPlace, browser } = PLATFORM_FILES[platform];
  const [browserArtifact] = browser.flatMap((key) => platforms[key] ?? []);
  if (!browserArtifact) return null;
  return { downloadArtifact: (mode === "in-place" && platforms[inPlace]) || null, browserArtifact };
}
