import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeWorkspaceSelection } from "./workspace-selection.ts";

const environment = {
  configurationId: "installed-1",
  configurationRevision: "ab".repeat(32),
  templateId: "template",
  cpuMillis: 4000,
  memoryBytes: 1024,
};
const library = {
  kind: "library-reference",
  libraryId: "shared",
  authorizationDomain: "scope-1",
  generation: "1",
  relativePath: "docs",
};
const git = { ...library, kind: "git", repositoryId: "repository-1", commit: "0".repeat(40) };

const reversed = (value: object): object =>
  Object.fromEntries(
    Object.entries(value)
      .map(([name, member]) => [name, typeof member === "object" ? reversed(member) : member])
      .reverse(),
  );

for (const [source, digest] of [
  [{ kind: "empty" }, "5b8f80c787438ca2cb2acc087a79cb8ddc86a4a4c965a0f5165eb933481dd65f"],
  [git, "18803362103ba9c41baaada95a497f7b6bdef38fc173abd8d45dc1353eaca1ff"],
  [library, "c6b456c1e2683e47abd69e939c1a411f3d57090cfad3e33d482c7c878dfd47dc"],
] as const) {
  test(`a selection with the source ${source.kind} has one digest, in every version`, () => {
    const selection = { version: 1, environment, source };
    const encoded = encodeWorkspaceSelection(reversed(selection));
    assert.deepEqual(encoded.value, selection);
    assert.equal(encoded.digest, digest);
    assert.deepEqual(encodeWorkspaceSelection(JSON.parse(encoded.json)), encoded);
  });
}

for (const [why, change] of [
  ["has a further member", { note: "" }],
  ["has a source that is empty but for a path", { source: { kind: "empty", relativePath: "" } }],
  ["leaves the generation open", { source: { ...git, generation: undefined } }],
  ["has a short commit", { source: { ...git, commit: "0".repeat(39) } }],
  ["has a commit in upper case", { source: { ...git, commit: "A".repeat(40) } }],
  ["has a library's source with a commit", { source: { ...library, commit: git.commit } }],
  ["has a short revision", { environment: { ...environment, configurationRevision: "a".repeat(63) } }],
  ["has no processor", { environment: { ...environment, cpuMillis: 0 } }],
  ["has half a byte", { environment: { ...environment, memoryBytes: 1.5 } }],
] as const) {
  test(`a selection is refused when it ${why}`, () => {
    const selection = { version: 1, environment, source: git, ...change };
    assert.throws(() => encodeWorkspaceSelection(selection), { message: "Invalid resolved workspace selection" });
  });
}
