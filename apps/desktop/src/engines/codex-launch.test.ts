import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { after, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { codexLaunchOptions, resolveCodexLaunch } from "./codex-launch.ts";

const home = temporaryDirectory({ after });
const isExecutable = async (path: string) => path.startsWith("/there/");

// In the blank-choice row " " trims to an empty string and falls through to the bundled path. In
// the search path row the empty entry is dropped, "/gone/codex" fails the probe, and
// "/there/a/codex" wins before "/there/b" is tried.
for (const [why, search, executable, source] of [
  [
    "the user's choice goes first, untested",
    { explicit: " my-codex ", bundled: "/there/codex" },
    "my-codex",
    "explicit",
  ],
  ["an absolute choice is normalised", { explicit: "/a/../b/codex" }, "/b/codex", "explicit"],
  ["the bundled one is next", { explicit: " ", bundled: "/there/codex" }, "/there/codex", "builtin"],
  [
    "then the search path, in order",
    { bundled: "/gone", path: ["", "/gone", "/there/a", "/there/b"].join(delimiter) },
    "/there/a/codex",
    "user-installed",
  ],
  ["Windows has another name for it", { platform: "win32" }, "codex.exe", "unresolved"],
  ["without any, the bare name", {}, "codex", "unresolved"],
] as const) {
  test(`Codex: ${why}`, async () => {
    const found = await resolveCodexLaunch({ homeDirectory: "/home", isExecutable, ...search });
    assert.deepEqual(found, { executable, source });
  });
}

// A directory usually passes the execute check as well, so only `isFile` rejects `home/codex`,
// which comes first as the search path's one entry. The file needs mode 0o700 to pass as the next
// candidate.
test("a directory named codex is passed over", async () => {
  mkdirSync(join(home, "codex"));
  const program = join(home, ".local", "bin", "codex");
  mkdirSync(join(program, ".."), { recursive: true });
  writeFileSync(program, "", { mode: 0o700 });
  assert.equal((await resolveCodexLaunch({ path: home, homeDirectory: home })).executable, program);
});

test("a packaged application says that its own Codex is missing", (context) => {
  const warn = context.mock.method(console, "warn", () => {});
  codexLaunchOptions({ executable: "codex", source: "unresolved" }, false);
  codexLaunchOptions({ executable: "codex", source: "builtin" }, true);
  assert.equal(warn.mock.callCount(), 0);
  codexLaunchOptions({ executable: "codex", source: "unresolved" }, true);
  assert.match(`${warn.mock.calls[0]?.arguments[0]}`, /starting a unresolved Codex instead$/);
});
