import type { ReleaseChannelName, ReleasePlatformArtifact } from "@quillmoor/app-host-protocol/release-channel";
import type { DesktopPlatform } from "./platform-artifacts.ts";
import type { DesktopUpdateMode } from "./update-mode.ts";

/** How the updates stand: what the page shows and the tray goes by. */
export interface DesktopUpdateState extends DesktopUpdateMode {
  readonly platform: DesktopPlatform;
  readonly currentVersion: string;
  readonly channel: ReleaseChannelName;
  readonly phase: UpdatePhase;
  /** When the feed last answered. */
  readonly checkedAt: string | null;
  readonly available: OfferedRelease | null;
  readonly progress: { readonly bytesDownloaded: number; readonly totalBytes: number } | null;
  readonly stagedVersion: string | null;
  /** The channel's version, when the one that runs is newer. */
  readonly aheadOfChannelVersion: string | null;
  readonly lastInstallFailedVersion: string | null;
  /** The release of which the person wants to hear no more. */
  readonly dismissedVersion: string | null;
  readonly errorCode: UpdateErrorCode | null;
  readonly errorMessage: string | null;
}

export type UpdatePhase =
  "idle" | "checking" | "available" | "downloading" | "verifying" | "ready" | "installing" | "error";

interface Release {
  readonly version: string;
  readonly tag: string;
  readonly publishedAt: string;
  readonly notes: string;
  /** What the person's browser downloads. */
  readonly browserArtifact: ReleasePlatformArtifact;
}

export interface OfferedRelease extends Release {
  /** What the desktop downloads and installs; null when it can't. */
  readonly downloadArtifact: ReleasePlatformArtifact | null;
}

/** A release whose file lies in the profile, whole and verified. */
export interface StagedDesktopUpdate extends Release {
  readonly filePath: string;
  readonly artifact: ReleasePlatformArtifact;
}

/** What the page may ask for. The values that go with it are still anything. */
export type DesktopUpdateAction =
  | { readonly type: "check"; readonly manual?: unknown }
  | { readonly type: "download" | "cancel-download" | "install" | "open-browser-download" }
  | { readonly type: "dismiss"; readonly version?: unknown }
  | { readonly type: "set-channel"; readonly channel?: unknown };

export type UpdateErrorCode =
  "network" | "invalid-manifest" | "download-failed" | "checksum-mismatch" | "install-failed";

/** Its message is meant for the person. */
export class DesktopUpdateError extends Error {
  override readonly name = "DesktopUpdateError";
  readonly code: UpdateErrorCode;

  constructor(code: UpdateErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
