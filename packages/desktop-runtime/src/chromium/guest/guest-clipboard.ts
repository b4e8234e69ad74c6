import { fillClipboard } from "../engine/engine-clipboard.ts";
import type { EnginePage } from "../page/page.ts";
import type { ClipboardContent } from "../page-world/clipboard.ts";
import { clipboardKey } from "../page-world/clipboard-keys.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";

/** So long after a key or a click, a page may copy. As in any browser: else it could take the clipboard at any time. */
const LENT_MS = 5000;

/** The page's engine has a clipboard of its own: the person's is another one. */
export class GuestClipboard {
  readonly #page: EnginePage;
  /** Done when the page has heard the last press, and may have copied. */
  #isHeard: Promise<unknown> = Promise.resolve();
  #lentAt = -LENT_MS;
  /** Done when what was copied is in the person's clipboard. It takes two steps: the first one begins the second. */
  #isTaken: Promise<unknown> = Promise.resolve();
  /** What was copied last, and when the person's clipboard had it. */
  #taken: Pasted = { texts: {}, pictures: [], at: 0 };

  constructor(
    page: EnginePage,
    person: { copy(content: ClipboardContent): Promise<void>; select(text: string): Promise<void> },
  ) {
    this.#page = page;
    page.on("document", (document) => {
      document.on("copied", () => {
        if (!this.#isLent()) return;
        this.#take(async () => {
          const session = await page.session;
          await session.send("Input.dispatchKeyEvent", clipboardKey("read"));
          // What the page tells may come after what the engine answers.
          await document.condition();
        });
      });
      document.on("clipboard", (text) =>
        this.#take(async () => {
          const content: ClipboardContent = JSON.parse(text);
          await person.copy(content);
          this.#taken = { ...content, at: Date.now() };
        }),
      );
      document.on("selected", (text) => {
        if (this.#isLent()) void person.select(text);
      });
    });
  }

  /** The person presses a key or a button in the page, or lets it go. What agents copy there is none of theirs. */
  lend(heard: Promise<unknown>): void {
    this.#lentAt = performance.now();
    this.#isHeard = heard.catch(() => {}); // The page went meanwhile.
  }

  /** Brings what the person pastes to the engine. Their key, which follows, lets the engine paste it. */
  async bring(pasted: Pasted): Promise<void> {
    const { document, partition } = this.#page;
    const session = await this.#page.session;
    await this.#isHeard;
    const isAwake = (await document?.condition()) === "awake";
    for (let last = null; last !== this.#isTaken; await last) last = this.#isTaken;
    // Whoever pastes so soon after copying means what wasn't in their clipboard yet.
    const { texts, pictures } = this.#taken.at >= pasted.at ? this.#taken : pasted;
    if (isAwake && pictures.length === 0 && (await document?.copy({ texts, pictures }))) return;
    const engine = await partition.engine();
    // It holds one picture at a time.
    for (const picture of pictures.slice(0, -1)) {
      await fillClipboard(engine, { texts: {}, pictures: [picture] });
      await session.send("Input.dispatchKeyEvent", clipboardKey("paste"));
    }
    await fillClipboard(engine, { texts, pictures: pictures.slice(-1) });
  }

  #isLent(): boolean {
    return performance.now() - this.#lentAt <= LENT_MS;
  }

  #take(step: () => Promise<unknown>): void {
    this.#isTaken = Promise.all([this.#isTaken, step().catch(() => {})]); // The page or the window went meanwhile.
  }
}
