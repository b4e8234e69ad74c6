import { EngineClipboard } from "../engine/engine-clipboard.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";
import { type ClipboardContent, NOTHING } from "../page-world/clipboard.ts";
import { PASTE_KEY } from "../page-world/clipboard-keys.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";
import type { PersonClipboard } from "./person-clipboard.ts";

/** So long after a key or a click, a page may copy. As in any browser: else it could take the clipboard at any time. */
const LENT_MS = 5000;

/** Lends the page its engine's clipboard, and keeps apart what the person and what agents have copied. */
export class GuestClipboard {
  readonly #page: EnginePage;
  readonly #person: PersonClipboard;
  #lentAt = -LENT_MS;
  /** Agents paste in a page what they have copied there. */
  #ofAgents = NOTHING;
  /** The page worlds from which something is being taken. Only one whose process was taken over tells of more meanwhile. */
  readonly #givers = new Set<string>();

  constructor(page: EnginePage, person: PersonClipboard, select: (text: string) => Promise<void>) {
    this.#page = page;
    this.#person = person;
    page.debugger.lendClipboard = async (use, press) => {
      const clipboard = await this.#ofEngine();
      if (use === "paste") await clipboard.paste(this.#ofAgents, press);
      else this.#ofAgents = (await clipboard.copy(press)) ?? this.#ofAgents;
    };
    page.on("document", (document) => {
      document.on("copied", (_, teller, world) => {
        const giver = `${teller.id} ${world}`;
        if (this.#givers.has(giver)) return;
        // What was copied before the person used the page is none of theirs, however late it is taken.
        const isLent = this.#isLent();
        const taken = this.#take(giver, teller, world, isLent).catch(() => {}); // The page or the window went meanwhile.
        if (isLent) person.expect(taken);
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

  /** By this press, the person copies. */
  copy(press: () => Promise<unknown>): Promise<void> {
    const copied = this.#ofEngine()
      .then((clipboard) => clipboard.copy(press))
      .then((content) => (content === null ? undefined : this.#person.copy(content)));
    this.#person.expect(copied);
    return copied;
  }

  /** By this press, the person pastes. */
  async paste(pasted: Pasted, press: () => Promise<unknown>): Promise<void> {
    const session = await this.#page.session;
    const { texts, pictures } = await this.#person.latest(pasted);
    const clipboard = await this.#ofEngine();
    // It holds one picture at a time.
    for (const picture of pictures.slice(0, -1)) {
      await clipboard.paste({ texts: {}, pictures: [picture] }, () =>
        session.send("Input.dispatchKeyEvent", PASTE_KEY),
      );
    }
    await clipboard.paste({ texts, pictures: pictures.slice(-1) }, press);
  }

  async #ofEngine(): Promise<EngineClipboard> {
    return EngineClipboard.of(await this.#page.engine);
  }

  #isLent(): boolean {
    return performance.now() - this.#lentAt <= LENT_MS;
  }

  /** A script of the page has copied something. */
  async #take(giver: string, teller: Session, contextId: number, isLent: boolean): Promise<void> {
    const tell = (expression: string) => teller.send("Runtime.evaluate", { expression, contextId });
    this.#givers.add(giver);
    let copied: ClipboardContent | null = null;
    try {
      // A page tells of it just before the engine copies.
      await tell("0");
      const clipboard = await this.#ofEngine();
      // Whatever goes wrong, the next copy is heard.
      copied = await clipboard.copy().catch(() => null);
    } finally {
      this.#givers.delete(giver);
    }
    await Promise.all([tell("quillmoorTaken()"), copied === null ? null : this.#keep(copied, isLent)]);
  }

  async #keep(copied: ClipboardContent, isLent: boolean): Promise<void> {
    if (isLent) await this.#person.copy(copied);
    else this.#ofAgents = copied;
  }
}
