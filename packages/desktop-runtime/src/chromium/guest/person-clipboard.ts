import { pause } from "../../pause.ts";
import type { ClipboardContent } from "../page-world/clipboard.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";

/** A page that hangs keeps nobody from pasting for longer. */
const PATIENCE_MS = 5000;

/** A press is heard, what it has copied is taken, and what was copied meanwhile. A page may go on with that without end. */
const STEPS_OF_COPY = 3;

/** The person's clipboard, as all guests share it: whoever pastes gets what was copied last, in whatever tab. */
export class PersonClipboard {
  readonly #write: (content: ClipboardContent) => Promise<void>;
  /** What is under way from a press in a page to this clipboard. Each step begins the next before it ends. */
  readonly #steps = new Set<Promise<unknown>>();
  /** What was copied last, and when it was there. */
  #last: Pasted = { texts: {}, pictures: [], at: 0 };

  constructor(write: (content: ClipboardContent) => Promise<void>) {
    this.#write = write;
  }

  /** Fails when the clipboard doesn't take it. */
  copy(content: ClipboardContent): Promise<void> {
    const written = this.#write(content).then(() => {
      this.#last = { ...content, at: Date.now() };
    });
    this.expect(written);
    return written;
  }

  /** This may end in the clipboard, or begin what does. */
  expect(step: Promise<unknown>): void {
    // The page or the window may go meanwhile.
    const known = Promise.race([step.catch(() => {}), pause(PATIENCE_MS)]);
    const ended: Promise<unknown> = known.then(() => this.#steps.delete(ended));
    this.#steps.add(ended);
  }

  /** Whoever pastes so soon after copying means what wasn't in their clipboard yet. */
  async latest(pasted: Pasted): Promise<ClipboardContent> {
    const patience = pause(PATIENCE_MS);
    for (let step = 0; step < STEPS_OF_COPY; step++) await Promise.race([Promise.all(this.#steps), patience]);
    return this.#last.at >= pasted.at ? this.#last : pasted;
  }
}
