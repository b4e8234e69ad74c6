import assert from "node:assert/strict";
import { after, before } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { Worker } from "node:worker_threads";
import { leaveNothingRunning } from "@quillmoor/encoding/testing/leave-nothing-running";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { becomes, click, colourAt, press, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { Diary, testInRounds } from "../rounds.fixture.ts";
import { DIFFICULT_PAGES, difficultAnswers } from "./difficult-pages.fixture.ts";

const TABS = [0, 1, 2];
const MOST_STEPS = 8;
const LONGEST_PAUSE_MS = 800;
/** How long a tab may take to show where it was sent last. When another one takes its place, 5 s are few on a busy machine. */
const PATIENCE_MS = 10_000;
const LOOK_MS = 20;

const BLUE = [0, 0, 254];

const real = realRuntime(useEngineOfTabs);
let site: PageServer;
let guard: Worker;

before(async () => {
  leaveNothingRunning();
  guard = new Worker(new URL("./process-guard.fixture.ts", import.meta.url));
  site = await servePages({
    ...difficultAnswers,
    "/": `<!doctype html><style>quillmoor-guest { position: absolute; top: 0; width: 300px; height: 400px }</style>`,
    "/last": `<!doctype html><title>Last</title><body style="background: red"><script>
      onmousedown = () => { document.body.style.background = "#0000ff"; }</script>`,
  });
});
after(async () => {
  await site.close();
  await guard.terminate();
});

/** What an impatient person does with one tab. */
interface Step {
  pause: number;
  /** An address, a step through the history, a click on the page's link, or the answer to a question. */
  what: string;
}

/** The keys that answer a question. One about unsaved work has the focus on "Stay". */
const ANSWERS: Record<string, string[]> = { Stay: ["Enter"], Leave: ["Shift+Tab", "Enter"] };

/** The person has one pair of hands for all tabs, and answers a question while they see it. */
class Person {
  readonly page: Page;
  /** Some tab is on its way to its last address: from now on, they want to stay nowhere. */
  isAtLast = false;
  #hands: Promise<unknown> = Promise.resolve();

  constructor(page: Page) {
    this.page = page;
  }

  do<Result>(action: () => Promise<Result>): Promise<Result> {
    const done = this.#hands.then(action);
    this.#hands = done;
    return done;
  }

  answer(how: string): Promise<void> {
    return this.do(async () => {
      const isAsked = await run(
        this.page,
        `globalThis.answered = new Promise((resolve) => {
           const look = (changes) => changes.some(({ removedNodes }) => removedNodes.length > 0) && resolve(0);
           new MutationObserver(look).observe(document.documentElement, { childList: true });
         });
         document.querySelector("quillmoor-dialog") !== null`,
      );
      if (!isAsked) return;
      // At once: in between, another question could come, and "Enter" would mean "Stay" there.
      await Promise.all(ANSWERS[this.isAtLast ? "Leave" : how]!.map((key) => press(this.page, key)));
      // Else they would press its buttons for another tab once more. Of several, the newest gets the keys.
      await run(this.page, "answered");
    });
  }
}

testInRounds("each tab shows where it was sent last, whatever its pages do", 3, async (t, random, round) => {
  const plans = TABS.map(() => planSteps(random, round));
  const page = await real.openPage(t, site.url("/"));
  const person = new Person(page);
  const wrong = (await Promise.all(TABS.map((tab) => wander(person, tab, plans[tab]!, round)))).join("");
  assert.ok(wrong === "", wrong);
});

function planSteps(random: (below: number) => number, round: number): Step[] {
  const anyOf = <Choice>(choices: readonly Choice[]) => choices[random(choices.length)]!;
  return Array.from({ length: 1 + random(MOST_STEPS) }, () => {
    const path = [0, 1, 2].map(() => anyOf(DIFFICULT_PAGES)).join("?");
    // No round meets the service workers of another.
    const address = site.url(`/${path}`, `${anyOf(["a", "b"])}${round}.localhost`);
    const others = ["back", "forward", "reload", "click", "click", "Stay", "Leave", "chrome://crash"];
    // Mostly short: what happens at the same time goes wrong.
    return { pause: random(random(LONGEST_PAUSE_MS)), what: random(2) === 0 ? address : anyOf(others) };
  });
}

/** What is wrong at the end, with all that was done. */
async function wander(person: Person, tab: number, steps: Step[], round: number): Promise<string> {
  const { page } = person;
  const diary = new Diary();
  const take = async (what: string) => {
    diary.note(what);
    if (what in ANSWERS) await person.answer(what);
    else if (what === "click") await person.do(() => click(page, ...middle(tab)));
    else if (what.includes(":")) await person.do(() => run(page, `tab${tab}.setAttribute("src", "${what}")`));
    else await person.do(() => run(page, `tab${tab}.dispatchEvent(new Event("guest-${what}"))`));
  };

  await run(
    page,
    `{ const guest = document.createElement("quillmoor-guest");
       guest.id = "tab${tab}";
       guest.style.left = "${300 * tab}px";
       guest.setAttribute("partition", "persist:quillmoor-browser:browser-${tab}");
       document.body.append(guest); } 0`,
  );
  // Else all is done before there is an engine.
  await becomes(page, `tab${tab}.hasAttribute("guest-url")`);
  for (const step of steps) {
    await take(step.what);
    await pause(step.pause);
  }
  const last = site.url(`/last?${tab}`, `a${round}.localhost`);
  person.isAtLast = true;
  await take(last);
  const deadline = performance.now() + PATIENCE_MS;
  let shown: unknown;
  do {
    await pause(LOOK_MS);
    await person.answer("Leave");
    shown = await run(page, `["url", "title"].map((name) => tab${tab}.getAttribute("guest-" + name))`);
    if (!isDeepStrictEqual(shown, [last, "Last"])) continue;
    // It hears the person, and its picture follows.
    if (isDeepStrictEqual(await colourAt(page, ...middle(tab)), BLUE)) return "";
    await person.do(() => click(page, ...middle(tab)));
  } while (performance.now() < deadline);
  return `Tab ${tab} shows ${shown} in ${await colourAt(page, ...middle(tab))} after\n${diary}\n`;
}

function middle(tab: number): [x: number, y: number] {
  return [300 * tab + 150, 200];
}
