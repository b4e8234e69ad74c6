import { readFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import {
  compareReleaseVersions,
  isReleaseChannelName,
  isReleaseVersion,
  parseReleasePlatformArtifact,
  type ReleaseAddressRule,
  type ReleaseChannelName,
} from "@quillmoor/app-host-protocol/release-channel";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { replaceFile } from "@quillmoor/private-files/replace-file";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";
import { computeLocalFileSha256, isSameFile } from "./release-file.ts";

/** What one run of the desktop leaves for the next. */
export interface DesktopUpdateStateFile {
  readonly schemaVersion: 1;
  readonly explicitChannel: ReleaseChannelName | null;
  readonly rolloutBucket: number;
  readonly dismissedVersion: string | null;
  /** Set while it is being installed. */
  readonly attemptedInstallVersion: string | null;
  readonly staged: StagedDesktopUpdate | null;
}

/** What a run takes over from the one before. */
interface RestoredUpdates {
  readonly explicitChannel: ReleaseChannelName | null;
  readonly rolloutBucket: number | null;
  readonly dismissedVersion: string | null;
  /** The install of this version was begun, and yet an older one runs. */
  readonly lastInstallFailedVersion: string | null;
  readonly staged: StagedDesktopUpdate | null;
}

interface RestoreRule extends ReleaseAddressRule {
  readonly currentVersion: string;
}

/** Takes from the file whatever still counts. A missing file or a damaged one gives nothing. */
export async function readUpdateStateFile(path: string, rule: RestoreRule): Promise<RestoredUpdates> {
  const { explicitChannel, rolloutBucket, dismissedVersion, attemptedInstallVersion, staged } = readRecord(path);
  return {
    explicitChannel: isReleaseChannelName(explicitChannel) ? explicitChannel : null,
    rolloutBucket: Number.isInteger(rolloutBucket) ? Math.min(Math.max(Number(rolloutBucket), 0), 99) : null,
    dismissedVersion: isNewer(dismissedVersion, rule) ? dismissedVersion : null,
    lastInstallFailedVersion: isNewer(attemptedInstallVersion, rule) ? attemptedInstallVersion : null,
    staged: isRecord(staged) ? await restoreStaged(staged, rule) : null,
  };
}

export async function writeUpdateStateFile(path: string, state: DesktopUpdateStateFile): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, `${JSON.stringify(state, null, 2)}\n`, {
    temporary: `${path}.${process.pid}.tmp`,
    flush: false,
  });
}

function readRecord(path: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(readFileSync(path, "utf8"));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** Null unless the release is still one to install, and its file the one that was verified. */
async function restoreStaged(staged: Record<string, unknown>, rule: RestoreRule): Promise<StagedDesktopUpdate | null> {
  const { version, filePath, tag, publishedAt, notes } = staged;
  if (!isNewer(version, rule) || typeof filePath !== "string") return null;
  try {
    const artifact = parseReleasePlatformArtifact(staged.artifact, rule);
    const browserArtifact = parseReleasePlatformArtifact(staged.browserArtifact, rule);
    if (!isSameFile(await computeLocalFileSha256(filePath), artifact)) return null;
    return {
      version,
      tag: typeof tag === "string" ? tag : `v${version}`,
      publishedAt: typeof publishedAt === "string" ? publishedAt : new Date().toISOString(),
      notes: typeof notes === "string" ? notes : "",
      filePath,
      artifact,
      browserArtifact,
    };
  } catch {
    return null;
  }
}

function isNewer(version: unknown, { currentVersion }: RestoreRule): version is string {
  return isReleaseVersion(version) && compareReleaseVersions(version, currentVersion) > 0;
}
