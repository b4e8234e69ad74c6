import { compareReleaseVersions, type ReleaseChannelName } from "@quillmoor/app-host-protocol/release-channel";
import type { DesktopUpdateState } from "./desktop-update-state.ts";

export type CheckOutcome = "HTTP 500" | "HTTP 404" | { readonly version: string; readonly revoked: readonly string[] };

interface Check {
  readonly number: number;
  readonly channel: ReleaseChannelName;
  readonly manual: boolean;
}

/**
 * The rules of the updates, word for word and without time: what waits goes on when a test calls `goOn`. Releases are
 * their versions, and the desktop can install all of them in place.
 */
export class UpdateModel {
  readonly current: string;
  chosen: ReleaseChannelName | null = null;
  available: string | null = null;
  staged: string | null = null;
  /** Whether somebody has changed the staged file. */
  damaged = false;
  ahead: string | null = null;
  failed: string | null = null;
  phase: DesktopUpdateState["phase"] = "idle";
  error: DesktopUpdateState["errorCode"] = null;
  /** Those that the feed has not answered yet, the oldest first. */
  readonly checks: Check[] = [];
  download: { readonly version: string; readonly transfer: boolean; aborted: boolean } | null = null;
  installing = false;
  installs = 0;
  #number = 0;
  #waiting: (() => void)[] = [];

  constructor(current: string) {
    this.current = current;
  }

  get channel(): ReleaseChannelName {
    return this.chosen ?? (this.#runsBeta ? "beta" : "stable");
  }

  get #runsBeta(): boolean {
    return this.current.includes("-beta.");
  }

  check(manual: boolean): void {
    if (this.download || this.installing || this.checks.some(({ number }) => number === this.#number)) return;
    if (!this.staged) this.phase = "checking";
    this.error = null;
    this.checks.push({ number: this.#number, channel: this.channel, manual });
  }

  answerCheck(check: Check, outcome: CheckOutcome): void {
    this.checks.splice(this.checks.indexOf(check), 1);
    if (check.number !== this.#number) return;
    if (outcome === "HTTP 404") {
      this.ahead = null;
      if (this.staged) return;
      this.available = null;
      this.phase = "idle";
    } else if (outcome === "HTTP 500") {
      if (this.staged) this.phase = this.#phaseOfStaged();
      else if (check.manual) this.#fail("network");
      else this.phase = this.available ? "available" : "idle";
    } else {
      const { version, revoked } = outcome;
      if (this.staged && revoked.includes(this.staged)) this.#discardStaged();
      const order = compareReleaseVersions(version, this.current);
      this.ahead = order < 0 ? version : null;
      const offered = order > 0 && !revoked.includes(version);
      this.available = offered ? version : this.staged;
      this.phase = this.available === null ? "idle" : this.available === this.staged ? "ready" : "available";
    }
  }

  startDownload(): void {
    if (this.installing || !this.available || this.download) return;
    this.#number += 1;
    const transfer = this.staged !== this.available || this.damaged;
    this.download = { version: this.available, transfer, aborted: false };
    // A damaged file has to be read first.
    if (this.staged !== this.available) this.#startTransfer();
  }

  cancelDownload(): void {
    if (this.download) this.download.aborted = true;
  }

  endDownload(error: DesktopUpdateState["errorCode"]): void {
    if (error) {
      this.#fail(error);
    } else {
      this.staged = this.download!.version;
      this.damaged = false;
      this.phase = "ready";
    }
    this.download = null;
  }

  install(): void {
    if (!this.staged || this.installing) return;
    this.#number += 1;
    this.installing = true;
    this.cancelDownload();
    this.#waiting.push(() => {
      if (this.damaged) {
        this.#discardStaged();
        this.#fail("checksum-mismatch");
        this.installing = false;
      } else {
        this.phase = "installing";
        this.error = null;
        this.installs += 1;
      }
    });
  }

  endInstall(outcome: "cancelled" | "failed"): void {
    this.installing = false;
    if (outcome === "cancelled") {
      this.phase = this.#phaseOfStaged();
    } else {
      this.failed = this.staged;
      this.#fail("install-failed");
    }
  }

  setChannel(channel: ReleaseChannelName): void {
    if (this.installing || channel === this.chosen) return;
    if (this.download) {
      this.download.aborted = true;
      this.#waiting.push(() => this.setChannel(channel));
      return;
    }
    this.#number += 1;
    this.chosen = channel === "stable" && !this.#runsBeta ? null : channel;
    this.available = null;
    this.ahead = null;
    this.error = null;
    if (channel === "stable" && this.staged?.includes("-beta.")) this.#discardStaged();
    this.phase = this.staged ? "ready" : "idle";
    this.check(true);
  }

  /** Files have been read, and aborted downloads have ended. */
  goOn(): void {
    if (this.download && !this.download.transfer) {
      this.phase = "ready";
      this.error = null;
      this.download = null;
    } else if (this.download) {
      this.#startTransfer();
      if (this.download.aborted) {
        this.phase = "available";
        this.download = null;
      }
    }
    for (const goOn of this.#waiting.splice(0)) goOn();
  }

  #startTransfer(): void {
    this.phase = "downloading";
    this.error = null;
  }

  #discardStaged(): void {
    this.staged = null;
    this.damaged = false;
  }

  #phaseOfStaged(): "ready" | "available" {
    return this.available === null || this.available === this.staged ? "ready" : "available";
  }

  #fail(error: DesktopUpdateState["errorCode"]): void {
    this.phase = "error";
    this.error = error;
  }
}
