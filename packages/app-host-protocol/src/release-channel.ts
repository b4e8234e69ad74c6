import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isSecureOrLoopback, webUrl } from "./web-url.ts";

export type ReleaseChannelName = "stable" | "beta";

export interface ReleaseVersion {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  /** Null for a release. */
  readonly beta: number | null;
}

/** One file of a release. */
export interface ReleasePlatformArtifact {
  /** The file name under which it is stored. */
  readonly name: string;
  readonly url: string;
  readonly sha256: string;
  /** In bytes. */
  readonly size: number;
}

/** In the order in which they are checked. */
const PLATFORM_KEYS = [
  "darwinUniversalZip",
  "darwinUniversalDmg",
  "win32X64Setup",
  "win32X64Zip",
  "linuxX64AppImage",
  "androidArm64Apk",
] as const;

/** What the release feed says of one channel. */
export interface ReleaseChannelDocument {
  readonly schemaVersion: typeof RELEASE_CHANNEL_SCHEMA_VERSION;
  readonly channel: ReleaseChannelName;
  readonly tag: string;
  readonly version: string;
  readonly commit: string;
  readonly publishedAt: string;
  readonly androidVersionCode: number;
  /** How many of a hundred clients are offered the release without having asked. */
  readonly rolloutPercent: number;
  /** Withdrawn releases. They count as exact texts: "v1.4.0" withdraws no client that calls itself "1.4.0". */
  readonly revokedVersions: readonly string[];
  readonly notes: string;
  readonly platforms: { readonly [Key in (typeof PLATFORM_KEYS)[number]]?: ReleasePlatformArtifact };
}

export interface ReleaseAddressRule {
  /** Whether plain HTTP to this machine itself will do, as for a feed under test. */
  readonly allowHttpLoopback?: boolean;
}

/** At most one of them is true; none when the client runs the channel's release. */
export interface ReleaseAvailability {
  readonly updateAvailable: boolean;
  readonly revoked: boolean;
  readonly deferredByRollout: boolean;
  readonly aheadOfChannel: boolean;
}

const RELEASE_CHANNEL_SCHEMA_VERSION = 1;
const DEFAULT_RELEASES_ORIGIN = "https://releases.quillmoor.example";

const RELEASE_VERSION_PATTERN = /^v?(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-beta\.([1-9]\d*))?$/;
const COMMIT_PATTERN = /^[0-9a-f]{40}$/;
const SHA256_PATTERN = /^[0-9a-f]{64}$/;
const ARTIFACT_NAME_PATTERN = /^[A-Za-z0-9._-]{1,160}$/;

export function isReleaseChannelName(value: unknown): value is ReleaseChannelName {
  return value === "stable" || value === "beta";
}

export function defaultChannelForVersion(version: string): ReleaseChannelName {
  return version.includes("-beta.") ? "beta" : "stable";
}

/** The address of a channel's document. */
export function buildReleaseChannelUrl(channel: ReleaseChannelName, origin = DEFAULT_RELEASES_ORIGIN): string {
  return `${origin.replace(/\/+$/, "")}/channels/${channel}.json`;
}

/** An address that may decide which program runs, or null: nobody on the way can change what it answers. */
export function releaseUrl(text: unknown, { allowHttpLoopback = false }: ReleaseAddressRule): URL | null {
  const url = webUrl(text);
  return url && (url.protocol === "https:" || (allowHttpLoopback && isSecureOrLoopback(url))) ? url : null;
}

export function parseReleaseVersion(text: string): ReleaseVersion | null {
  const numbers = RELEASE_VERSION_PATTERN.exec(text)?.slice(1);
  if (!numbers) return null;
  const [major, minor, patch, beta] = numbers.map((digits) => (digits === undefined ? null : Number(digits)));
  const version = { major, minor, patch, beta } as ReleaseVersion;
  return Object.values(version).every((number) => number === null || Number.isSafeInteger(number)) ? version : null;
}

export function isReleaseVersion(value: unknown): value is string {
  return typeof value === "string" && parseReleaseVersion(value) !== null;
}

/** Negative, zero or positive, as `left` comes before, with or after `right`. */
export function compareReleaseVersions(left: string, right: string): number {
  const [a, b] = [parseReleaseVersion(left), parseReleaseVersion(right)];
  if (!a || !b) throw new TypeError(`Invalid release version comparison: ${left} vs ${right}`);
  // A release comes after all of its betas.
  const beta = (version: ReleaseVersion) => version.beta ?? Number.MAX_VALUE;
  return a.major - b.major || a.minor - b.minor || a.patch - b.patch || beta(a) - beta(b);
}

