/*
 * Works through tables of cases for whether and how an update can be installed: the mode that fits
 * an installation, whether the program runs from its own AppImage, and which artifacts of a
 * release are offered. Detection gets real files in one temporary directory, made while the module
 * loads because the tables already need their paths, and a `codesign` script found through PATH.
 * Each loop registers one test for each row, so a failure names its case.
 */
import assert from "node:assert/strict";
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import { parseReleaseChannelDocument } from "@quillmoor/app-host-protocol/release-channel";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { selectDesktopPlatformArtifacts } from "./platform-artifacts.ts";
import { runningAppImage } from "./running-app-image.ts";
import { type DesktopUpdateModeInput, detectDesktopUpdateMode } from "./update-mode.ts";

const root = temporaryDirectory({ after });

/**
 * Answers the full path of what it wrote. The mode counts only for a new file: tools/codesign is
 * overwritten for each signature and keeps the 0o755 of its first writing.
 */
function file(path: string, content = "", mode = 0o644): string {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), content, { mode });
  return join(root, path);
}

// In front of the other entries, so that the script in tools is found before a codesign of the
// system. The folder may be created later, since PATH is searched at each call.
process.env.PATH = `${join(root, "tools")}:${process.env.PATH}`;
const appImage = file("apps/Quillmoor.AppImage");
const macProgram = file("Quillmoor.app/Contents/MacOS/Quillmoor");
const setUp = file("setup/Quillmoor.exe");
// Lies beside setUp as it would after a real setup. The case "copied on Windows" names a program
// that has no such neighbour.
file("setup/Uninstall Quillmoor.exe");

/**
 * An installed release without anything special. A row is spread over it and names only what makes
 * its case different.
 */
const packaged = {
  isPackaged: true,
  isPreviewProduct: false,
  devWorktreeLabel: null,
  execPath: "/opt/quillmoor",
  appImagePath: null,
  feedOriginOverride: null,
} as const;
/**
 * Named like the input field, so that rows can use the short form. With it a source tree goes from
 * disabled to manual-download, and the preview to in-place.
 */
const feedOriginOverride = "https://feed.example";

// Why, input, expected mode, expected reason. A reason isn't tied to disabled: manual-download
// comes with one when the place can't be written, and without one for the copy on Windows.
for (const [why, input, mode, disabledReason] of [
  ["an AppImage", { platform: "linux", appImagePath: appImage }, "in-place", null],
  ["no AppImage", { platform: "linux" }, "manual-download", "unwritable-install"],
  ["an AppImage that is gone", { platform: "linux", appImagePath: "/gone" }, "manual-download", "unwritable-install"],
  ["set up on Windows", { platform: "win32", execPath: setUp }, "in-place", null],
  ["copied on Windows", { platform: "win32", execPath: appImage }, "manual-download", null],
  ["no bundle", { platform: "darwin" }, "manual-download", "unwritable-install"],
  [
    "a mounted disk image",
    { platform: "darwin", execPath: "/Volumes/Quillmoor/Quillmoor.app/Contents/MacOS/Quillmoor" },
    "manual-download",
    "read-only-volume",
  ],
  [
    "a translocated copy",
    { platform: "darwin", execPath: "/private/AppTranslocation/1/Quillmoor.app/Contents/MacOS/Quillmoor" },
    "manual-download",
    "read-only-volume",
  ],
  ["another system", { platform: "freebsd" }, "disabled", "development"],
  ["a source tree", { platform: "linux", isPackaged: false }, "disabled", "development"],
  ["a worktree", { platform: "linux", appImagePath: appImage, devWorktreeLabel: "x" }, "disabled", "development"],
  ["the preview", { platform: "linux", isPreviewProduct: true }, "disabled", "unsigned-preview"],
  ["a source tree with a feed", { platform: "linux", isPackaged: false, feedOriginOverride }, "manual-download", null],
  [
    "the preview with a feed",
    { platform: "linux", isPreviewProduct: true, appImagePath: appImage, feedOriginOverride },
    "in-place",
    null,
  ],
] satisfies [string, Partial<DesktopUpdateModeInput> & { platform: NodeJS.Platform }, string, string | null][]) {
  test(`${why} means ${mode}${disabledReason ? `, ${disabledReason}` : ""}`, async () => {
    assert.deepEqual(await detectDesktopUpdateMode({ ...packaged, ...input }), { mode, disabledReason });
  });
}

