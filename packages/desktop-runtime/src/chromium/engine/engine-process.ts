import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readlinkSync } from "node:fs";
import { connect } from "node:net";
import { delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { text } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";
import { utf8Environment } from "../../linux/utf8-environment.ts";
import {
  askForNoPassword,
  CRASH_REPORTS,
  forgetDeletedProfiles,
  forgetOtherComputer,
  forgetReports,
  keepFromPrograms,
  preparePages,
  prepareWindows,
} from "./engine-memory.ts";
import { findEngine } from "./find-engine.ts";
import { PipeClient } from "./pipe-client.ts";
import { forgetFreshProfiles, needRoom } from "./profile-files.ts";

/**
 * Where an engine draws its pages:
 *
 * - in windows at the person's screen;
 * - unseen, with a profile for each tab;
 * - nowhere, where there is no screen: the tests run there, on an engine that knows neither windows nor profiles.
 */
export type Screen = "person" | "unseen" | "none";

export interface EngineOptions {
  /** Where it keeps everything; no two engines may share it. */
  directory: string;
  /** The program's name, by which the system groups its windows. */
  name: string;
  screen: Screen;
  /** For each port of a host cookies of its own. */
  portBoundCookies: boolean;
}

/** An engine that hasn't given its first answer by then never will. One that finds a hanging engine needs over 20 s. */
const START_MS = 60_000;
/** An engine that lives on although its pipes have ended is killed after this. */
const END_MS = 2000;
/** How long a directory may stay in use by the engine of a desktop that was killed. */
const DIRECTORY_PATIENCE_MS = 5000;
const RETRY_MS = 100;
const KEPT_ERROR_LENGTH = 2000;

/** What Chromium says when it can't start here, and what a person can do about it. */
const HINDRANCES = [
  {
    // As for whoever has become another user, or works on this machine from afar.
    said: "Missing X server",
    code: "NO_SCREEN",
    message:
      "Chromium may not open windows on this display. Start Quillmoor from a terminal of your own desktop session.",
  },
  {
    said: "No usable sandbox",
    code: "NO_SANDBOX",
    message:
      "Chromium needs a sandbox for web pages, and this system gives it none. Install the package chromium-sandbox.",
  },
];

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
    forgetOtherComputer(options.directory);
    if (options.screen === "person") {
      prepareWindows(options.directory);
    } else {
      needRoom(options.directory);
      askForNoPassword(options.directory);
      await preparePages(join(options.directory, "Default"));
      await forgetFreshProfiles(options.directory);
      forgetDeletedProfiles(options.directory);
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
          const hindrance = HINDRANCES.find(({ said }) => engine.#errors.includes(said));
          if (hindrance !== undefined) throw Object.assign(new Error(hindrance.message), { code: hindrance.code });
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
    if (options.screen !== "person") {
      for (const name of ["DISPLAY", "WAYLAND_DISPLAY"]) delete this.#environment[name];
      this.#environment.PATH = `${keepFromPrograms(options.directory)}${delimiter}${process.env.PATH}`;
    }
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
  async openWindow(address: string, profile = "Default"): Promise<void> {
    const options = [...commonArguments(this.options), `--profile-directory=${profile}`, `--app=${address}`];
    if (await this.#handOver(options)) return;
    if (this.client.browser.ended) throw new Error("The engine has ended");
    // Alone with the directory, it would become an engine that nobody drives. With pipes, it ends when this process does.
    const launch = spawn(this.executable, options, {
      env: this.#environment,
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    });
    const off = this.client.browser.on("ended", () => launch.kill());
    const [code] = await once(launch, "exit");
    off();
    if (code !== 0) throw new Error(`Chromium opened no window (${code})`);
  }

  /** As a second start does, which takes 80 ms to get there. False where the engine's socket is out of reach, as in a snap. */
  async #handOver(options: readonly string[]): Promise<boolean> {
    const { directory } = this.options;
    try {
      const socket = connect(readlinkSync(join(directory, "SingletonSocket")));
      socket.end(["START", directory, this.executable, ...options].join("\0"));
      return (await text(socket)) === "ACK";
    } catch {
      return false;
    }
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

  get pid(): number {
    return this.#process.pid!;
  }

  /** The code or the signal with which it has ended. */
  get ending(): number | string {
    return this.#process.exitCode ?? this.#process.signalCode ?? "not run";
  }
}

/** An engine without a screen finds no mouse, and pages would leave out what shows under one: it can point exactly, and hover. */
const WITH_MOUSE = "primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4";

/** The engine's pages would share what was selected last. Who pastes that by a middle click gets it from the system. */
const NO_SELECTION = "selectionClipboardBufferAvailable=false";

/** Nobody sees the address bar of an engine without a screen, but the pages that it gets ready for its lists take 40 MB. */
const ADDRESS_BAR = "WebUIOmniboxPopup,WebUIOmniboxAimPopup";

/**
 * Maps and 3D need the graphics card, which the engine would look for at the person's screen. Pages themselves are drawn without
 * it: each picture would have to come back from there.
 */
const WITH_GRAPHICS_CARD = ["--use-angle=gl-egl", "--disable-gpu-compositing"];

/** These begin with a question of the engine's own, which nobody would see. Without them, sites sign in and charge by pages. */
const WITH_QUESTIONS = "FedCm,WebPayments,WebIdentityDigitalCredentials";

/** By these, pages would show something in windows or on screens that nobody sees. Without them, they offer no button for it. */
const WITH_WINDOWS = "EyeDropperAPI,DocumentPictureInPictureAPI,Presentation";
const NO_VIDEO_WINDOW = "pictureInPictureEnabled=false";

/** No engine connects to this port. */
const NOWHERE = "https://0.0.0.0:1/";

/**
 * Else the engine's own services would tell its maker of each start, and of each new tab, as that gets a new profile. Pages
 * reach the same sites, and people sign in there.
 */
const SERVICES_NOWHERE = [
  `--gaia-url=${NOWHERE}`,
  `--translate-ranker-model-url=${NOWHERE}`,
  `--optimization-guide-service-get-models-url=${NOWHERE}`,
  `--component-updater=url-source=${NOWHERE}`,
];

/** It asks for the time at an address that can't be changed. */
const CLOCK = "NetworkTimeServiceQuerying";

/** Those by which a second start finds the engine. */
function commonArguments({ directory, name, screen }: EngineOptions): string[] {
  return [
    // Never a port: through it every local process could read the account cookies.
    "--remote-debugging-pipe",
    `--user-data-dir=${directory}`,
    `--class=${name}`,
    // Not "--headless=new": that one refuses a second start, and so any profile but the first.
    ...(screen === "unseen" ? ["--ozone-platform=headless"] : []),
    // Root gets no engine with a sandbox. A test's engine doesn't warn of that across its windows.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
}

function engineArguments(options: EngineOptions): string[] {
  const { screen, portBoundCookies } = options;
  return [
    ...commonArguments(options),
    "--no-startup-window",
    // Else it begins with the profile of the last tab, and keeps it until it ends: nobody could clear that one.
    "--profile-directory=Default",
    "--no-first-run",
    // The system's start script may load extensions into every engine.
    "--disable-extensions",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    ...SERVICES_NOWHERE,
    "--disable-quic",
    "--password-store=basic",
    "--deny-permission-prompts",
    "--site-per-process",
    // With it, going back would show an old document without any request to judge.
    "--disable-back-forward-cache",
    `--enable-features=MessagePortCloseEvent${portBoundCookies ? ",EnablePortBoundCookies" : ""}`,
    `--disable-features=${CLOCK}${screen === "person" ? "" : `,${ADDRESS_BAR},${WITH_QUESTIONS}`}`,
    ...(screen === "person"
      ? []
      : [
          `--blink-settings=${WITH_MOUSE},${NO_SELECTION},${NO_VIDEO_WINDOW}`,
          `--disable-blink-features=${WITH_WINDOWS}`,
        ]),
    // Windows without a size draw nothing. That of each page follows from its element.
    ...(screen === "unseen"
      ? ["--window-size=1000,800", "--hide-crash-restore-bubble", "--allow-pre-commit-input", ...WITH_GRAPHICS_CARD]
      : []),
    ...(screen === "none" ? ["--headless=new"] : []),
    ...(screen === "none" && plainUserAgent !== undefined ? [`--user-agent=${plainUserAgent}`] : []),
  ];
}
