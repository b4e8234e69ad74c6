import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";

interface Message {
  id?: number;
  method?: string;
  params?: Record<string, unknown>;
  result?: Record<string, unknown>;
  sessionId?: string;
}

/** For benchmarks: an engine and its pipes, with the least that answers a command. */
export class BareEngine {
  readonly #process;
  readonly #input: Writable;
  readonly #open = new Map<number, (result: Record<string, unknown>) => void>();
  onEvent: (method: string, params: Record<string, unknown>, sessionId: string | undefined) => void = () => {};
  #lastId = 0;

  constructor(directory: string, screen: readonly string[] = ["--headless=new"]) {
    const options = [
      "--remote-debugging-pipe",
      "--no-startup-window",
      `--user-data-dir=${directory}`,
      ...screen,
      // Root gets no engine with a sandbox.
      ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
    ];
    this.#process = spawn("chromium", options, { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] });
    this.#input = this.#process.stdio[3] as Writable;
    let rest = "";
    (this.#process.stdio[4] as Readable).setEncoding("utf8").on("data", (text: string) => {
      const messages = (rest + text).split("\0");
      rest = messages.pop()!;
      for (const message of messages) this.#receive(JSON.parse(message) as Message);
    });
  }

  /** Once the engine is to end, nothing is sent and no answer comes. */
  send(method: string, params: object = {}, sessionId?: string): Promise<Record<string, unknown>> {
    if (this.#input.writableEnded) return new Promise(() => {});
    const id = ++this.#lastId;
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve) => this.#open.set(id, resolve));
  }

  /** The session of a page that has loaded this address. */
  async openPage(url: string): Promise<string> {
    const { targetId } = await this.send("Target.createTarget", { url: "about:blank", newWindow: true });
    const { sessionId } = await this.send("Target.attachToTarget", { targetId, flatten: true });
    await this.send("Page.enable", {}, sessionId as string);
    const loaded = new Promise<void>((resolve) => {
      this.onEvent = (method, _params, session) => {
        if (method === "Page.loadEventFired" && session === sessionId) resolve();
      };
    });
    await this.send("Page.navigate", { url }, sessionId as string);
    await loaded;
    return sessionId as string;
  }

  async end(): Promise<void> {
    this.#input.end();
    await once(this.#process, "exit");
  }

  #receive({ id, method, params, result, sessionId }: Message): void {
    if (id === undefined) this.onEvent(method!, params!, sessionId);
    else this.#open.get(id)?.(result ?? {});
  }
}
