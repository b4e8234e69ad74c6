import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { utf8Environment } from "../../linux/utf8-environment.ts";
import {
  askForNoPassword,
  CRASH_REPORTS,
  forgetLooks,
  forgetOtherComputer,
  forgetReports,
  keepSession,
  offerNoTranslation,
} from "./engine-memory.ts";
import { findEngine } from "./find-engine.ts";
import { PipeClient } from "./pipe-client.ts";

export interface EngineOptions {
  /** Where it keeps everything; no two engines may share it. */
  directory: string;
  /** The program's name, by which the system groups its windows. */
  name: string;
  headless: boolean;
  /** For each port of a host cookies of its own. */
  portBoundCookies: boolean;
  /** Without windows, a page may close itself, whatever was shown in its place before. */
  pagesMayClose?: boolean;
}

/** An engine that hasn't given its first answer by then never will. One that finds a hanging engine needs over 20 s. */
const START_MS = 60_000;
/** An engine that lives on although its pipes have ended is killed after this. */
const END_MS = 2000;
/** How long a directory may stay in use by the engine of a desktop that was killed. */
const DIRECTORY_PATIENCE_MS = 5000;
const RETRY_MS = 100;
const KEPT_ERROR_LENGTH = 2000;
const NO_SCREEN =
  "Chromium may not open windows on this display. Start Quillmoor from a terminal of your own desktop session.";

/** What the last engine called itself, without the word that tells sites that there is no window. */
let plainUserAgent: string | undefined;

/** One Chromium. It ends with this process, however that ends: its pipes end with it. */
export class EngineProcess {
  readonly executable: string;
  readonly options: EngineOptions;
  readonly client: PipeClient;
  readonly #gone: Promise<void>;
  userAgent = "";
  readonly #environment: NodeJS.ProcessEnv;
  readonly #process: ChildProcess;
  #errors = "";
  #isKilled = false;

  static async start(options: EngineOptions): Promise<EngineProcess> {
    const deadline = performance.now() + DIRECTORY_PATIENCE_MS;
    mkdirSync(options.directory, { recursive: true, mode: 0o700 });
    forgetLooks(options.directory);
    forgetOtherComputer(options.directory);
    offerNoTranslation(options.directory);
    if (options.headless) {
      askForNoPassword(options.directory);
      await keepSession(options.directory);
    }
    for (;;) {
      const engine = new EngineProcess(options);
      let isHanging = false;
      const timer = setTimeout(() => {
        isHanging = true;
        engine.#kill();
      }, START_MS);
      try {
        const { userAgent } = await engine.client.browser.send("Browser.getVersion");
        engine.userAgent = userAgent.replace("Headless", "");
        plainUserAgent = engine.userAgent;
        return engine;
      } catch {
        await engine.end();
        if (isHanging) throw new Error("Chromium has started, but doesn't answer");
        if (!engine.#foundDirectoryInUse() || performance.now() > deadline) {
          // As for whoever has become another user, or works on this machine from afar.
          if (engine.#errors.includes("Missing X server")) {
            throw Object.assign(new Error(NO_SCREEN), { code: "NO_SCREEN" });
          }
          throw new Error(`Chromium didn't start (${engine.ending}): ${engine.#errors.trim()}`);
        }
      } finally {
        clearTimeout(timer);
      }
      await delay(RETRY_MS);
    }
  }

