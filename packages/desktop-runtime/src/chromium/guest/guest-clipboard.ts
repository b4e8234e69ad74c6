import { fillClipboard, readClipboard } from "../engine/engine-clipboard.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";
import type { ClipboardContent } from "../page-world/clipboard.ts";
import { PASTE_KEY } from "../page-world/clipboard-keys.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";
import type { PersonClipboard } from "./person-clipboard.ts";

/** So long after a key or a click, a page may copy. As in any browser: else it could take the clipboard at any time. */
const LENT_MS = 5000;

/** The page's engine has a clipboard of its own: the person's is another one. */
export class GuestClipboard {
  readonly #page: EnginePage;
  readonly #person: PersonClipboard;
  #lentAt = -LENT_MS;
  /** The page worlds from which something is being taken. Only one whose process was taken over tells of more meanwhile. */
  readonly #givers = new Set<string>();

  constructor(page: EnginePage, person: PersonClipboard, select: (text: string) => Promise<void>) {
    this.#page = page;
    this.#person = person;
    page.on("document", (document) => {
      document.on("copied", (_, teller, world) => {
        const giver = `${teller.id} ${world}`;
        if (this.#givers.has(giver)) return;
        const taken = this.#take(giver, teller, world).catch(() => {}); // The page or the window went meanwhile.
        if (this.#isLent()) person.expect(taken);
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
    const session = await this.#page.session;
    const { texts, pictures } = await this.#person.latest(pasted);
    const engine = await this.#page.engine;
    // It holds one picture at a time.
    for (const picture of pictures.slice(0, -1)) {
      await fillClipboard(engine, { texts: {}, pictures: [picture] });
      await session.send("Input.dispatchKeyEvent", PASTE_KEY);
    }
    await fillClipboard(engine, { texts, pictures: pictures.slice(-1) });
  }

  #isLent(): boolean {
    return performance.now() - this.#lentAt <= LENT_MS;
  }

  /** Gives the person what was copied. */
  async #take(giver: string, teller: Session, contextId: number): Promise<void> {
    const tell = (expression: string) => teller.send("Runtime.evaluate", { expression, contextId });
    this.#givers.add(giver);
    let copied: ClipboardContent | null = null;
    try {
      // A page tells of it just before the engine copies.
      await tell("0");
      const engine = await this.#page.engine;
      // Whatever goes wrong, the next copy is heard.
      if (this.#isLent()) copied = await readClipboard(engine).catch(() => null);
    } finally {
      this.#givers.delete(giver);
    }
    await Promise.all([tell("quillmoorTaken()"), copied === null ? null : this.#person.copy(copied)]);
  }
}
