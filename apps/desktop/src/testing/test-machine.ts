import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { globSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { daemonLogPath } from "@quillmoor/daemon-ipc/daemon-launch";
import { leaveNothingRunning } from "@quillmoor/encoding/testing/leave-nothing-running";
import type { DaemonBehaviour } from "@quillmoor/stand-ins/daemon/stand-in-daemon";
import { writeDesktopFiles } from "@quillmoor/stand-ins/desktop-files";
import { DrivenPage, drivenPath } from "@quillmoor/stand-ins/engine-driver";

const SHOWN = "The first page is there";
const TOO_SLOW = "Quillmoor failed to start\nQuillmoor Daemon did not become ready";
const START = new URL("../start-up/start-desktop.ts", import.meta.url).href;

/** A person's machine with Quillmoor on it: the real desktop, a real engine, and the stand-in daemon. */
export class TestMachine {
  /** The profile of all its desktops. */
  readonly profile: string;
  readonly #directory: string;
  readonly #environment: NodeJS.ProcessEnv;
  readonly #pages: DrivenPage[] = [];
  /** The one that was started last. */
  #desktop: RunningDesktop | undefined;

  /** Whatever still runs there after the test is ended. */
  static async open(context: Pick<TestContext, "after">, behaviour?: DaemonBehaviour): Promise<TestMachine> {
    leaveNothingRunning();
    const directory = mkdtempSync(join(tmpdir(), "qm-machine-"));
    const machine = new TestMachine(directory, await drivenPath(join(directory, "bin")));
    machine.install(behaviour);
    const program = `import { startDesktop } from "${START}";
      await startDesktop(import.meta.dirname + "/files", process.argv.slice(2));
      console.log("${SHOWN}");`;
    writeFileSync(join(directory, "desktop.mjs"), program);
    context.after(() => machine.#close());
    return machine;
  }

  private constructor(directory: string, path: string) {
    this.#directory = directory;
    this.profile = join(directory, "profile");
    // By these, a desktop finds the session of whoever runs the tests.
    const { DISPLAY, WAYLAND_DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR, ...machine } = process.env;
    const { LANGUAGE, LC_ALL, LC_MESSAGES, ...environment } = machine;
    const home = { HOME: directory, QUILLMOOR_HOME: join(directory, "home"), CODEX_HOME: join(directory, "codex") };
    // Its person reads English, whoever runs the tests.
    this.#environment = { ...environment, ...home, LANG: "C.UTF-8", PATH: path };
  }

  get rendererRoot(): string {
    return join(this.#directory, "files/workbench");
  }

  /** Puts the daemon and the workbench page in place, as an update does. */
  install(behaviour?: DaemonBehaviour): void {
    writeDesktopFiles(join(this.#directory, "files"), behaviour);
  }

  start(...args: string[]): RunningDesktop {
    const program = [join(this.#directory, "desktop.mjs"), `--user-data-dir=${this.profile}`, ...args];
    this.#desktop = new RunningDesktop(() =>
      spawn(process.execPath, program, {
        cwd: this.#directory,
        env: this.#environment,
        stdio: ["ignore", "pipe", "pipe"],
      }),
    );
    return this.#desktop;
  }

  /** The page of a running desktop: the workbench, or one whose engine and address are given. */
  async page(url = /^http:\/\/127\.0\.0\.1:\d+\/$/, engine = "main"): Promise<DrivenPage> {
    const [directory] = await until("an engine", () => {
      const found = globSync(join(this.profile, "engine", engine));
      return found.length > 0 ? found : undefined;
    });
    const page = await Promise.race([DrivenPage.open(directory!, url), this.#desktop!.failure()]);
    this.#pages.push(page);
    return page;
  }

  /** All that the daemons have said. */
  daemonLog(): string {
    return readFileSync(daemonLogPath(join(this.profile, "runtime")), "utf8");
  }

  /** The ids of the daemons that run here. */
  daemons(): number[] {
    return this.#processes("quillmoor-daemon.mjs");
  }

  /** Waits until no engine of a desktop that was ended is left. */
  async untilEnginesEnd(): Promise<void> {
    await until("end of the engines", () => this.#processes("chromium").length === 0 || undefined);
  }

  /** Waits until nothing is left of Quillmoor but its files. */
  async untilQuiet(): Promise<void> {
    await until("quiet machine", () => this.#processes().length === 0 || undefined);
    const sockets = globSync(join(this.profile, "**/*.sock"));
    if (sockets.length > 0) throw new Error(`There are sockets left: ${sockets}`);
  }

  /** All that was started here and still runs, or those of them with a word in their command line. */
  #processes(word = ""): number[] {
    return readdirSync("/proc")
      .filter(isNumber)
      .map(Number)
      .filter((pid) => {
        try {
          // Not every helper of an engine has the profile in its command line, but all work in it.
          const isHere = readlinkSync(`/proc/${pid}/cwd`).startsWith(this.#directory);
          return isHere && readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(word);
        } catch {
          return false; // It has ended, or is somebody else's.
        }
      });
  }

  async #close(): Promise<void> {
    for (const page of this.#pages) page.close();
    for (const pid of this.#processes()) end(pid);
    await until("quiet machine", () => this.#processes().length === 0 || undefined);
    rmSync(this.#directory, { recursive: true, maxRetries: 5 });
  }
}

class RunningDesktop {
  #process!: ChildProcess;
  /** Its exit code; null when it was killed. */
  readonly ended: Promise<number | null>;
  /** All that it has said. */
  log = "";

  constructor(launch: () => ChildProcess) {
    this.ended = this.#run(launch);
  }

  async #run(launch: () => ChildProcess): Promise<number | null> {
    this.log = "";
    this.#process = launch();
    for (const output of [this.#process.stdout, this.#process.stderr]) {
      output?.on("data", (text) => {
        this.log += text;
      });
    }
    const [code] = await once(this.#process, "close");
    // On a machine that is far too busy a daemon takes longer than its desktop waits. Who tries again finds it.
    return this.log.includes(TOO_SLOW) ? this.#run(launch) : code;
  }

  /** Waits for the end of its start. */
  async untilShown(): Promise<void> {
    await until("first page", () => this.log.includes(SHOWN) || undefined);
  }

  /** Fails when it has failed, with what it has said. */
  failure(): Promise<never> {
    return new Promise((_, reject) => {
      this.ended.then((code) => {
        // Without a failure it has only left the profile to another one.
        if (code !== 0) reject(new Error(`The desktop has ended with code ${code}:\n${this.log}`));
      });
    });
  }

  signal(signal: NodeJS.Signals): void {
    this.#process.kill(signal);
  }

  /** Ends it as a log-out does. */
  quit(): Promise<number | null> {
    this.signal("SIGTERM");
    return this.ended;
  }
}

/** Writes in the conversation, whose text box has another name in another language. */
export async function write(page: DrivenPage, text: string, box = "Message to Helper"): Promise<void> {
  await page.focus("textbox", box);
  await page.write(text);
  await page.pressEnter();
}

/** Holds in a page that shows the text. */
export function shows(text: string): string {
  return `document.body.innerText.includes(${JSON.stringify(text)})`;
}

export function end(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has ended already.
  }
}

export async function until<Found>(what: string, look: () => Found | undefined): Promise<Found> {
  const patience = AbortSignal.timeout(120_000);
  for (;;) {
    const found = look();
    if (found !== undefined) return found;
    if (patience.aborted) throw new Error(`There is no ${what}`);
    await pause(20);
  }
}

function isNumber(name: string): boolean {
  return /^\d+$/.test(name);
}
