import { fillClipboard } from "../engine/engine-clipboard.ts";
import type { EnginePage } from "../page/page.ts";
import type { ClipboardContent, ClipboardTexts } from "../page-world/clipboard.ts";
import { clipboardKey } from "../page-world/clipboard-keys.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";

/** So long after a key or a click, a page may copy. As in any browser: else it could take the clipboard at any time. */
const LENT_MS = 5000;

const NO_TEXT = { "text/plain": "" };

/** The page's engine has a clipboard of its own: the person's is another one. */
export class GuestClipboard {
  readonly #page: EnginePage;
  /** Done when the page has heard the last press, and may have copied. */
  #isHeard: Promise<unknown> = Promise.resolve();
  #lentAt = -LENT_MS;
  /** Done when what was copied is in the person's clipboard. It takes two steps: the first one begins the second. */
  #isTaken: Promise<unknown> = Promise.resolve();
  #takenAt = 0;

  constructor(page: EnginePage, person: { copy(content: ClipboardContent): Promise<void> }) {
    this.#page = page;
    page.on("document", (document) => {
      document.on("copied", () =>
        this.#take(async () => {
          const session = await page.session;
          await session.send("Input.dispatchKeyEvent", clipboardKey("read"));
          // What the page tells may come after what the engine answers.
          await document.condition();
        }),
      );
      document.on("clipboard", (content) =>
        this.#take(async () => {
          await person.copy(JSON.parse(content));
          this.#takenAt = Date.now();
        }),
      );
    });
  }

  /** The person presses a key or a button in the page. What agents copy there is none of theirs. */
  lend(heard: Promise<unknown>): void {
    this.#lentAt = performance.now();
    this.#isHeard = heard.catch(() => {}); // The page went meanwhile.
  }

  /** Brings what the person pastes to the engine. Their key, which follows, lets the engine paste it. */
  async bring({ texts, pictures, at }: Pasted): Promise<void> {
    const { document, partition } = this.#page;
    const session = await this.#page.session;
    await this.#isHeard;
    const isAwake = (await document?.condition()) === "awake";
    for (let last = null; last !== this.#isTaken; await last) last = this.#isTaken;
    // Whoever pastes so soon after copying means what the engine has already.
    if (this.#takenAt >= at) return;
    // Given nothing, the engine would keep what was pasted last, perhaps a password.
    const known = Object.keys(texts).length === 0 ? NO_TEXT : texts;
    if (isAwake && pictures.length === 0 && (await document?.copy({ texts: known }))) return;
    const engine = await partition.engine();
    // A broken picture is none.
    const fill = (texts: ClipboardTexts, picture?: string) =>
      fillClipboard(engine, { texts, picture }).catch(() => fillClipboard(engine, { texts, picture: undefined }));
    // It holds one picture at a time.
    for (const picture of pictures.slice(1)) {
      await fill(NO_TEXT, picture);
      await session.send("Input.dispatchKeyEvent", clipboardKey("paste"));
    }
    await fill(known, pictures[0]);
  }

  #take(step: () => Promise<unknown>): void {
    if (performance.now() - this.#lentAt > LENT_MS) return;
    this.#isTaken = Promise.all([this.#isTaken, step().catch(() => {})]); // The page or the window went meanwhile.
  }
}