/** A new record with the known fields. Fails with the first rule that is broken. */
export function parseReleaseChannelDocument(value: unknown, rule: ReleaseAddressRule = {}): ReleaseChannelDocument {
  if (!isRecord(value)) throw new TypeError("Invalid release channel document");
  const { schemaVersion, channel, version, tag, commit, publishedAt, androidVersionCode, notes, platforms } = value;
  const { rolloutPercent = 100, revokedVersions = [] } = value;
  if (schemaVersion !== RELEASE_CHANNEL_SCHEMA_VERSION) {
    throw new TypeError("Unsupported release channel schemaVersion");
  }
  if (!isReleaseChannelName(channel)) throw new TypeError("Invalid release channel name");
  if (!isReleaseVersion(version)) throw new TypeError("Invalid release channel version");
  if (tag !== `v${version}`) throw new TypeError("Release channel tag does not match version");
  if (channel === "stable" && version.includes("-beta.")) {
    throw new TypeError("Stable release channel cannot point to a beta version");
  }
  if (typeof commit !== "string" || !COMMIT_PATTERN.test(commit)) throw new TypeError("Invalid release channel commit");
  if (typeof publishedAt !== "string" || Number.isNaN(Date.parse(publishedAt))) {
    throw new TypeError("Invalid release channel publishedAt");
  }
  if (!isWholeNumber(androidVersionCode, 1, 2_100_000_000)) {
    throw new TypeError("Invalid release channel androidVersionCode");
  }
  if (!isWholeNumber(rolloutPercent, 0, 100)) throw new TypeError("Invalid release channel rolloutPercent");
  if (!Array.isArray(revokedVersions) || revokedVersions.length > 200) {
    throw new TypeError("Invalid release channel revokedVersions");
  }
  if (!revokedVersions.every(isReleaseVersion)) throw new TypeError("Invalid version in revokedVersions");
  if (!isText(notes, { max: 65_536, empty: true })) throw new TypeError("Invalid release channel notes");
  if (!isRecord(platforms)) throw new TypeError("Invalid release channel platforms");
  return {
    schemaVersion,
    channel,
    tag,
    version,
    commit,
    publishedAt,
    androidVersionCode,
    rolloutPercent,
    revokedVersions,
    notes,
    platforms: Object.fromEntries(
      PLATFORM_KEYS.filter((key) => platforms[key] !== undefined).map((key) => [
        key,
        parseReleasePlatformArtifact(platforms[key], rule),
      ]),
    ),
  };
}

/** A new record with the known fields and the address in its canonical form. */
export function parseReleasePlatformArtifact(value: unknown, rule: ReleaseAddressRule = {}): ReleasePlatformArtifact {
  if (!isRecord(value)) throw new TypeError("Invalid release platform artifact");
  const { name, url: address, sha256, size } = value;
  // The pattern takes the names of the directory and its parent too.
  if (typeof name !== "string" || !ARTIFACT_NAME_PATTERN.test(name) || name === "." || name === "..") {
    throw new TypeError("Invalid release artifact name");
  }
  if (!isText(address, { max: 2048 }) || !URL.canParse(address)) throw new TypeError("Invalid release artifact URL");
  const url = releaseUrl(address, rule);
  if (!url) throw new TypeError("Release artifact URL must use HTTPS without embedded credentials");
  if (typeof sha256 !== "string" || !SHA256_PATTERN.test(sha256))
    throw new TypeError("Invalid release artifact sha256");
  if (!isWholeNumber(size, 1)) throw new TypeError("Invalid release artifact size");
  return { name, url: url.href, sha256, size };
}

interface ReleaseAvailabilityInput {
  readonly document: ReleaseChannelDocument;
  readonly currentVersion: string;
  /** Of a mobile client, which goes by it instead of the version. */
  readonly currentAndroidVersionCode?: number;
  /** Whether a person asked; then the rollout doesn't matter. */
  readonly manualCheck: boolean;
  /** From 0 to 99: a rollout of p percent reaches those below p. */
  readonly rolloutBucket: number;
}

/** Decides whether a client offers the channel's release. */
export function evaluateReleaseAvailability(input: ReleaseAvailabilityInput): ReleaseAvailability {
  const { document, currentVersion, currentAndroidVersionCode = 0, manualCheck, rolloutBucket } = input;
  const ahead =
    currentAndroidVersionCode > 0
      ? document.androidVersionCode - currentAndroidVersionCode
      : compareReleaseVersions(document.version, currentVersion);
  const none = { updateAvailable: false, revoked: false, deferredByRollout: false, aheadOfChannel: false };
  if (ahead < 0) return { ...none, aheadOfChannel: true };
  // Before the test for equality: whoever runs a withdrawn release learns of it.
  if (document.revokedVersions.includes(document.version)) return { ...none, revoked: true };
  if (ahead === 0) return none;
  const bucket = Math.min(Math.max(Math.floor(rolloutBucket), 0), 99);
  if (!manualCheck && bucket >= document.rolloutPercent) return { ...none, deferredByRollout: true };
  return { ...none, updateAvailable: true };
}
