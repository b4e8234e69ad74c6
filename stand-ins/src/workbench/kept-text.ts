import type { DesktopBridge } from "./desktop-bridge.ts";
import { LOCAL_HOST } from "./host-messages.ts";
import { NewestWriter } from "./newest-writer.ts";

type Resources = DesktopBridge["clientResources"];

/** A text of the person's that nobody else has yet. The desktop keeps it, over reloads and restarts. */
export class KeptText {
  readonly #writer: NewestWriter<string>;
  #text: string;

  static async read(resources: Resources, name: "conversation-draft" | "conversation-outbox"): Promise<KeptText> {
    const key = { namespace: LOCAL_HOST, name, id: "direct", authority: "local" } as const;
    const { revision = 0, value = "" } = (await resources.read(key)) ?? {};
    return new KeptText(value, revision, (from, text) =>
      resources.compareAndSet(key, from, { version: 1, savedAt: Date.now(), value: text }),
    );
  }

  private constructor(text: string, revision: number, write: (revision: number, text: string) => Promise<unknown>) {
    this.#text = text;
    this.#writer = new NewestWriter(async (next) => {
      await write(revision, next);
      // Nobody else writes it.
      revision += 1;
    });
  }

  get text(): string {
    return this.#text;
  }

  keep(text: string): void {
    if (text === this.#text) return;
    this.#text = text;
    this.#writer.save(text).catch(() => {
      // As on a full disk. It is still on the page.
    });
  }
}
