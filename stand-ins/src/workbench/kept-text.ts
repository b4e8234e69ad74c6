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
    const { revision = 0, value = "" } = (await resources.read(key)) ?? {};
    const write = (from: number, text: string) =>
      resources.compareAndSet(key, from, { version: 1, savedAt: Date.now(), value: text });
    return new KeptText(value, revision, write, onChange);
  }

  private constructor(
    text: string,
    revision: number,
    write: (revision: number, text: string) => Promise<unknown>,
    onChange: () => void,
  ) {
    this.#text = text;
    this.#onChange = onChange;
    this.#writer = new NewestWriter(async (next) => {
      await write(revision, next);
      // Nobody else writes it.
      revision += 1;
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
