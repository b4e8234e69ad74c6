/*
 * Checks release versions, the strict parsing of channel documents and the decision whether a
 * client is offered a release. One valid artifact and one valid release serve as the base; tests
 * spread small changes over copies of them, so each refusal comes from the change alone. The
 * availability table runs through the parser first, then through the evaluation, as a fetched
 * document would.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildReleaseChannelUrl,
  compareReleaseVersions,
  defaultChannelForVersion,
  evaluateReleaseAvailability,
  parseReleaseChannelDocument,
  parseReleaseVersion,
} from "./release-channel.ts";

const artifact = {
  name: "Quillmoor.AppImage",
  url: "https://releases.example/Quillmoor.AppImage",
  sha256: "0a".repeat(32),
  size: 7,
};
/**
 * Leaves out rolloutPercent and revokedVersions, so that parsing has to fill in 100 and an empty
 * list.
 */
const release = {
  schemaVersion: 1,
  channel: "beta",
  version: "1.4.0",
  tag: "v1.4.0",
  commit: "0a".repeat(20),
  publishedAt: "2027-01-01T00:00:00Z",
  androidVersionCode: 14,
  notes: "",
  platforms: {},
};

test("versions are ordered by their numbers, and a release comes after its betas", () => {
  // Text order would put beta.10 before beta.2 and 1.10.0 before 1.2.3. Sorting starts from a
  // reversed copy, so a comparison that always gave 0 would fail.
  const versions = ["0.0.0", "1.2.3-beta.2", "1.2.3-beta.10", "v1.2.3", "1.2.4-beta.1", "1.2.4", "1.10.0", "2.0.0"];
  assert.deepEqual(versions.toReversed().sort(compareReleaseVersions), versions);
  assert.equal(compareReleaseVersions("v1.2.3", "1.2.3"), 0);
  assert.throws(() => compareReleaseVersions("1.2", "1.2.3"), {
    message: "Invalid release version comparison: 1.2 vs 1.2.3",
  });
});

test("what is no release version has no place in the order", () => {
  // The last text fits the pattern, but 9007199254740992 is 2^53, one more than the largest safe
  // integer, and could not be compared exactly.
  for (const text of [
    "01.2.3",
    "1.2",
    "1.2.3.4",
    "1.2.3-beta.0",
    "1.2.3-beta",
    "1.2.3-rc.1",
    "vv1.2.3",
    " 1.2.3",
    "1.2.3\n",
    "1.2.9007199254740992",
  ]) {
    assert.equal(parseReleaseVersion(text), null, text);
  }
});

test("a document is taken with its known fields alone", () => {
  // Only known platform keys are read, so the null under amiga is dropped rather than refused. The
  // address comes back as the URL parser writes it: lower-case host, no default port, the space as
  // %20.
  assert.deepEqual(
    parseReleaseChannelDocument({
      ...release,
      extra: 1,
      platforms: {
        linuxX64AppImage: { ...artifact, url: "HTTPS://Releases.example:443/a b", extra: 1 },
        amiga: null,
      },
    }),
    {
      ...release,
      rolloutPercent: 100,
      revokedVersions: [],
      platforms: { linuxX64AppImage: { ...artifact, url: "https://releases.example/a%20b" } },
    },
  );
});

// Each row holds a message and the changes that lead to it, applied one at a time. Checks run in a
// fixed order and the first failure wins, so the stable case changes its tag along with its
// version to get past the tag check. Version "v1.4.0" is valid by itself, but would need the tag
// "vv1.4.0". A rolloutPercent of null is refused because defaults replace only undefined.
for (const [message, ...changes] of [
  ["Unsupported release channel schemaVersion", { schemaVersion: "1" }],
  ["Invalid release channel name", { channel: "nightly" }],
  ["Invalid release channel version", { version: "1.4" }],
  ["Release channel tag does not match version", { tag: "1.4.0" }, { version: "v1.4.0" }],
  [
    "Stable release channel cannot point to a beta version",
    { channel: "stable", version: "2.0.0-beta.3", tag: "v2.0.0-beta.3" },
  ],
  ["Invalid release channel commit", { commit: "0A".repeat(20) }],
  ["Invalid release channel publishedAt", { publishedAt: "yesterday" }],
  ["Invalid release channel androidVersionCode", { androidVersionCode: 0 }, { androidVersionCode: 2_100_000_001 }],
  [
    "Invalid release channel rolloutPercent",
    { rolloutPercent: 50.5 },
    { rolloutPercent: 101 },
    { rolloutPercent: null },
  ],
  ["Invalid release channel revokedVersions", { revokedVersions: new Array(201).fill("1.0.0") }],
  ["Invalid version in revokedVersions", { revokedVersions: ["1.0.0", "latest"] }],
  ["Invalid release channel notes", { notes: "n".repeat(65_537) }],
  ["Invalid release channel platforms", { platforms: [] }],
  ["Invalid release platform artifact", { platforms: { androidArm64Apk: null } }],
] as const) {
  test(`a document is refused with "${message}"`, () => {
    for (const change of changes) {
      assert.throws(() => parseReleaseChannelDocument({ ...release, ...change }), { message });
    }
  });
}

