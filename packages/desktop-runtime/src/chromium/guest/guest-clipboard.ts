import { fillClipboard } from "../engine/engine-clipboard.ts";
import type { EnginePage } from "../page/page.ts";
import type { PageDocument } from "../page/page-document.ts";
import { clipboardKey } from "../page-world/clipboard-keys.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";
import type { PersonClipboard } from "./person-clipboard.ts";

/** So long after a key or a click, a page may copy. As in any browser: else it could take the clipboard at any time. */
const LENT_MS = 5000;

/** The page's engine has a clipboard of its own: the person's is another one. */
export class GuestClipboard {
  readonly #page: EnginePage;
  readonly #person: PersonClipboard;
  #lentAt = -LENT_MS;

  constructor(page: EnginePage, person: PersonClipboard, select: (text: string) => Promise<void>) {
    this.#page = page;
    this.#person = person;
    page.on("document", (document) => {
      document.on("copied", () => {
        if (this.#isLent()) person.expect(this.#read(document));
      });
      document.on("clipboard", (text) => {
        person.copy(JSON.parse(text)).catch(() => {}); // The window went meanwhile.
      });
      document.on("selected", (text) => {
        if (this.#isLent()) void select(text);
      });
    });
  }

  /** The person presses a key or a button in the page, or lets it go. What agents copy there is none of theirs. */
  lend(heard: Promise<unknown>): void {
    this.#lentAt = performance.now();
    // What the page tells of it may come after what the engine answers, but not after this.
    this.#person.expect(heard.then(() => this.#page.document?.condition()));
  }

  /** Brings what the person pastes to the engine. Their key, which follows, lets the engine paste it. */
  async bring(pasted: Pasted): Promise<void> {
    const { document, partition } = this.#page;
    const session = await this.#page.session;
    const { texts, pictures } = await this.#person.latest(pasted);
    const isAwake = (await document?.condition()) === "awake";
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

  /** Lets the page world tell what is in the engine's clipboard. */
  async #read(document: PageDocument): Promise<void> {
    const session = await this.#page.session;
    await session.send("Input.dispatchKeyEvent", clipboardKey("read"));
    await document.condition();
  }
}
