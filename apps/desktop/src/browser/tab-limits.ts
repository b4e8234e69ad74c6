import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import type { AskingDocument } from "./permissions/browser-permission-policy.ts";

/** How long after a click or a key a page may open a tab, as in any browser. */
const PRESS_MS = 5000;

/**
 * What the pages of a tab may want of a person who has perhaps only opened them. Without limits, one could open tabs without
 * end, or go from site to site and ask for something on each.
 */
export class TabLimits {
  /** What the tab shows. */
  document = this.#begin();
  /** The document that has asked the person since the tab was used, unless they have said no. */
  #asking: AskingDocument | "refused" | null = null;
  #pressedAt = Number.NEGATIVE_INFINITY;

  constructor(tab: Page) {
    tab.on("press", () => {
      this.#pressedAt = performance.now();
      this.#asking = null;
    });
    tab.on("navigationStart", (sent) => {
      this.document.leave();
      this.document = this.#begin();
      if (sent) this.#asking = null;
    });
    for (const end of ["rendererGone", "destroyed"] as const) tab.on(end, () => this.document.leave());
  }

  /** Whether the page may open a tab: one for each press. */
  takeTab(): boolean {
    const isWanted = performance.now() - this.#pressedAt <= PRESS_MS;
    this.#pressedAt = Number.NEGATIVE_INFINITY;
    return isWanted;
  }

  #begin(): AskingDocument & { leave(): void } {
    const left = new AbortController();
    const document = {
      left: left.signal,
      leave: () => left.abort(),
      mayAsk: () => {
        this.#asking ??= document;
        return this.#asking === document;
      },
      refuse: () => {
        this.#asking = "refused";
      },
    };
    return document;
  }
}
