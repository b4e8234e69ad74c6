import { once } from "node:events";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { addAbortSignal } from "node:stream";
import { LineSplitter } from "@quillmoor/encoding/line-splitter";
import type { Conversation } from "./conversation.ts";
import { PlainFailure } from "./plain-failure.ts";

/** What the daemon says of a message: a step on its road, whether it was answered, or why it was not sent. */
type Said = { readonly step: string } | { readonly isAnswered: boolean } | { readonly refusal: string };

/** A file of the server directory that tells where the socket is: in some of them its path would be too long. */
const ADDRESS = "terminal-line";

/** Takes the messages that people write at a terminal while the daemon has the server. Answers how to end that. */
export async function serveTerminals(
  conversation: Conversation,
  server: string,
  endpoint: string,
): Promise<() => Promise<void>> {
  const stop = new AbortController();
  const listener = createServer((socket) => {
    addAbortSignal(stop.signal, socket);
    void answerAll(conversation, socket, stop.signal);
  });
  listener.listen(endpoint);
  await once(listener, "listening");
  const address = join(server, ADDRESS);
  // A daemon that was killed leaves its own behind.
  rmSync(address, { force: true });
  writeFileSync(address, endpoint);
  return async () => {
    rmSync(address, { force: true });
    stop.abort();
    listener.close();
    await once(listener, "close");
  };
}

async function answerAll(conversation: Conversation, socket: Socket, stop: AbortSignal): Promise<void> {
  const say = (said: Said) => write(socket, said);
  const refuse = (error: Error) => say({ refusal: error.message });
  for await (const content of received<string>(socket)) {
    try {
      const message = await conversation.send(content);
      // Whoever writes more meanwhile doesn't wait for the answer.
      const answered = conversation.follow(message, (step) => say({ step }), stop);
      answered.then((isAnswered) => say({ isAnswered }), refuse);
    } catch (error) {
      refuse(error as Error);
    }
  }
}

/** A terminal's line to the daemon that has the server. */
export class TerminalLine {
  readonly #socket: Socket;
  readonly #said: AsyncGenerator<Said>;

  /** Null when no daemon has it. */
  static async open(server: string, stop: AbortSignal): Promise<TerminalLine | null> {
    try {
      const socket = connect(readFileSync(join(server, ADDRESS), "utf8"));
      await once(socket, "connect");
      return new TerminalLine(addAbortSignal(stop, socket));
    } catch {
      return null;
    }
  }

  private constructor(socket: Socket) {
    this.#socket = socket;
    this.#said = received(socket);
  }

  /** Has the daemon send a message, and tells what becomes of it. False when it gets no answer. */
  async send(content: string, tell: (step: string) => void): Promise<boolean> {
    this.write(content);
    for (;;) {
      const { value: said, done } = await this.#said.next();
      if (done) return false;
      if ("refusal" in said) throw new PlainFailure(said.refusal);
      if ("isAnswered" in said) return said.isAnswered;
      tell(said.step);
    }
  }

  write(content: string): void {
    write(this.#socket, content);
  }

  /** Tells what becomes of all that is written, until the daemon leaves. */
  async follow(tell: (line: string) => void): Promise<void> {
    for await (const said of this.#said) {
      if ("step" in said) tell(said.step);
      if ("refusal" in said) tell(said.refusal);
    }
  }

  /** The daemon still gets all that was written. */
  close(): void {
    this.#socket.destroySoon();
  }
}

function write(socket: Socket, value: unknown): void {
  socket.write(`${JSON.stringify(value)}\n`);
}

/** All that comes until either side hangs up, however it does so. */
async function* received<Value>(socket: Socket): AsyncGenerator<Value> {
  const lines = new LineSplitter();
  socket.on("error", () => {
    // Also one of a last answer that nobody takes.
  });
  try {
    for await (const piece of socket) {
      for (const line of lines.push(piece)) yield JSON.parse(line.toString());
    }
  } catch {
    // The line is closed.
  }
}
