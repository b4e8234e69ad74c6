import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { after, before } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { EnginePage } from "../page/page.ts";
import { arrival, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { Diary, testInRounds } from "../rounds.fixture.ts";
import { Theme } from "../theme.ts";
import type { EnginePartition } from "./partition.ts";

const TABS = 6;
const MOST_TURNS = 12;
const LONGEST_PAUSE_MS = 300;
/** Whoever waits longer takes it for a hang, also on a busy machine. */
const PATIENCE_MS = 30_000;
const LOOK_MS = 10;

/** What a site has that has kept nothing. */
const NOTHING = "nothing";

/** In three places: after a kill, one may have been saved later than another. */
const keep = (text: string) => `
  localStorage.text = "${text}";
  document.cookie = "lasting=${text}; Max-Age=1000";
  document.cookie = "session=${text}"; 0`;
const READ = `[localStorage.text, ...["lasting", "session"].map((name) =>
  document.cookie.match(new RegExp(name + "=([^;]+)"))?.[1])].map((text) => text ?? "${NOTHING}")`;

const real = realRuntime(useEngineOfTabs);
let site: PageServer;
/** The tabs whose pages are there, by their servers: each has a question open for as long as it lives. */
const alive: string[] = [];

before(async () => {
  site = await servePages({
    "/": `<!doctype html><script>
      const stay = () => fetch("/alive" + location.search).catch(() => setTimeout(stay, 10));
      stay();</script>`,
    "/alive": ({ url }, response) => {
      const tab = url!.split(/[?&]/)[1]!;
      alive.push(tab);
      response.on("close", () => alive.splice(alive.indexOf(tab), 1));
    },
  });
});
after(() => site.close());

let addresses = 0;

/** What one place of a tab may hold. */
class Memory {
  #now = [NOTHING];
  /** What the engine may have saved. */
  #saved = [NOTHING];

  write(text: string, isSure: boolean): void {
    this.#now = isSure ? [text] : [...this.#now, text];
    this.#saved.push(text);
  }

  find(text: string): void {
    assert.ok(this.#now.includes(text), `It has kept ${text} and not ${this.#now.join(" or ")}`);
    this.#now = [text];
  }

  clear(): void {
    this.#now = [NOTHING];
    this.#saved = [NOTHING];
  }

  /** The engine had time to save everything. */
  end(): void {
    this.#saved = [...this.#now];
  }

  kill(): void {
    this.#now = [...this.#saved];
  }
}

class Tab {
  readonly name: string;
  readonly memories = [new Memory(), new Memory(), new Memory()];
  /** What was written there, and what of it has to be gone. */
  readonly texts: string[] = [];
  readonly gone: string[] = [];
  page: EnginePage | null = null;
  #address = "";
  #again = Promise.resolve();

  constructor(name: string) {
    this.name = name;
  }

  get partition(): EnginePartition {
    return real.runtime.partition(`persist:quillmoor-browser:browser-${this.name}`) as EnginePartition;
  }

  /** The person wants an address there that it has never had. */
  async open(): Promise<void> {
    this.#address = site.url(`/?${this.name}&${++addresses}`);
    this.page ??= this.#create();
    await this.page.load(this.#address);
  }

  #create(): EnginePage {
    const { partition } = this;
    const page = new EnginePage({ window: null, bridge: null, partition, theme: new Theme(), ask: null });
    page.session.catch(() => page.close()); // It never had an engine.
    // The person loads again what has crashed.
    page.on("rendererGone", () => {
      this.#again = page.load(this.#address).catch(() => {}); // They go elsewhere.
    });
    return page;
  }

  async isShown(): Promise<void> {
    await this.#again;
    await arrival(this.page!, this.#address);
  }

  close(): void {
    this.page?.close();
    this.page = null;
  }

  async write(text: string): Promise<void> {
    if (this.page === null) await this.open();
    await this.run(keep(text));
  }

  async run(script: string): Promise<unknown> {
    const page = this.page!;
    if (!page.debugger.attached) page.debugger.attach("1.3");
    return run(page, script);
  }
}

type What = "open" | "write" | "close" | "clear" | "kill the pages" | "kill the engine" | "restart";

/** What a person does, or what befalls them. */
interface Step {
  what: What;
  tab: Tab;
  /** What is written, and nowhere else. */
  text: string;
  /** Until the next one of the same turn. */
  pause: number;
}

const OFTEN: readonly What[] = ["open", "write", "write", "close", "clear", "kill the pages", "kill the engine"];

testInRounds("a tab has what its sites have kept, and nothing once it is cleared", 3, async (t, random, round) => {
  const tabs = Array.from({ length: TABS }, (_, tab) => new Tab(`${round}-${tab}`));
  t.after(() => tabs.forEach((tab) => void tab.close()));
  const diary = new Diary();
  let texts = 0;
  const plan = Array.from({ length: 1 + random(MOST_TURNS) }, (): Step[] => {
    const step = () => ({
      what: OFTEN[random(OFTEN.length)]!,
      tab: tabs[random(TABS)]!,
      text: `text-${round}-${++texts}`,
      pause: random(random(LONGEST_PAUSE_MS)),
    });
    // What happens at the same time goes wrong.
    const steps = random(2) === 0 ? [step()] : [step(), step()];
    return random(8) === 0 ? [{ ...steps[0]!, what: "restart" }] : steps;
  });
  try {
    for (const steps of plan) await takeTurn(tabs, steps, diary);
  } catch (error) {
    throw new Error(`${(error as Error).message} after\n${diary}`, { cause: error });
  }
});

async function takeTurn(tabs: readonly Tab[], steps: readonly Step[], diary: Diary): Promise<void> {
  const isKill = steps.some(({ what }) => what.startsWith("kill"));
  /** One may keep the other from what it does. */
  const areInTheWay = steps.length > 1 && (isKill || steps[0]!.tab === steps[1]!.tab);
  const done = steps.map(async (step, place) => {
    for (const { pause: ms } of steps.slice(0, place)) await pause(ms);
    const name = `${step.what} ${step.tab.name}`;
    diary.note(name);
    try {
      await inTime(take(step, tabs), name);
      diary.note(`done: ${name}`);
    } catch (error) {
      const { message } = error as Error;
      diary.note(`failed: ${name}: ${message}`);
      if (!areInTheWay || message.endsWith("hangs") || step.what === "clear") throw error;
    }
  });
  await Promise.all(done);
  remember(tabs, steps, !areInTheWay);
  const mayLosePages = areInTheWay || ["kill the engine", "restart"].includes(steps[0]!.what);
  lookAtDisk(tabs.flatMap(({ gone }) => gone));
  for (const tab of tabs) {
    if (mayLosePages && tab.page?.destroyed) tab.close();
    if (tab.page !== null) await inTime(look(tab), `look at ${tab.name}`);
  }
  await inTime(onlyAlive(tabs), `the end of closed tabs`);
}

async function take({ what, tab, text }: Step, tabs: readonly Tab[]): Promise<void> {
  if (what === "open") await tab.open();
  else if (what === "write") await tab.write(text);
  else if (what === "close") tab.close();
  else if (what === "clear") await tab.partition.clear();
  else if (what === "restart") await real.restart();
  else await kill(what, [tab, ...tabs]);
}

/** The engine, or all of its pages, if it runs. Done when the desktop knows. */
async function kill(what: What, tabs: readonly Tab[]): Promise<void> {
  const engine = await tabs.find(({ page }) => page !== null)?.page?.engine;
  if (engine === undefined) return;
  const { browser } = engine;
  if (what === "kill the engine") {
    const ended = new Promise<void>((resolve) => browser.on("ended", resolve));
    process.kill(engine.process.pid, "SIGKILL");
    await ended;
    return;
  }
  const findPages = async () => {
    const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
    return processInfo.filter(({ type }) => type === "renderer").map(({ id }) => id);
  };
  const killed = await findPages();
  spawnSync("kill", ["-KILL", ...killed.map(String)]);
  while ((await findPages()).some((page) => killed.includes(page))) await pause(LOOK_MS);
}

/** What has to be there after a turn. */
function remember(tabs: readonly Tab[], steps: readonly Step[], isSure: boolean): void {
  for (const { what, tab } of steps) {
    if (what === "clear") {
      tab.gone.push(...tab.texts.splice(0));
      for (const memory of tab.memories) memory.clear();
    }
    for (const memory of tabs.flatMap(({ memories }) => memories)) {
      if (what === "kill the engine") memory.kill();
      if (what === "restart") memory.end();
    }
  }
  for (const { what, tab, text } of steps) {
    if (what !== "write") continue;
    tab.texts.push(text);
    for (const memory of tab.memories) memory.write(text, isSure);
  }
}

async function look(tab: Tab): Promise<void> {
  await tab.isShown();
  const found = (await tab.run(READ)) as string[];
  for (const [place, memory] of tab.memories.entries()) memory.find(found[place]!);
}

/** Closed tabs don't go on unseen. */
async function onlyAlive(tabs: readonly Tab[]): Promise<void> {
  const open = tabs.filter(({ page }) => page !== null).map(({ name }) => name);
  while (!isDeepStrictEqual(alive.toSorted(), open)) await pause(LOOK_MS);
}

function lookAtDisk(gone: readonly string[]): void {
  if (gone.length === 0) return;
  const patterns = gone.flatMap((text) => ["-e", text]);
  const { stdout } = spawnSync("grep", ["-rlawF", ...patterns, join(real.profile, "engine")], { encoding: "utf8" });
  assert.ok(stdout === "", `It is still on the disk: ${stdout}`);
}

async function inTime(done: Promise<unknown>, what: string): Promise<void> {
  const patience = new AbortController();
  const late = pause(PATIENCE_MS, undefined, { signal: patience.signal }).then(() => {
    throw new Error(`${what} hangs`);
  });
  try {
    await Promise.race([done, late]);
  } finally {
    late.catch(() => {});
    patience.abort();
  }
}
