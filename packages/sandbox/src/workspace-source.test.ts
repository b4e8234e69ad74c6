/*
 * Runs the validators of workspace sources, execution targets, relative paths and refs over values
 * that they must accept and values that they must refuse. The refused ones mostly sit just beyond
 * a limit or break a single rule, so a loosened check shows up as one failing case.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { gitRef, isSandboxExecutionTarget, isWorkspaceRelativePath, isWorkspaceSource } from "./workspace-source.ts";

const git = { version: 1, kind: "git", repositoryId: "repository-1", ref: "main", relativePath: "" };
const library = { version: 1, kind: "library-reference", libraryId: "shared", relativePath: "docs" };

test("files come from a git repository or from a library", () => {
  for (const source of [git, { ...git, libraryId: "shared" }, library]) assert.equal(isWorkspaceSource(source), true);
  // The spread cases change or add one member of a valid source. "constructor" is a name that
  // plain objects inherit, which a lookup by kind could mistake for a known one.
  for (const source of [
    null,
    [git],
    { ...git, version: 2 },
    { ...git, kind: "constructor" },
    { ...git, libraryId: "Shared docs" },
    { ...git, ref: "" },
    { ...git, repositoryId: undefined },
    { ...library, ref: "main" },
    { ...library, relativePath: ".." },
  ]) {
    assert.equal(isWorkspaceSource(source), false, JSON.stringify(source));
  }
});

test("a target names an environment and its template, and nothing more", () => {
  const target = { version: 1, configurationId: "installed-1", templateId: "template_1" };
  assert.equal(isSandboxExecutionTarget(target), true);
  // An underscore may follow the first character, as in "template_1", but not be it. An identifier
  // ends at 160 characters, so 161 is the first length refused.
  for (const change of [{ templateId: "_1" }, { configurationId: "x".repeat(161) }, { revision: 1 }]) {
    assert.equal(isSandboxExecutionTarget({ ...target, ...change }), false);
  }
});

test("a relative path only leads down", () => {
  for (const path of ["", "a", "a/b.c", "...", "ä ö", "x".repeat(2048)]) {
    assert.equal(isWorkspaceRelativePath(path), true, path);
  }
  // "%2e%2e" has no dots of its own but becomes ".." once a URL is decoded.
  for (const path of ["/a", "a/", "a//b", ".", "a/../b", "a\\b", "c:", "%2e%2e", "a\n", "x".repeat(2049), null]) {
    assert.equal(isWorkspaceRelativePath(path), false, JSON.stringify(path));
  }
});

test("a ref is one that git takes, and never an option", () => {
  for (const ref of ["main", "feature/one", "v1.0", "a@b", "x".repeat(255)]) assert.equal(gitRef(ref), true, ref);
  // "a/.b" and "a.lock/b" show that the rules for names hold for each part between slashes, not
  // just for the whole ref.
  for (const ref of [
    "",
    "@",
    "-f",
    "/main",
    "main/",
    "main.",
    "a..b",
    "a@{1}",
    "a//b",
    "a b",
    "a~1",
    "a^",
    "a:b",
    "a?",
    "a*",
    "a[b",
    "a\\b",
    "a\u007f",
    "a/.b",
    "a.lock/b",
    "x".repeat(256),
  ]) {
    assert.equal(gitRef(ref), false, ref);
  }
});