  private constructor(options: EngineOptions) {
    const executable = findEngine();
    if (executable === null) throw new Error("Quillmoor needs Chromium: install the package chromium");
    this.executable = executable;
    this.options = options;
    // Else it writes of crashes in the person's own profile, wherever its data is.
    this.#environment = { ...utf8Environment(), BREAKPAD_DUMP_LOCATION: join(options.directory, CRASH_REPORTS) };
    this.#process = spawn(executable, engineArguments(options), {
      env: this.#environment,
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      // Ctrl+C in a terminal is for the desktop, which then ends its engines itself.
      detached: true,
    });
    const [, , errors, input, output] = this.#process.stdio as [null, null, Readable, Writable, Readable];
    this.client = new PipeClient(input, output);
    errors.on("data", (text) => {
      this.#errors = (this.#errors + text).slice(-KEPT_ERROR_LENGTH);
    });
    this.#gone = new Promise((resolve) => {
      this.#process.once("exit", () => resolve());
      this.#process.once("error", (error) => {
        this.#errors = error.message;
        resolve();
      });
    });
  }

  /** Lets it save what it holds. */
  async end(): Promise<void> {
    this.client.close();
    const timer = setTimeout(() => this.#kill(), END_MS);
    await this.#gone;
    clearTimeout(timer);
    await forgetReports(this.options.directory);
  }

  /** Opens one more window: the engine that has the directory takes the request over. */
  async openWindow(address: string): Promise<void> {
    const { directory, name } = this.options;
    const options = [`--user-data-dir=${directory}`, `--class=${name}`, `--app=${address}`, ...unboxedForRoot()];
    // Alone with the directory, it would become an engine that nobody drives. With pipes, it ends when this process does.
    const launch = spawn(this.executable, ["--remote-debugging-pipe", ...options], {
      env: this.#environment,
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    });
    const off = this.client.browser.on("ended", () => launch.kill());
    const [code] = await once(launch, "exit");
    off();
    if (code !== 0) throw new Error(`Chromium opened no window (${code})`);
  }

  /** Known once it has ended. One that has lost its screen ends with a code. */
  async hasCrashed(): Promise<boolean> {
    await this.#gone;
    return this.#process.signalCode !== null && !this.#isKilled;
  }

  #kill(): void {
    this.#isKilled = true;
    try {
      process.kill(-this.#process.pid!, "SIGKILL");
    } catch {
      // It has ended meanwhile.
    }
  }

  #foundDirectoryInUse(): boolean {
    const { exitCode } = this.#process;
    return exitCode === 21 || exitCode === 0;
  }

  /** The code or the signal with which it has ended. */
  get ending(): number | string {
    return this.#process.exitCode ?? this.#process.signalCode ?? "not run";
  }
}

/** A headless engine finds no mouse, and pages would leave out what shows under one: it can point exactly, and hover. */
const WITH_MOUSE = "primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4";

/** Nobody sees a headless engine's address bar, but the pages that it gets ready for its lists take 40 MB. */
const ADDRESS_BAR = "WebUIOmniboxPopup,WebUIOmniboxAimPopup";

function engineArguments(options: EngineOptions): string[] {
  const { directory, name, headless, portBoundCookies, pagesMayClose = false } = options;
  return [
    // Never a port: through it every local process could read the account cookies.
    "--remote-debugging-pipe",
    `--user-data-dir=${directory}`,
    "--no-startup-window",
    "--no-first-run",
    `--class=${name}`,
    // The system's start script may load extensions into every engine.
    "--disable-extensions",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--disable-quic",
    "--password-store=basic",
    "--deny-permission-prompts",
    "--site-per-process",
    // With it, going back would show an old document without any request to judge.
    "--disable-back-forward-cache",
    `--enable-features=MessagePortCloseEvent${portBoundCookies ? ",EnablePortBoundCookies" : ""}`,
    ...(headless
      ? [
          "--headless=new",
          `--blink-settings=${WITH_MOUSE},allowScriptsToCloseWindows=${pagesMayClose}`,
          `--disable-features=${ADDRESS_BAR}`,
        ]
      : []),
    ...(headless && plainUserAgent !== undefined ? [`--user-agent=${plainUserAgent}`] : []),
    ...unboxedForRoot(),
  ];
}

/** Root gets no engine with a sandbox. A test's engine doesn't warn of that across its windows. */
function unboxedForRoot(): string[] {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}