for (const [message, ...changes] of [
  ["Invalid release artifact name", { name: "a/b" }, { name: "." }, { name: ".." }, { name: "a".repeat(161) }],
  ["Invalid release artifact URL", { url: "Quillmoor.AppImage" }, { url: `https://a.example/${"a".repeat(2031)}` }],
  [
    "Release artifact URL must use HTTPS without embedded credentials",
    { url: "http://releases.example/" },
    { url: "http://127.0.0.1/" },
    { url: "https://me@releases.example/" },
    { url: "file:///bin/sh" },
  ],
  ["Invalid release artifact sha256", { sha256: "0A".repeat(32) }],
  ["Invalid release artifact size", { size: 0 }, { size: 1.5 }],
] as const) {
  test(`an artifact is refused with "${message}"`, () => {
    for (const change of changes) {
      const platforms = { win32X64Zip: { ...artifact, ...change } };
      assert.throws(() => parseReleaseChannelDocument({ ...release, platforms }), { message });
    }
  });
}

test("plain HTTP leads to this machine alone, and only where that is allowed", () => {
  const from = (url: string) =>
    parseReleaseChannelDocument(
      { ...release, platforms: { win32X64Zip: { ...artifact, url } } },
      { allowHttpLoopback: true },
    );
  // Passing means not throwing.
  for (const host of ["127.0.0.1", "localhost", "[::1]"]) from(`http://${host}:8080/`);
  // The last host is loopback, but the user name rules it out.
  for (const host of ["10.0.0.1", "localhost.example", "me@localhost"]) {
    assert.throws(() => from(`http://${host}/`), {
      message: "Release artifact URL must use HTTPS without embedded credentials",
    });
  }
});

// The channel offers 1.4.0 with Android code 14. Buckets are clamped to 0 to 99 and must lie below
// the percentage: -3 becomes 0, which a rollout of 0 still defers, and 150 becomes 99, which 99
// defers and 100 admits. In the last row the Android codes decide, 14 - 13 = 1, although 1.5.0 is
// ahead by version.
for (const [currentVersion, change, outcome] of [
  ["1.4.0", {}, null],
  ["1.4.0", { revokedVersions: ["1.4.0"] }, "revoked"],
  ["1.3.0", { revokedVersions: ["1.4.0"] }, "revoked"],
  ["1.3.0", { revokedVersions: ["1.3.0"] }, "updateAvailable"],
  ["1.5.0", { revokedVersions: ["1.4.0"] }, "aheadOfChannel"],
  ["1.3.0", { rolloutPercent: 30, bucket: 29 }, "updateAvailable"],
  ["1.3.0", { rolloutPercent: 30, bucket: 30 }, "deferredByRollout"],
  ["1.3.0", { rolloutPercent: 30, bucket: 30, manualCheck: true }, "updateAvailable"],
  ["1.3.0", { rolloutPercent: 0, bucket: -3 }, "deferredByRollout"],
  ["1.3.0", { rolloutPercent: 99, bucket: 150 }, "deferredByRollout"],
  ["1.3.0", { rolloutPercent: 100, bucket: 150 }, "updateAvailable"],
  ["1.5.0", { currentAndroidVersionCode: 13 }, "updateAvailable"],
] as const) {
  test(`${currentVersion} with ${JSON.stringify(change)} gets ${outcome ?? "nothing"}`, () => {
    // Takes out the two settings that belong to the client; what remains goes to both calls below,
    // and each reads only the fields it knows.
    const { bucket: rolloutBucket = 0, manualCheck = false, ...rest } = { bucket: 0, manualCheck: false, ...change };
    const document = parseReleaseChannelDocument({ ...release, ...rest });
    const availability = evaluateReleaseAvailability({ document, currentVersion, manualCheck, rolloutBucket, ...rest });
    const outcomes = Object.entries(availability).filter(([, holds]) => holds);
    // Comparing the whole list of true flags also proves that no second one is set.
    assert.deepEqual(outcomes, outcome === null ? [] : [[outcome, true]]);
  });
}

test("a version looks for its own channel, at one address however the origin ends", () => {
  assert.equal(defaultChannelForVersion("1.2.3-beta.1"), "beta");
  assert.equal(defaultChannelForVersion("1.2.3"), "stable");
  // All trailing slashes of the origin go, not just one.
  assert.equal(buildReleaseChannelUrl("beta", "https://a.example//"), "https://a.example/channels/beta.json");
});
