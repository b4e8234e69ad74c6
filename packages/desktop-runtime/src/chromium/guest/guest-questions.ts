import type { Protocol } from "devtools-protocol";
import type { Answer, Question } from "../../contract/runtime.ts";
import { preferredLanguages } from "../../linux/person.ts";
import type { EnginePage } from "../page/page.ts";

type Ask = (question: Question, withdrawn: AbortSignal) => Promise<Answer>;

/** A page may give it any length. */
const MAX_TEXT_LENGTH = 10_000;

const ENGLISH = { ok: "OK", cancel: "Cancel", silence: "Don't show this page's questions again" };
const CHINESE = { ok: "确定", cancel: "取消", silence: "不再显示此页面的对话框" };

/** What a page asks the person by `alert` and `confirm`. It waits for the answer, and asks only once it is seen. */
export class GuestQuestions {
  readonly #page: EnginePage;
  readonly #ask: Ask;
  #hasAsked = false;
  #isSilenced = false;
  /** Withdraws the question that is open. */
  #withdrawn = new AbortController();
  #isSeen = false;
  /** Done when the person sees the page. */
  #seen = Promise.withResolvers<void>();

  constructor(page: EnginePage, ask: Ask) {
    this.#page = page;
    this.#ask = ask;
    // While a question is open, the next document can't take the page's place.
    page.on("sentAway", () => this.#withdrawn.abort());
    page.on("navigationStart", (sent) => {
      this.#withdrawn.abort();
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

  /** When an agent gets to work, nobody may be there to give an answer. */
  async answer({ type, message, url }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<boolean> {
    if (type === "prompt" || this.#isSilenced || !this.#page.backgroundThrottling) return false;
    const words = preferredLanguages()[0]?.startsWith("zh") ? CHINESE : ENGLISH;
    const question: Question = {
      kind: type === "confirm" ? "question" : "info",
      // The site comes first: what a page says could else pass for a question of the desktop.
      message: siteOf(url) ?? siteOf(this.#page.url()) ?? "about:blank",
      detail: message.slice(0, MAX_TEXT_LENGTH),
      buttons: type === "confirm" ? [words.ok, words.cancel] : [words.ok],
      defaultButton: 0,
      cancelButton: type === "confirm" ? 1 : 0,
      // A page that asks without end would else keep the person from everything, also from its tab's close button.
      ...(this.#hasAsked && { checkbox: words.silence }),
    };
    this.#hasAsked = true;
    const withdrawn = new AbortController();
    this.#withdrawn = withdrawn;
    const events = ["throttlingChange", "rendererGone", "destroyed"] as const;
    const offs = events.map((event) => this.#page.on(event, () => withdrawn.abort()));
    try {
      const { signal } = withdrawn;
      await Promise.race([this.#seen.promise, new Promise((resolve) => signal.addEventListener("abort", resolve))]);
      if (signal.aborted) return false;
      const { response, checkboxChecked } = await this.#ask(question, signal);
      this.#isSilenced = checkboxChecked;
      return response === 0;
    } finally {
      for (const off of offs) off();
    }
  }
}

/** Null for a frame whose content the page itself has made. */
function siteOf(address: string): string | null {
  const { origin = "" } = URL.parse(address) ?? {};
  return URL.parse(origin)?.host ?? null;
}
