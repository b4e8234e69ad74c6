import type { DesktopBridge } from "./desktop-bridge.ts";
import { LOCAL_HOST } from "./host-messages.ts";

type Resources = Pick<DesktopBridge["clientResources"], "read" | "compareAndSet">;

/** So many letters may be on their way, two seconds' worth: a slow disk holds the whole desktop back for each. */
const AHEAD = 20;
const RETRY_MS = 2000;

/**
 * A text of the person's that nobody else has yet. The desktop keeps it, over reloads and restarts. Each change leaves the page
 * at once, before anybody sees it: whatever waits in a page is lost with it.
 */
export class KeptText {
  readonly #resources: Resources;
  readonly #key: Parameters<Resources["read"]>[0];
  readonly #onChange: () => void;
  #text = "";
  /** What the desktop will have once it has taken all that is on its way. */
  #revision = 0;
  #unanswered = 0;
  #writes = 0;
  #failure: string | null = null;

  /** @param onChange hears when the desktop can't keep the text any more, and when it can again */
  static async read(
    resources: Resources,
    name: "conversation-draft" | "conversation-outbox",
    onChange: () => void,
  ): Promise<KeptText> {
    const kept = new KeptText(resources, name, onChange);
    // What can't be read can't be written either, and that is told.
    const record = await resources.read(kept.#key).catch(() => null);
    if (record) [kept.#text, kept.#revision] = [record.value, record.revision];
    return kept;
  }

  private constructor(resources: Resources, name: string, onChange: () => void) {
    this.#resources = resources;
    this.#key = { namespace: LOCAL_HOST, name, id: "direct", authority: "local" };
    this.#onChange = onChange;
  }

  get text(): string {
    return this.#text;
  }

  /** Why the desktop can't keep the text, as on a full disk. It is still on the page. */
  get failure(): string | null {
    return this.#failure;
  }

  keep(text: string): void {
    if (text === this.#text) return;
    this.#text = text;
    if (this.#unanswered < AHEAD) void this.#write();
  }

  /** The last write alone tells whether the text is kept. Whatever was in its way, it begins anew from what the desktop has. */
  async #write(): Promise<void> {
    const write = ++this.#writes;
    const isLast = () => write === this.#writes;
    const value = this.#text;
    try {
      const isKept = await this.#send(value);
      const found = isKept ? null : await this.#resources.read(this.#key);
      if (!isLast()) return;
      if (!isKept) this.#revision = found?.revision ?? 0;
      if (isKept && value === this.#text) this.#tell(null);
      else void this.#write();
    } catch (error) {
      if (!isLast()) return;
      setTimeout(() => isLast() && this.#write(), RETRY_MS);
      this.#tell((error as Error).message);
    }
  }

  async #send(value: string): Promise<boolean> {
    const record = { version: 1, savedAt: Date.now(), value } as const;
    this.#unanswered++;
    try {
      return await this.#resources.compareAndSet(this.#key, this.#revision++, record);
    } finally {
      this.#unanswered--;
    }
  }

  #tell(failure: string | null): void {
    if (failure === this.#failure) return;
    this.#failure = failure;
    this.#onChange();
  }
}
