import assert from "node:assert/strict";
import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { globSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { end, shows, until } from "../apps/desktop/src/testing/test-machine.ts";
import { missingForWindows, openDisplay } from "../packages/desktop-runtime/src/chromium/display.fixture.ts";
import { enginesIn } from "../packages/desktop-runtime/src/chromium/real-runtime.fixture.ts";
import { acquireProcessWriter } from "../packages/sqlite-node/src/writer-lock.ts";
import { DrivenPage, drivenPath } from "../stand-ins/src/engine-driver.ts";
import { createDirectory } from "../stand-ins/src/testing/test-server.ts";

test("a person writes in the window, has it back after a crash, closes it, finds it again, and goes on at the terminal", {
  skip: missingForWindows() ?? false,
}, async (context) => {
  context.after(await openDisplay());
  const directory = createDirectory(context);
  const profile = join(directory, "profile");
  const chromium = execFileSync("which", ["chromium"], { encoding: "utf8" }).trim();
  const environment: NodeJS.ProcessEnv = { ...process.env, PATH: await drivenPath(join(directory, "bin"), chromium) };
  const start = () => new AtTerminal(profile, environment);
  const page = () => DrivenPage.open(join(profile, "engine/main"), /^http:\/\/127\.0\.0\.1:\d+\/$/);

  const first = start();
  context.after(() => first.end());
  const written = await page();
  // Before its first picture, the window loses some of what is typed.
  const isDrawn = `performance.getEntriesByName("first-paint").length > 0`;
  await written.holds(`document.activeElement?.id === "text" && document.hasFocus() && ${isDrawn}`);
  xdotool("type", "Good morning");
  xdotool("key", "Return");
  await written.holds(shows('I have read "Good morning"'));

  for (const engine of enginesIn(join(profile, "engine/main"))) end(engine);
  const reopened = await page();
  await reopened.holds(`${shows('I have read "Good morning"')} && document.hasFocus()`);
  written.close();

  const isOpen = () => xdotool("search", "--onlyvisible", "--name", "^Quillmoor$") !== "";
  xdotool("key", "alt+F4");
  await until("closed window", () => !isOpen() || undefined);
  const second = start();
  await second.ended;
  assert.match(second.said, /Quillmoor is open already/);
  await until("open window", () => isOpen() || undefined);
  await reopened.holds(shows('I have read "Good morning"'));
  reopened.close();

  first.press("\x03");
  await first.ended;
  assert.match(first.said, /profile is in +[^\r]+profile\r\n.*log is +[^\r]+\.log\r\n.*page is at +http:/s);
  await until("quiet machine", () => processesOf(profile).length === 0 || undefined);
  assert.deepEqual(globSync(join(profile, "**/*.sock")), []);
  for (const lock of ["quillmoor-desktop.lock", "runtime/quillmoor-daemon.lock"]) {
    acquireProcessWriter(join(profile, lock))();
  }

  const { DISPLAY, ...noDisplay } = environment;
  const third = new AtTerminal(profile, noDisplay);
  await until("prompt", () => third.said.includes("You: Good morning") || undefined);
  assert.match(third.said, /Quillmoor's window needs a display/);
  third.press("\x03");
  await third.ended;
  const said = first.said.replace("[quillmoor runtime error] Chromium has ended (SIGKILL)", "");
  assert.doesNotMatch(said + second.said + third.said, /error/i);
});

/** `npm start` with a terminal, as a person runs it. */
class AtTerminal {
  readonly ended: Promise<unknown>;
  said = "";
  readonly #terminal: ChildProcessWithoutNullStreams;

  constructor(profile: string, environment: NodeJS.ProcessEnv) {
    const command = `npm start -- --directory "${profile}"`;
    this.#terminal = spawn("script", ["--quiet", "--command", command, "/dev/null"], { env: environment });
    this.#terminal.stdout.setEncoding("utf8").on("data", (text) => {
      this.said += text;
    });
    this.ended = once(this.#terminal, "close");
  }

  press(key: string): void {
    this.#terminal.stdin.write(key);
  }

  end(): void {
    this.#terminal.kill();
  }
}

function xdotool(...words: string[]): string {
  try {
    return execFileSync("xdotool", words, { encoding: "utf8" });
  } catch {
    return ""; // It has found no window.
  }
}

function processesOf(profile: string): string[] {
  return readdirSync("/proc").filter((pid) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(profile);
    } catch {
      return false; // No process, or one that has ended.
    }
  });
}
