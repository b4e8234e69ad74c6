// The same mouse and the same keys in plain Chromium and in a guest, and what the page hears in both.
//
// By hand: npx node <this file> '<input id="a">' "click a" "type Hi" "keys ctrl+a ctrl+c"
// prints what the page hears after each step: "-" is before what only plain Chromium tells, "+" before what only the guest does.
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { diff, isDeepStrictEqual, promisify } from "node:util";
import { Worker } from "node:worker_threads";
import { openDesktopRuntime } from "../../open.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { openDisplay } from "../display.fixture.ts";
import { findEngine } from "../engine/find-engine.ts";
import { type Heard, hearingPage } from "./hearing-page.fixture.ts";

/** How long one page may take to hear what the other has heard. */
const PATIENCE_MS = 20_000;
/** A page that hears anything of a step has begun to by then. */
const BEGIN_MS = 300;
/** After a silence of this length, a page has heard everything. */
const SILENCE_MS = 60;
/** A click at the same place is the second half of a double click until then. */
const DOUBLE_CLICK_MS = 500;
const LOOK_MS = 10;
/** How long a page may take to hear of the first move. */
const MOVE_MS = 500;

/** What moves tells where it is as often as there is time: of those that follow each other, only the last is the same. */
const MOVES = /^(mousemove|pointermove) \S*/;

/** On the screen, and in both pages. */
const ASIDE = { x: 900, y: 700 };

/**
 * What a person does. A place is the id of an element, for its middle, or "id+5+3" from its corner; "frame/id" is in a frame,
 * "page+5+3" anywhere, and "address" is a text field above the page that isn't part of it.
 *
 * - "move a", "click a", "click a 2" for a double click, "right a", "middle a"
 * - "drag a b" with the left button held; "press a" and "release" for more than that
 * - "wheel a down 3", also up, left and right
 * - "keys ctrl+a Tab" by their X11 names, "hold shift" and "let shift", "type Any text"
 *
 * A step that goes on by itself tells what the page notes last: "wheel a down until has glided", "release until dragend".
 */
export type Step = string;

/** What the pages have told after a step. */
export interface Told {
  step: Step;
  plain: string;
  guest: string;
}

export class SideBySide {
  readonly #sides: readonly [plain: Hands, guest: Hands];
  readonly #opened: AsyncDisposableStack;

  private constructor(sides: [Hands, Hands], opened: AsyncDisposableStack) {
    this.#sides = sides;
    this.#opened = opened;
  }

  static async open(): Promise<SideBySide> {
    await using opened = new AsyncDisposableStack();
    const guard = new Worker(new URL("./process-guard.fixture.ts", import.meta.url));
    opened.defer(async () => void (await guard.terminate()));
    const open = async (show: typeof showGuest, size: Heard["size"]) => {
      opened.defer(await openDisplay());
      const hands = await Hands.open(process.env.DISPLAY!);
      opened.defer(() => hands.close());
      const directory = mkdtempSync(join(tmpdir(), "quillmoor-hands-"));
      opened.defer(() => rmSync(directory, { recursive: true, force: true, maxRetries: 5 }));
      opened.defer(await show(directory, hands.address(""), size));
      return hands;
    };
    const plain = await open(showPlain, [1000, 800]);
    const guest = await open(showGuest, await plain.size());
    return new SideBySide([plain, guest], opened.move());
  }

