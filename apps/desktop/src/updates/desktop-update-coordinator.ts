import { randomInt } from "node:crypto";
import { mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import {
  defaultChannelForVersion,
  evaluateReleaseAvailability,
  isReleaseChannelName,
  isReleaseVersion,
  type ReleaseAvailability,
  type ReleaseChannelDocument,
  type ReleaseChannelName,
  type ReleasePlatformArtifact,
} from "@quillmoor/app-host-protocol/release-channel";
import {
  type DesktopUpdateAction,
  DesktopUpdateError,
  type DesktopUpdateState,
  type OfferedRelease,
  type StagedDesktopUpdate,
  type UpdateErrorCode,
  type UpdatePhase,
} from "./desktop-update-state.ts";
import { type DesktopPlatform, selectDesktopPlatformArtifacts } from "./platform-artifacts.ts";
import { type ReleaseFeedOptions, readReleaseFeed } from "./release-feed.ts";
import { computeLocalFileSha256, downloadArtifact, isSameFile, verifyStagedFile } from "./release-file.ts";
import type { DesktopUpdateMode } from "./update-mode.ts";
import { type DesktopUpdateStateFile, readUpdateStateFile, writeUpdateStateFile } from "./update-state-file.ts";

export interface DesktopUpdateOptions extends DesktopUpdateMode, ReleaseFeedOptions {
  readonly platform: DesktopPlatform;
  readonly currentVersion: string;
  /** Holds the state file, and the downloads in a directory of their own. */
  readonly updatesDirectory: string;
  readonly openExternalUrl: (url: string) => Promise<void>;
  /** "installed" means that this process is about to end. */
  readonly applyStagedInstall: (staged: StagedDesktopUpdate) => Promise<"installed" | "cancelled">;
  readonly onChange: (state: DesktopUpdateState) => void;
}

interface FeedAnswer {
  readonly document: ReleaseChannelDocument;
  readonly availability: ReleaseAvailability;
}

const MINUTE_MS = 60_000;
const FIRST_CHECK_MS = MINUTE_MS / 2;
const CHECK_INTERVAL_MS = 360 * MINUTE_MS;
const CHECK_JITTER_MS = 15 * MINUTE_MS;
/** How old the last answer must be for a check after a sleep. */
const OLD_ANSWER_MS = 60 * MINUTE_MS;
const PROGRESS_INTERVAL_MS = 120;

/**
 * Renews the desktop: finds a release, downloads it, keeps it over restarts, and has it installed when the person says
 * so.
 *
 * Anything may be asked for at any time. Who asks for a download or an install that is under way joins it. An install
 * and a new channel first end a running download, and until an install is over nothing else changes. A check that was
 * overtaken by any of these changes nothing.
 */
export class DesktopUpdateCoordinator {
  readonly #options: DesktopUpdateOptions;
  readonly #stateFile: string;
  readonly #downloadsDirectory: string;

  /** Null for the channel that the running version belongs to. */
  #explicitChannel: ReleaseChannelName | null = null;
  #rolloutBucket = randomInt(100);
  #dismissedVersion: string | null = null;
  #attemptedInstallVersion: string | null = null;
  #lastInstallFailedVersion: string | null = null;
  #aheadOfChannelVersion: string | null = null;
  #staged: StagedDesktopUpdate | null = null;
  #phase: UpdatePhase = "idle";
  #answeredAt: Date | null = null;
  #available: OfferedRelease | null = null;
  #progress: DesktopUpdateState["progress"] = null;
  #error: { readonly code: UpdateErrorCode; readonly message: string } | null = null;

  /** Goes up with each download, install and change of the channel. */
  #revision = 0;
  /** The check that counts, and that others join. */
  #checking: Promise<DesktopUpdateState> | undefined;
  #downloading: { readonly abort: AbortController; readonly done: Promise<DesktopUpdateState> } | undefined;
  #installing: Promise<DesktopUpdateState> | undefined;
  #openingBrowser: Promise<void> | undefined;

  #closed = false;
  #firstCheck: NodeJS.Timeout | undefined;
  #periodicCheck: NodeJS.Timeout | undefined;
  /** The state file is written once at a time. */
  #writes = Promise.resolve();

  constructor(options: DesktopUpdateOptions) {
    this.#options = options;
    this.#stateFile = join(options.updatesDirectory, "update-state.json");
    this.#downloadsDirectory = join(options.updatesDirectory, "downloads");
  }

  /** Takes over what the last run has left, and begins to look for releases. */
  async initialize(): Promise<void> {
    mkdirSync(this.#downloadsDirectory, { recursive: true });
    await this.#loadPersistedState();
    if (this.#options.mode !== "disabled" && !this.#closed) {
      this.#firstCheck = setTimeout(() => this.#checkForUpdates(false), FIRST_CHECK_MS).unref();
      this.#scheduleNextPeriodicCheck();
    }
    this.#emit();
  }

  getState(): DesktopUpdateState {
    const { platform, mode, disabledReason, currentVersion } = this.#options;
    return {
      platform,
      mode,
      disabledReason,
      currentVersion,
      channel: this.#effectiveChannel(),
      phase: this.#phase,
      checkedAt: this.#answeredAt?.toISOString() ?? null,
      available: this.#available,
      progress: this.#progress,
      stagedVersion: this.#staged?.version ?? null,
      aheadOfChannelVersion: this.#aheadOfChannelVersion,
      lastInstallFailedVersion: this.#lastInstallFailedVersion,
      dismissedVersion: this.#dismissedVersion,
      errorCode: this.#error?.code ?? null,
      errorMessage: this.#error?.message ?? null,
    };
  }

  /** Answers how the updates stand afterwards. */
  async invoke(action: DesktopUpdateAction): Promise<DesktopUpdateState> {
    switch (action.type) {
      case "check":
        return this.#checkForUpdates(action.manual === true);
      case "download":
        return this.#downloadUpdate();
      case "cancel-download":
        this.#downloading?.abort.abort();
        return this.getState();
      case "install":
        return this.#installUpdate();
      case "open-browser-download":
        return this.#openBrowserDownload();
      case "dismiss":
        return this.#dismiss(action.version);
      case "set-channel":
        return this.#setChannel(action.channel);
      default:
        throw new TypeError("Unsupported desktop update action");
    }
  }

  /** Timers stand still while the system sleeps. */
  notifySystemResume(): void {
    const age = Date.now() - (this.#answeredAt?.getTime() ?? 0);
    if (!this.#closed && age >= OLD_ANSWER_MS) void this.#checkForUpdates(false);
  }

  /** Ends the timers and a running download. Done when nothing is left to write. */
  async close(): Promise<void> {
    this.#closed = true;
    clearTimeout(this.#firstCheck);
    clearTimeout(this.#periodicCheck);
    await this.#cancelDownload();
    await this.#writes;
  }

  #scheduleNextPeriodicCheck(): void {
    const jitter = randomInt(-CHECK_JITTER_MS, CHECK_JITTER_MS + 1);
    this.#periodicCheck = setTimeout(async () => {
      await this.#checkForUpdates(false);
      if (!this.#closed) this.#scheduleNextPeriodicCheck();
    }, CHECK_INTERVAL_MS + jitter).unref();
  }

  async #checkForUpdates(manual: boolean): Promise<DesktopUpdateState> {
    if (this.#downloading || this.#installing || (!manual && this.#options.mode === "disabled")) return this.getState();
    this.#checking ??= this.#check(manual);
    return this.#checking;
  }

  async #check(manual: boolean): Promise<DesktopUpdateState> {
    const revision = this.#revision;
    if (!this.#staged) this.#phase = "checking";
    this.#error = null;
    this.#emit();
    const [answer] = await Promise.allSettled([this.#askFeed(manual)]);
    if (revision !== this.#revision) return this.getState();
    this.#checking = undefined;
    if (answer.status === "fulfilled") {
      this.#takeAnswer(answer.value);
    } else {
      this.#settle();
      if (manual && !this.#staged) this.#fail(answer.reason, "network");
    }
    return this.#emit();
  }

  /** Changes nothing but the time of the last answer. Null when the channel has no release. */
  async #askFeed(manualCheck: boolean): Promise<FeedAnswer | null> {
    const document = await readReleaseFeed(this.#effectiveChannel(), this.#options, manualCheck, () => {
      this.#answeredAt = new Date();
    });
    if (!document) return null;
    const { currentVersion } = this.#options;
    const rolloutBucket = this.#rolloutBucket;
    return {
      document,
      availability: evaluateReleaseAvailability({ document, currentVersion, manualCheck, rolloutBucket }),
    };
  }

  #takeAnswer(answer: FeedAnswer | null): void {
    if (!answer) {
      this.#aheadOfChannelVersion = null;
      if (this.#staged) return;
      this.#available = null;
    } else {
      const { document, availability } = answer;
      if (this.#staged && document.revokedVersions.includes(this.#staged.version)) this.#discardStaged();
      this.#aheadOfChannelVersion = availability.aheadOfChannel ? document.version : null;
      this.#available = availability.updateAvailable ? this.#offerOf(document) : this.#stagedOffer();
    }
    this.#settle();
  }

  /** Null when the release has nothing for this machine. */
  #offerOf(document: ReleaseChannelDocument): OfferedRelease | null {
    const { version, tag, publishedAt, notes } = document;
    const artifacts = selectDesktopPlatformArtifacts(this.#options.platform, document, this.#options.mode);
    return artifacts && { version, tag, publishedAt, notes, ...artifacts };
  }

  #stagedOffer(): OfferedRelease | null {
    if (!this.#staged) return null;
    const { version, tag, publishedAt, notes, artifact, browserArtifact } = this.#staged;
    return { version, tag, publishedAt, notes, downloadArtifact: artifact, browserArtifact };
  }

  async #downloadUpdate(): Promise<DesktopUpdateState> {
    if (this.#installing || !this.#available) return this.getState();
    if (!this.#downloading) {
      const { downloadArtifact: artifact } = this.#available;
      if (!artifact || this.#options.mode !== "in-place") return this.#openBrowserDownload();
      this.#overtakeCheck();
      const abort = new AbortController();
      const done = this.#stage(this.#available, artifact, abort.signal).finally(() => {
        this.#downloading = undefined;
      });
      this.#downloading = { abort, done };
    }
    return this.#downloading.done;
  }

  async #stage(
    release: OfferedRelease,
    artifact: ReleasePlatformArtifact,
    signal: AbortSignal,
  ): Promise<DesktopUpdateState> {
    const earlier = this.#staged?.version === release.version ? this.#staged : null;
    if (earlier && isSameFile(await computeLocalFileSha256(earlier.filePath), artifact)) {
      this.#settle();
      return this.#emit();
    }
    this.#phase = "downloading";
    this.#error = null;
    this.#progress = { bytesDownloaded: 0, totalBytes: artifact.size };
    this.#emit();
    try {
      const filePath = await this.#download(artifact, signal);
      const { version, tag, publishedAt, notes, browserArtifact } = release;
      this.#staged = { version, tag, publishedAt, notes, filePath, artifact, browserArtifact };
      void this.#persistState();
      this.#settle();
    } catch (error) {
      if (signal.aborted) this.#phase = "available";
      else this.#fail(error, "download-failed");
    }
    this.#progress = null;
    this.#clearStagedFiles();
    return this.#emit();
  }

  /** Answers where the file is, once it is verified. */
  async #download(artifact: ReleasePlatformArtifact, signal: AbortSignal): Promise<string> {
    const filePath = join(this.#downloadsDirectory, artifact.name);
    const partialPath = `${filePath}.part`;
    mkdirSync(this.#downloadsDirectory, { recursive: true });
    this.#clearStagedFiles();
    let reportedAt = Number.NEGATIVE_INFINITY;
    const received = await downloadArtifact(artifact, partialPath, signal, (bytesDownloaded) => {
      this.#progress = { bytesDownloaded, totalBytes: artifact.size };
      if (performance.now() - reportedAt < PROGRESS_INTERVAL_MS) return;
      reportedAt = performance.now();
      this.#emit();
    });
    this.#phase = "verifying";
    this.#emit();
    if (!isSameFile(received, artifact)) {
      throw new DesktopUpdateError("checksum-mismatch", "Downloaded installer failed SHA-256 verification");
    }
    renameSync(partialPath, filePath);
    return filePath;
  }

  async #cancelDownload(): Promise<void> {
    this.#downloading?.abort.abort();
    await this.#downloading?.done;
  }

  async #installUpdate(): Promise<DesktopUpdateState> {
    if (!this.#staged) return this.getState();
    this.#installing ??= this.#install().finally(() => {
      // Still installing, the process is about to end, and nothing may change until then.
      if (this.#phase !== "installing") this.#installing = undefined;
    });
    return this.#installing;
  }

  async #install(): Promise<DesktopUpdateState> {
    this.#overtakeCheck();
    await this.#cancelDownload();
    // Not always what was there before: the download may have been faster.
    const staged = this.#staged as StagedDesktopUpdate;
    try {
      await verifyStagedFile(staged.filePath, staged);
    } catch (error) {
      this.#discardStaged();
      this.#fail(error, "checksum-mismatch");
      return this.#emit();
    }
    this.#phase = "installing";
    this.#error = null;
    this.#attemptedInstallVersion = staged.version;
    await this.#persistState();
    this.#emit();
    try {
      if ((await this.#options.applyStagedInstall(staged)) === "installed") return this.getState();
      this.#settle();
    } catch (error) {
      this.#lastInstallFailedVersion = staged.version;
      this.#fail(error, "install-failed");
    }
    this.#attemptedInstallVersion = null;
    void this.#persistState();
    return this.#emit();
  }

  async #openBrowserDownload(): Promise<DesktopUpdateState> {
    const release = this.#available ?? this.#staged;
    if (release) {
      this.#openingBrowser ??= this.#options.openExternalUrl(release.browserArtifact.url).finally(() => {
        this.#openingBrowser = undefined;
      });
      await this.#openingBrowser;
    }
    return this.getState();
  }

  #dismiss(version: unknown): DesktopUpdateState {
    this.#dismissedVersion = isReleaseVersion(version) ? version : null;
    void this.#persistState();
    return this.#emit();
  }

  async #setChannel(channel: unknown): Promise<DesktopUpdateState> {
    if (!isReleaseChannelName(channel)) throw new TypeError("Invalid release channel");
    const changes = () => channel !== this.#explicitChannel && !this.#installing;
    while (changes() && this.#downloading) await this.#cancelDownload();
    if (!changes()) return this.getState();
    this.#overtakeCheck();
    this.#explicitChannel = this.#explicitChoice(channel);
    this.#available = null;
    this.#aheadOfChannelVersion = null;
    if (channel === "stable" && this.#staged?.version.includes("-beta.")) this.#discardStaged();
    this.#settle();
    void this.#persistState();
    const state = this.#emit();
    return this.#options.mode === "disabled" ? state : this.#checkForUpdates(true);
  }

  #effectiveChannel(): ReleaseChannelName {
    return this.#explicitChannel ?? defaultChannelForVersion(this.#options.currentVersion);
  }

  /** Whoever runs a release gets the next ones without having chosen them. */
  #explicitChoice(channel: ReleaseChannelName | null): ReleaseChannelName | null {
    return channel === "stable" && defaultChannelForVersion(this.#options.currentVersion) === "stable" ? null : channel;
  }

  #overtakeCheck(): void {
    this.#revision += 1;
    this.#checking = undefined;
  }

  /** The phase while nothing is under way. "ready" is only said of the release that would be installed. */
  #settle(): void {
    const ready = this.#staged && (!this.#available || this.#available.version === this.#staged.version);
    this.#phase = ready ? "ready" : this.#available ? "available" : "idle";
    this.#error = null;
  }

  #fail(error: unknown, code: UpdateErrorCode): void {
    const { message, cause } = error as Error;
    this.#phase = "error";
    this.#error = {
      code: error instanceof DesktopUpdateError ? error.code : code,
      // Of the network itself `fetch` says no more than "fetch failed".
      message: (cause instanceof Error && cause.message) || message,
    };
  }

  #discardStaged(): void {
    this.#staged = null;
    this.#clearStagedFiles();
    void this.#persistState();
  }

  /** Leaves only the file that is staged. What can't be removed is tried again by the next download. */
  #clearStagedFiles(): void {
    const kept = this.#staged && basename(this.#staged.filePath);
    try {
      for (const name of readdirSync(this.#downloadsDirectory)) {
        if (name !== kept) rmSync(join(this.#downloadsDirectory, name), { recursive: true, force: true });
      }
    } catch {}
  }

  async #loadPersistedState(): Promise<void> {
    const stored = await readUpdateStateFile(this.#stateFile, this.#options);
    this.#explicitChannel = this.#explicitChoice(stored.explicitChannel);
    this.#rolloutBucket = stored.rolloutBucket ?? this.#rolloutBucket;
    this.#dismissedVersion = stored.dismissedVersion;
    this.#lastInstallFailedVersion = stored.lastInstallFailedVersion;
    this.#staged = stored.staged;
    this.#available = this.#stagedOffer();
    if (this.#staged) this.#phase = this.#options.mode === "in-place" ? "ready" : "available";
    this.#clearStagedFiles();
    void this.#persistState();
  }

  /** Done when it is written. A failure is passed over: the next run then begins with what the last write has left. */
  #persistState(): Promise<void> {
    const state: DesktopUpdateStateFile = {
      schemaVersion: 1,
      explicitChannel: this.#explicitChannel,
      rolloutBucket: this.#rolloutBucket,
      dismissedVersion: this.#dismissedVersion,
      attemptedInstallVersion: this.#attemptedInstallVersion,
      staged: this.#staged,
    };
    this.#writes = this.#writes.then(() => writeUpdateStateFile(this.#stateFile, state)).catch(() => {});
    return this.#writes;
  }

  #emit(): DesktopUpdateState {
    const state = this.getState();
    try {
      this.#options.onChange(state);
    } catch (error) {
      // Whoever shows the state can't stop an update.
      console.error("[quillmoor updates]", error);
    }
    return state;
  }
}
