import assert from "node:assert/strict";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, beforeEach, test } from "node:test";
import { openFile, openUrl, pickDirectory, registerScheme, showError } from "./programs.ts";

const root = mkdtempSync(join(tmpdir(), "quillmoor-programs-"));
const { PATH, DISPLAY, WAYLAND_DISPLAY } = process.env;
after(() => {
  Object.assign(process.env, { PATH }, DISPLAY && { DISPLAY }, WAYLAND_DISPLAY && { WAYLAND_DISPLAY });
  rmSync(root, { recursive: true, force: true });
});

let directory: string;
beforeEach(() => {
  directory = mkdtempSync(join(root, "path"));
  process.env.PATH = directory;
  process.env.DISPLAY = ":99";
});

/** Installs a program that writes down its arguments and then does as the script says. */
function install(name: string, script = "") {
  const program = join(directory, name);
  const log = `${program}.log`;
  writeFileSync(program, `#!/bin/sh\nfor argument; do printf '%s\\0' "$argument"; done > "${log}"\n${script}\n`);
  chmodSync(program, 0o755);
  return () => readFileSync(log, "utf8").split("\0").slice(0, -1);
}

test("a folder is picked with zenity, else with kdialog, and a cancelled pick is null", async () => {
  await assert.rejects(pickDirectory("Pick"), /zenity and kdialog/);
  const kdialog = install("kdialog", "echo /from/kdialog");
  assert.equal(await pickDirectory("Pick"), "/from/kdialog");
  assert.deepEqual(kdialog(), ["--title", "Pick", "--getexistingdirectory"]);
  const zenity = install("zenity", "printf '/with\\n line end\\n\\n'");
  assert.equal(await pickDirectory("选择项目文件夹"), "/with\n line end\n");
  assert.deepEqual(zenity(), ["--file-selection", "--directory", "--title=选择项目文件夹"]);
  install("zenity", "exit 1");
  assert.equal(await pickDirectory("Pick"), null);
  install("zenity", "echo 'No screen' >&2; exit 5");
  await assert.rejects(pickDirectory("Pick"), /No screen/);
  delete process.env.DISPLAY;
  delete process.env.WAYLAND_DISPLAY;
  await assert.rejects(pickDirectory("Pick"), /needs a display/);
});

test("a dialog can show every letter, and speaks the person's language", async (t) => {
  t.mock.property(process, "env", { ...process.env, LANGUAGE: "", LC_ALL: "pt_BR" });
  install("zenity", 'echo "$LANGUAGE in $LC_ALL"');
  install("locale", "echo ISO-8859-1");
  assert.equal(await pickDirectory("选择项目文件夹"), "pt_BR in C.UTF-8");
});

test("a dialog goes with the desktop", async () => {
  install("zenity", `exec "${process.execPath}" --eval "setTimeout(() => {}, 5000)"`);
  const others = process.listeners("exit");
  const picked = assert.rejects(pickDirectory("Pick"), /The folder dialog has failed/);
  for (const atExit of process.listeners("exit")) if (!others.includes(atExit)) atExit(0);
  await picked;
  assert.deepEqual(process.listeners("exit"), others);
});

test("an error is always written, and shown where there is a screen", async (t) => {
  const written = t.mock.method(console, "error", () => {});
  writeFileSync(join(directory, "zenity"), "not to be run");
  await showError("Title", "nobody can show it");
  const zenity = install("zenity", "exit 1");
  await showError("Title", "<b>text</b>");
  assert.deepEqual(zenity(), ["--error", "--no-markup", "--title=Title", "--text=<b>text</b>"]);
  assert.deepEqual(
    written.mock.calls.map((call) => call.arguments),
    [["Title\nnobody can show it"], ["Title\n<b>text</b>"]],
  );
});

test("an address and a file are opened as one argument that is no option, and a refusal is told", async (t) => {
  // However busy the machine is, the opener's answer counts.
  t.mock.method(AbortSignal, "timeout", () => new AbortController().signal);
  await assert.rejects(openUrl("https://example.org/"), /xdg-open/);
  const xdgOpen = install("xdg-open");
  await openUrl("https://example.org/a b;$(x)");
  assert.deepEqual(xdgOpen(), ["https://example.org/a%20b;$(x)"]);
  await assert.rejects(openUrl("--help"));
  assert.equal(await openFile("-x"), "");
  assert.deepEqual(xdgOpen(), [join(process.cwd(), "-x")]);
  install("xdg-open", "exit 4");
  await assert.rejects(openUrl("https://example.org/"), /code 4/);
  assert.match(await openFile("/missing"), /code 4/);
});

test("an opener that stays counts as one that has opened", async (t) => {
  t.mock.method(AbortSignal, "timeout", () => AbortSignal.abort());
  install("xdg-open", "read forever");
  await openUrl("https://example.org/");
});

test("a scheme is registered for the desktop, or refused", async () => {
  assert.equal(await registerScheme("quillmoor"), false);
  const xdgMime = install("xdg-mime");
  assert.equal(await registerScheme("quillmoor"), true);
  assert.deepEqual(xdgMime(), ["default", "quillmoor.desktop", "x-scheme-handler/quillmoor"]);
  install("xdg-mime", "exit 2");
  assert.equal(await registerScheme("quillmoor"), false);
});