  /** Takes the steps in a new page. The first thing told is how it looks before them. */
  async *take(html: string, steps: readonly Step[]): AsyncGenerator<Told> {
    yield { step: "", ...(await this.#after((hands) => hands.show(html))) };
    for (const step of steps) yield { step, ...(await this.#after((hands) => hands.take(step))) };
  }

  close(): Promise<void> {
    return this.#opened.disposeAsync();
  }

  /** Done when both have told the same, or when that won't come. */
  async #after(action: (hands: Hands) => Promise<void>): Promise<{ plain: string; guest: string }> {
    await Promise.all(this.#sides.map(action));
    const start = performance.now();
    for (;;) {
      await pause(LOOK_MS);
      const now = performance.now();
      if (this.#sides.some((hands) => now < hands.lastHeard + SILENCE_MS)) continue;
      const [plain, guest] = this.#sides.map((hands) => hands.told()) as [string, string];
      if (plain === "" && guest === "" && now < start + BEGIN_MS) continue;
      if (plain !== guest && now < start + PATIENCE_MS) continue;
      for (const hands of this.#sides) hands.forget();
      return { plain, guest };
    }
  }
}

/** Plain Chromium, with a profile of its own. */
async function showPlain(directory: string, address: string, size: Heard["size"]): Promise<() => Promise<void>> {
  const options = [
    `--user-data-dir=${directory}`,
    "--no-first-run",
    "--disable-extensions",
    "--disable-background-networking",
    "--password-store=basic",
    "--window-position=0,0",
    `--window-size=${size}`,
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
  // Killed, it leaves its temporary files behind.
  const env = { ...process.env, XDG_CONFIG_HOME: directory, TMPDIR: directory };
  const engine = spawn(findEngine()!, [...options, address], { env, stdio: "ignore", detached: true });
  const ended = once(engine, "exit");
  return async () => {
    // With all that it has started: else one of these goes on to write into its profile.
    process.kill(-engine.pid!, "SIGKILL");
    await ended;
  };
}

const GUEST_PARTITION = "persist:quillmoor-browser:browser-1";

/** A window of the desktop's, with a guest below its address field. */
async function showGuest(
  directory: string,
  address: string,
  [width, height]: Heard["size"],
): Promise<() => Promise<void>> {
  const site = await servePages({
    "/": `<!doctype html><title>Workbench</title><style>
        body { margin: 0 } input { position: absolute; left: 100px; width: 400px }
        quillmoor-guest { position: absolute; top: 40px; left: 0; width: ${width}px; height: ${height}px }</style>
      <input><quillmoor-guest partition="${GUEST_PARTITION}" src="${address}"></quillmoor-guest>`,
  });
  const runtime = await openDesktopRuntime("quillmoor-test");
  await runtime.takeProfile(directory, join(directory, "desktop.sock"));
  // Plain Chromium asks nobody whether a page may copy.
  runtime.partition(GUEST_PARTITION).setPermissions({ check: () => true, request: () => true });
  // As the desktop allows its own page.
  runtime.partition().setPermissions({ request: () => true, check: () => true });
  const { page } = runtime.createWindow({
    title: "Workbench",
    bounds: { x: 0, y: 0, width: 1000, height: 800 },
    partition: runtime.partition(),
    bridgeScript: "0",
  });
  await page.load(site.url("/"));
  return async () => {
    await runtime.close();
    await site.close();
  };
}

/** A person's hands at one screen, and what the page there hears of them. */
class Hands {
  readonly #display: string;
  #site!: PageServer;
  readonly #frames = new Map<string, Heard & { told: string }>();
  /** Where the page begins on the screen. */
  #origin = { x: 0, y: 0 };
  /** Where the mouse was last, in the page. */
  #mouse: Heard["mouse"] = null;
  #clicked = { place: "", at: 0 };
  #shown = 0;
  #showNext = (_address: string) => {};
  lastHeard = 0;

  private constructor(display: string) {
    this.#display = display;
  }

  static async open(display: string): Promise<Hands> {
    const hands = new Hands(display);
    hands.#site = await servePages({
      "/page": (request, response) => {
        const html = decodeURIComponent(request.url!.replace(/^.*?\?/, ""));
        response.setHeader("content-type", "text/html; charset=utf-8");
        response.end(hearingPage(html, request.socket.localPort!));
      },
      "/heard": async (request, response) => {
        hands.#hear(JSON.parse(await text(request)));
        response.setHeader("access-control-allow-origin", "*").end();
      },
      "/next": (_request, response) => {
        hands.#showNext = (address) => response.end(address);
      },
    });
    return hands;
  }

  close(): Promise<void> {
    return this.#site.close();
  }

  address(html: string): string {
    return new URL(this.#site.url(`/page?${encodeURIComponent(html)}`)).href;
  }

  /** Of the page, once it is there. */
  async size(): Promise<Heard["size"]> {
    while (!this.#frames.has("")) await pause(LOOK_MS);
    return this.#frames.get("")!.size;
  }

  /** Done when the page hears the mouse. */
  async show(html: string): Promise<void> {
    // The last steps may have ended early, with Shift held. An open menu would keep the mouse.
    await this.#xdotool("keyup", "shift", "key", "Escape");
    await this.#findPage();
    // Whatever was done in the last page, the focus is in the next one.
    await this.#xdotool("click", "1");
    // A page that is shown twice would seem to be there already.
    const address = this.address(`${html}<!-- ${++this.#shown} -->`);
    this.#showNext(address);
    while (this.#frames.get("")?.address !== address) await pause(LOOK_MS);
    await this.#findPage();
    await this.#quiet();
    for (const frame of this.#frames.values()) frame.events = [];
  }

  /** Since the last `forget`. */
  told(): string {
    return [...this.#frames]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .flatMap(([name, { events, state, told }]) => {
        const old = told.split("\n");
        const lines = [...withoutRepetitions(events), ...state.split("\n").filter((line) => !old.includes(line))];
        return lines.map((line) => (name === "" ? line : `${name}: ${line}`));
      })
      .join("\n");
  }

  forget(): void {
    for (const frame of this.#frames.values()) Object.assign(frame, { events: [], told: frame.state });
  }

  async take(step: Step): Promise<void> {
    const [, what = "", rest = "", last = ""] = /^(\S+)(?: (.*?))??(?: until (.+))?$/.exec(step) ?? [];
    const [first = "", second = "", third = ""] = rest.split(" ");
    const click = (button: string, times = "1") => ["click", "--repeat", times, "--delay", "50", button];
    const moves: Record<string, () => string[]> = {
      move: () => this.#moveTo(first),
      click: () => [...this.#moveTo(first), ...click("1", second || "1")],
      middle: () => [...this.#moveTo(first), ...click("2")],
      right: () => [...this.#moveTo(first), ...click("3")],
      press: () => [...this.#moveTo(first), "mousedown", "1"],
      // A place accepts what is dragged a moment after it has come.
      release: () => ["sleep", "0.5", "mouseup", "1"],
      drag: () => [...this.#moveTo(first), "mousedown", "1", ...this.#drawTo(first, second), "mouseup", "1"],
      wheel: () => [...this.#moveTo(first), ...click(WHEEL[second]!, third || "1")],
      keys: () => ["key", "--delay", "20", ...rest.split(" ")],
      hold: () => ["keydown", first],
      let: () => ["keyup", first],
      type: () => ["type", "--delay", "20", rest],
    };
    const move = moves[what];
    if (move === undefined) throw new Error(`Nobody knows how to "${step}"`);
    if (first !== "" && first === this.#clicked.place) {
      await pause(Math.max(0, this.#clicked.at + DOUBLE_CLICK_MS - performance.now()));
    }
    await this.#xdotool(...(await this.#onceThere(move)));
    if (/click|press|drag/.test(what)) this.#clicked = { place: first, at: performance.now() };
    const deadline = performance.now() + PATIENCE_MS;
    while (!this.told().includes(last) && performance.now() < deadline) await pause(LOOK_MS);
    // An engine may tell what is below the mouse only as it moves on.
    if (what === "release") await this.#xdotool("mousemove_relative", "3", "0");
  }

  /** What a person points at may still be on its way. */
  async #onceThere(move: () => string[]): Promise<string[]> {
    const deadline = performance.now() + PATIENCE_MS;
    for (;;) {
      try {
        return move();
      } catch (error) {
        if (performance.now() > deadline) throw error;
        await pause(LOOK_MS);
      }
    }
  }

  async #quiet(): Promise<void> {
    do await pause(LOOK_MS);
    while (performance.now() < this.lastHeard + SILENCE_MS);
  }

  /** Done when the page hears the mouse: it does so once the person sees it. */
  async #findPage(): Promise<void> {
    // No way between two of these places is like another: a move that is heard too late can't be taken for the next one.
    for (let moves = 1; ; moves++) {
      const [x, y] = [ASIDE.x - (moves ** 2 % 300), ASIDE.y - moves];
      this.#mouse = null;
      await this.#xdotool("mousemove", String(x), String(y));
      // Each time longer, as the page may hear of all moves that late.
      const deadline = performance.now() + moves * MOVE_MS;
      while (performance.now() < deadline) {
        if (isDeepStrictEqual(this.#mouse, [x - this.#origin.x, y - this.#origin.y])) return;
        await pause(LOOK_MS);
      }
      if (this.#mouse !== null) this.#origin = { x: x - this.#mouse[0], y: y - this.#mouse[1] };
    }
  }

  #moveTo(place: string): string[] {
    return ["mousemove", ...this.#find(place).map(String)];
  }

  /** As a hand that takes its time. */
  #drawTo(from: string, to: string): string[] {
    const [start, end] = [this.#find(from), this.#find(to)];
    return [0.1, 0.3, 0.6, 0.9, 1, 1].flatMap((part) => {
      const [x, y] = start.map((value, axis) => Math.round(value + (end[axis]! - value) * part));
      return ["sleep", "0.03", "mousemove", String(x), String(y)];
    });
  }

  #find(place: string): [number, number] {
    const [, frame = "", id = "", right, down] = /^(?:(.+)\/)?([^+]+)(?:\+(-?\d+)\+(-?\d+))?$/.exec(place) ?? [];
    const known: Heard["places"] = {
      page: [0, 0, 0, 0],
      address: [300, -20, 0, 0],
      ...this.#frames.get(frame)?.places,
    };
    const box = known[id];
    if (box === undefined) throw new Error(`There is no "${place}"`);
    const [left, top, width, height] = box;
    const [x, y] = frame === "" ? [this.#origin.x, this.#origin.y] : this.#find(`${frame}+0+0`);
    return [Math.round(x + left + Number(right ?? width / 2)), Math.round(y + top + Number(down ?? height / 2))];
  }

  #hear({ events, ...heard }: Heard): void {
    this.lastHeard = performance.now();
    const { frame, address, mouse } = heard;
    if (frame === "") {
      this.#mouse = mouse;
      if (this.#frames.get(frame)?.address !== address) this.#frames.clear();
    }
    const { events: earlier, told } = this.#frames.get(frame) ?? { events: [], told: "" };
    this.#frames.set(frame, { ...heard, events: [...earlier, ...events], told });
  }

  async #xdotool(...words: string[]): Promise<void> {
    await promisify(execFile)("xdotool", words, { env: { ...process.env, DISPLAY: this.#display } });
  }
}

const WHEEL: Record<string, string> = { up: "4", down: "5", left: "6", right: "7" };

function withoutRepetitions(events: readonly string[]): string[] {
  const kept: string[] = [];
  for (const event of events) {
    const move = MOVES.exec(event)?.[0];
    if (move !== undefined) {
      const older = kept.findLastIndex((each) => each.startsWith(move));
      if (older > kept.findLastIndex((each) => !MOVES.test(each))) kept.splice(older, 1);
    }
    kept.push(event);
  }
  return kept;
}

/** What both pages have told after a step, and which of them told it alone. */
export function compare({ step, plain, guest }: Told): string {
  const lines = diff(guest.split("\n"), plain.split("\n")).map(([side, line]) => `${" +-".at(side)} ${line}`);
  return [step === "" ? "At first:" : `${step}:`, ...lines].join("\n  ");
}

if (import.meta.main) {
  const [html = "", ...steps] = process.argv.slice(2);
  const sides = await SideBySide.open();
  try {
    for await (const told of sides.take(html, steps)) console.log(compare(told));
  } finally {
    await sides.close();
  }
}
