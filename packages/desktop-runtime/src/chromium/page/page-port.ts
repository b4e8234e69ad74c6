import type { Port, PortEvents } from "../../contract/bridge.ts";
import { Emitter } from "../../emitter.ts";
import type { PageDocument } from "./page-document.ts";

/** The desktop's end of a port that a page has handed over. The page world keeps the page's end; JSON goes between them. */
export class PagePort extends Emitter<PortEvents> implements Port {
  readonly #document: PageDocument;
  readonly #id: string;
  readonly #ended: () => void;
  /** What has come before the start. */
  #waiting: string[] | null = [];
  #closed = false;

  /** `ended` is called once no message comes any more, whoever has closed the port. */
  constructor(document: PageDocument, id: string, ended: () => void) {
    super();
    this.#document = document;
    this.#id = id;
    this.#ended = ended;
  }

  get isBehind(): boolean {
    return this.#document.isBehind;
  }

  start(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    for (const text of waiting) this.hear(text);
  }

  post(value: unknown): void {
    const text = JSON.stringify(value);
    if (text !== undefined && !this.#closed) this.#document.say("message", `${this.#id} ${text}`);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#document.say("close", this.#id);
    this.#ended();
  }

  hear(text: string): void {
    if (this.#closed) return;
    if (this.#waiting === null) this.emit("message", JSON.parse(text));
    else this.#waiting.push(text);
  }

  /** The page has closed its end of the port, or is gone itself. */
  end(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#ended();
    this.emit("closed");
  }
}
