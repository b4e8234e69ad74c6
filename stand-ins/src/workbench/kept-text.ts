import type { DesktopBridge } from "./desktop-bridge.ts";
import { LOCAL_HOST } from "./host-messages.ts";
import { NewestWriter } from "./newest-writer.ts";

type Resources = DesktopBridge["clientResources"];

const RETRY_MS = 2000;

/** A text of the person's that nobody else has yet. The desktop keeps it, over reloads and restarts. */
export class KeptText {
  readonly #writer: NewestWriter<string>;
  readonly #onChange: () => void;
  #text: string;
  #failure: string | null = null;
  #retry: ReturnType<typeof setTimeout> | undefined;

  /** @param onChange hears when the desktop can't keep the text any more, and when it can again */
  static async read(
    resources: Resources,
    name: "conversation-draft" | "conversation-outbox",
    onChange: () => void,
  ): Promise<KeptText> {
    const key = { namespace: LOCAL_HOST, name, id: "direct", authority: "local" } as const;
    // What can't be read can't be written either, and that is told.
    const kept = await resources.read(key).catch(() => null);
    let revision = kept?.revision ?? 0;
    const write = async (value: string) => {
      const record = { version: 1 as const, savedAt: Date.now(), value };
      // The page that was here before a reload may have written last.
      while (!(await resources.compareAndSet(key, revision, record))) {
        revision = (await resources.read(key))?.revision ?? 0;
      }
      revision += 1;
    };
    return new KeptText(kept?.value ?? "", write, onChange);
  }

  private constructor(text: string, write: (text: string) => Promise<void>, onChange: () => void) {
    this.#text = text;
    this.#onChange = onChange;
    this.#writer = new NewestWriter(async (next) => {
      await write(next);
      this.#tell(null);
    });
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
    this.#write();
  }

  #write(): void {
    clearTimeout(this.#retry);
    this.#writer.save(this.#text).catch((error: Error) => {
      this.#retry = setTimeout(() => this.#write(), RETRY_MS);
      this.#tell(error.message);
    });
  }

  #tell(failure: string | null): void {
    if (failure === this.#failure) return;
    this.#failure = failure;
    this.#onChange();
  }
}
