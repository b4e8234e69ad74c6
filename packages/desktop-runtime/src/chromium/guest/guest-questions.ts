import type { Protocol } from "devtools-protocol";
import type { Answer, Question } from "../../contract/runtime.ts";
import { preferredLanguages } from "../../linux/person.ts";
import type { EnginePage } from "../page/page.ts";

/** By these, whoever has asked is left. */
const LEAVING = ["sentAway", "navigationStart", "throttlingChange", "rendererGone", "destroyed"] as const;

type Ask = (question: Question, withdrawn: AbortSignal) => Promise<Answer>;

/** A page may give it any length. */
const MAX_TEXT_LENGTH = 10_000;

const ENGLISH = {
  alert: ["OK"],
  confirm: ["OK", "Cancel"],
  beforeunload: ["Leave", "Stay"],
  unsaved: "What you have written on this page may be lost.",
  resend: ["Send again", "Cancel"],
  sent: "This page is the answer to a form. A reload sends the form again: an order would come twice.",
  silence: "Don't show this page's questions again",
};
const CHINESE: typeof ENGLISH = {
  alert: ["确定"],
  confirm: ["确定", "取消"],
  beforeunload: ["离开", "留下"],
  unsaved: "您在此页面填写的内容可能会丢失。",
  resend: ["再次提交", "取消"],
  sent: "此页面是提交表单后的结果。重新加载会再次提交表单，例如重复下单。",
  silence: "不再显示此页面的对话框",
};

/**
 * What a page asks the person: by `alert` and `confirm`, and whether it may be left with unsaved work. It waits for the answer,
 * and asks only once it is seen.
 */
export class GuestQuestions {
  readonly #page: EnginePage;
  readonly #ask: Ask;
  #hasAsked = false;
  #isSilenced = false;
  #isSeen = false;
  #isAsking = false;
  /** Done when the person sees the page. */
  #seen = Promise.withResolvers<void>();

  constructor(page: EnginePage, ask: Ask) {
    this.#page = page;
    this.#ask = ask;
    page.on("navigationStart", (sent) => {
      if (!sent) return;
      this.#hasAsked = false;
      this.#isSilenced = false;
    });
  }

  /** Over another tab, or without the window, nobody would know who asks. */
  show(isSeen: boolean): void {
    if (isSeen === this.#isSeen) return;
    this.#isSeen = isSeen;
    if (isSeen) this.#seen.resolve();
    else this.#seen = Promise.withResolvers();
  }

  /**
   * When an agent gets to work, nobody may be there to give an answer. Without one, the page hears "no", but unsaved work never
   * keeps a tab from an agent, or where nobody sees it.
   */
  async answer({ type, message, url }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<boolean> {
    const isLeaving = type === "beforeunload";
    if (type === "prompt" || this.#isSilenced || !this.#page.backgroundThrottling) return isLeaving;
    // The engine opens one at a time, but a page whose process was taken over may tell of any number.
    if (this.#isAsking || (isLeaving && !this.#isSeen)) return isLeaving;
    const words = wordsOfPerson();
    const buttons = words[type];
    const question: Question = {
      kind: type === "alert" ? "info" : "question",
      message: this.#siteOf(url),
      detail: isLeaving ? words.unsaved : message.slice(0, MAX_TEXT_LENGTH),
      buttons,
      defaultButton: isLeaving ? 1 : 0,
      cancelButton: buttons.length - 1,
      // A page that asks without end would else keep the person from everything, also from its tab's close button.
      ...(this.#hasAsked && { checkbox: words.silence }),
    };
    this.#hasAsked = true;
    this.#isAsking = true;
    // A frame's question has to end before the frame does: the engine would crash at the answer.
    const answer = await this.#put(question, [...LEAVING, "frameLeaving"]).finally(() => {
      this.#isAsking = false;
    });
    if (answer === null) return isLeaving && !this.#page.backgroundThrottling;
    this.#isSilenced = answer.checkboxChecked;
    return answer.response === 0;
  }

  /** Whether a reload may send the form again that has led to the page: asked until it has left for elsewhere. */
  async maySendAgain(left: Promise<unknown>): Promise<boolean> {
    const { resend: buttons, sent: detail } = wordsOfPerson();
    const message = this.#siteOf(this.#page.url());
    const question: Question = { kind: "question", message, detail, buttons, defaultButton: 1, cancelButton: 1 };
    return (await this.#put(question, LEAVING, left))?.response === 0;
  }

  /** Null when the question was withdrawn: while it is open, the next document can't take the page's place. */
  async #put(
    question: Question,
    ends: readonly ((typeof LEAVING)[number] | "frameLeaving")[],
    left?: Promise<unknown>,
  ): Promise<Answer | null> {
    const withdrawn = new AbortController();
    const withdraw = () => withdrawn.abort();
    const offs = ends.map((event) => this.#page.on(event, withdraw));
    left?.then(withdraw);
    try {
      const { signal } = withdrawn;
      await Promise.race([this.#seen.promise, new Promise((resolve) => signal.addEventListener("abort", resolve))]);
      if (signal.aborted) return null;
      const answer = await this.#ask(question, signal);
      return signal.aborted ? null : answer;
    } finally {
      for (const off of offs) off();
    }
  }

  /** It comes first: what a page says could else pass for a question of the desktop. */
  #siteOf(url: string): string {
    return siteOf(url) ?? siteOf(this.#page.url()) ?? "about:blank";
  }
}

function wordsOfPerson(): typeof ENGLISH {
  return preferredLanguages()[0]?.startsWith("zh") ? CHINESE : ENGLISH;
}

/** Null for a frame whose content the page itself has made. */
function siteOf(address: string): string | null {
  const { origin = "" } = URL.parse(address) ?? {};
  return URL.parse(origin)?.host ?? null;
}