test("another person's AppImage in a folder like /tmp can't be replaced", async (t) => {
  const appImagePath = file("shared/Quillmoor.AppImage");
  // Everybody may write here, but the sticky bit lets only the owner of a file or of the folder
  // rename or remove it. An explicit chmod is needed, as the umask would cut the mode of a new
  // folder.
  chmodSync(dirname(appImagePath), 0o1777);
  const detect = async () => (await detectDesktopUpdateMode({ ...packaged, platform: "linux", appImagePath })).mode;
  assert.equal(await detect(), "in-place");
  // Only the user id that the process tells has changed, not what it may really do on the disk.
  // The answer therefore has to come from comparing owners, not from trying to write.
  t.mock.property(process, "getuid", () => 12_345);
  assert.equal(await detect(), "manual-download");
});

// The team may stand in either output stream, "not set" is no team, and a right team doesn't count
// when the command fails with code 1.
for (const [signature, mode] of [
  ["echo Identifier=a; echo TeamIdentifier=ABCDE12345 >&2", "in-place"],
  ["echo TeamIdentifier=not set", "manual-download"],
  ["echo TeamIdentifier=ABCDE12345; exit 1", "manual-download"],
] as const) {
  test(`a bundle whose signature is told by "${signature}" means ${mode}`, async () => {
    // All cases share this one file, which works because the tests run one after the other.
    file("tools/codesign", `#!/bin/sh\n${signature}\n`, 0o755);
    const found = await detectDesktopUpdateMode({ ...packaged, platform: "darwin", execPath: macProgram });
    assert.equal(found.mode, mode);
  });
}

test("a program that was only started from an AppImage is none", (t) => {
  // The spaces show that the path is trimmed before it is answered.
  t.mock.property(process, "env", { APPIMAGE: ` ${appImage} `, APPDIR: dirname(process.execPath) });
  assert.equal(runningAppImage(), appImage);
  // The temporary folder exists but doesn't hold the executable, nor does the name with -2. An
  // empty value is turned down before any look at the disk, and "/gone" makes realpathSync throw,
  // which also gives null.
  for (const directory of [root, `${dirname(process.execPath)}-2`, "", "/gone"]) {
    process.env.APPDIR = directory;
    assert.equal(runningAppImage(), null, directory);
  }
});

// Platform, files in the release, the one installed in place, and the one for the browser. With
// both macOS files the zip is installed and the disk image goes to the browser; with the zip alone
// it serves for both.
for (const [platform, files, inPlace, browser] of [
  ["darwin", ["darwinUniversalZip", "darwinUniversalDmg"], "darwinUniversalZip", "darwinUniversalDmg"],
  ["darwin", ["darwinUniversalDmg"], null, "darwinUniversalDmg"],
  ["darwin", ["darwinUniversalZip"], "darwinUniversalZip", "darwinUniversalZip"],
  ["win32", ["win32X64Zip", "win32X64Setup"], "win32X64Setup", "win32X64Setup"],
  ["win32", ["win32X64Zip"], null, "win32X64Zip"],
  ["linux", ["linuxX64AppImage"], "linuxX64AppImage", "linuxX64AppImage"],
  ["linux", ["androidArm64Apk", "win32X64Zip"], null, null],
] as const) {
  test(`of ${files.join(" and ")} ${platform} installs ${inPlace ?? "nothing"}`, () => {
    // Named like its key, so the answer shows which entry was chosen.
    const artifact = (name: string) => ({ name, url: "https://a.example/", sha256: "0".repeat(64), size: 1 });
    const release = parseReleaseChannelDocument({
      schemaVersion: 1,
      channel: "stable",
      version: "1.0.0",
      tag: "v1.0.0",
      commit: "0".repeat(40),
      publishedAt: "2027-01-01",
      androidVersionCode: 1,
      notes: "",
      platforms: Object.fromEntries(files.map((name) => [name, artifact(name)])),
    });
    const select = (mode: "in-place" | "manual-download", architecture = "x64") => {
      const selected = selectDesktopPlatformArtifacts(platform, release, mode, architecture);
      return selected && [selected.downloadArtifact?.name ?? null, selected.browserArtifact.name];
    };
    // A null for the browser means that nothing at all is selected. The disk image alone gives
    // [null, "darwinUniversalDmg"] in both modes, since it can be downloaded by hand but not
    // installed in place.
    assert.deepEqual(select("in-place"), browser && [inPlace, browser]);
    assert.deepEqual(select("manual-download"), browser && [null, browser]);
    // The release has an AppImage for x64 at most, so another architecture gets nothing, not even
    // an address for the browser.
    if (platform === "linux") assert.equal(select("in-place", "arm64"), null);
  });
}
