import { appendFileSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import { Emitter } from "../../emitter.ts";

export type Commands = ProtocolMapping.Commands;
export type Answer<Method extends keyof Commands> = Commands[Method]["returnType"];
type Events = ProtocolMapping.Events;
type SessionEvents = { [Name in keyof Events]: (...args: Events[Name]) => void } & { ended(): void };

/** Hears everything that a session and those below it say. */
type Observer = (method: string, params: object | undefined, session: Session) => void;

interface Message {
  id?: number;
  method?: string;
  params?: object;
  result?: object;
  error?: { message: string };
  sessionId?: string;
}

/** A command that the engine hasn't answered yet. */
interface OpenCommand {
  method: string;
  answer(error: Error | null, result?: object): void;
}

/**
 * A longer message to the engine closes its pipe, while the engine lives on. A longer one from it is dropped: any page can
 * cause one that is too long for Node.js.
 */
const MAX_MESSAGE_LENGTH = 100_000_000;
/** What is kept of a message that is dropped. An answer begins with the number of its command. */
const BEGINNING_LENGTH = 100;

/** So many may wait for a page that hangs. One whose process was taken over could else let the desktop ask it without end. */
const MAX_OPEN_COMMANDS = 10_000;

/** The frames of other sites in one page. No machine bears more, but such a process can tell of any number. */
const MAX_FRAMES = 2000;

const KEPT_CONSOLE_ENTRIES = 100;

/**
 * For whoever looks for the cause of a hang: a file that gets the beginning of each message of every engine. It may hold
 * cookies and passwords.
 */
const LOG = process.env.QUILLMOOR_ENGINE_LOG;
const LOGGED_LENGTH = 1000;

let lastClient = 0;

/** What a crashed renderer needs no part in. Whatever else it is sent, nobody answers. */
const WITHOUT_RENDERER =
  /^(Target|Browser|Fetch)\.|^Page\.(navigate|reload|stopLoading|close|getNavigationHistory|navigateToHistoryEntry)$/;

/** By these, the person gets away from a page, whatever that does. */
const LEAVING = new RegExp(`${WITHOUT_RENDERER.source}|^Runtime\\.terminateExecution$`);

/** Speaks the engine's protocol over its two pipes. Every command ends: those that the engine never answers fail here. */
export class PipeClient {
  /** The engine itself. */
  readonly browser: Session = new Session(this, undefined, undefined, undefined);
  readonly #input: Writable;
  readonly #output: Readable;
  readonly #sessions = new Map<string | undefined, Session>([[undefined, this.browser]]);
  readonly #number = ++lastClient;
  #lastId = 0;
  /** The message that is coming. */
  #pieces: Buffer[] = [];
  #length = 0;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    this.#output = output;
    output.on("data", (bytes: Buffer) => this.#receive(bytes));
    for (const pipe of [input, output]) pipe.on("error", () => this.close()).on("close", () => this.close());
  }

  /** Both pipes end: that is how an engine is told to save everything and to end. */
  close(): void {
    if (this.browser.ended) return;
    this.#end(this.browser, "The engine has ended");
    this.#input.end();
    this.#output.destroy();
  }

  /** The session of that id, if it is below the given one. */
  below(session: Session, id: string): Session | undefined {
    const found = this.#sessions.get(id);
    for (let above = found?.parent; above !== undefined; above = above.parent) if (above === session) return found;
    return undefined;
  }

  /** All sessions below the given one: those of a page are its frames of other sites. */
  allBelow(session: Session): Session[] {
    return [...this.#sessions.values()].filter(({ id }) => id !== undefined && this.below(session, id) !== undefined);
  }

  /** `answer` is called before anything that the engine says after its answer. */
  request(session: Session, method: string, params: object | undefined, answer: OpenCommand["answer"]): void {
    const id = ++this.#lastId;
    const text = JSON.stringify({ id, method, params, sessionId: session.id });
    let refusal: string | undefined;
    if (session.ended) refusal = "The page is gone";
    else if (session.crashed && !WITHOUT_RENDERER.test(method)) refusal = "The page has crashed";
    else if (session.isSilent && !LEAVING.test(method)) refusal = "The page answers nothing";
    else if (text.length > MAX_MESSAGE_LENGTH) refusal = `${method} is too long for the engine`;
    if (refusal !== undefined) {
      answer(new Error(refusal));
      return;
    }
    session.open.set(id, { method, answer });
    this.#log("<-", text);
    this.#input.write(`${text}\0`);
  }

  #receive(bytes: Buffer): void {
    let start = 0;
    for (let end = bytes.indexOf(0); end !== -1; end = bytes.indexOf(0, start)) {
      this.#keep(bytes.subarray(start, end));
      start = end + 1;
      const text = this.#pieces.length === 1 ? this.#pieces[0]! : Buffer.concat(this.#pieces);
      const isWhole = this.#length <= MAX_MESSAGE_LENGTH;
      this.#pieces = [];
      this.#length = 0;
      this.#log("->", text);
      if (isWhole) this.#hear(JSON.parse(text.toString()) as Message);
      else this.#drop(text.toString());
    }
    if (start < bytes.length) this.#keep(bytes.subarray(start));
  }

  #keep(piece: Buffer): void {
    this.#pieces.push(piece);
    this.#length += piece.length;
    if (this.#length > MAX_MESSAGE_LENGTH) this.#pieces = [Buffer.concat(this.#pieces, BEGINNING_LENGTH)];
  }

  #drop(beginning: string): void {
    const id = Number(/^\{"id":(\d+),/.exec(beginning)?.[1]);
    const asked = [...this.#sessions.values()].find(({ open }) => open.has(id));
    if (asked !== undefined) this.#answer(asked, id, new Error("The engine's answer is too long"));
  }

  /** A page's process, once taken over, may say what nobody can understand. Then this page ends, and not the desktop. */
  #hear(message: Message): void {
    const session = this.#sessions.get(message.sessionId);
    if (session === undefined) return;
    try {
      this.#dispatch(session, message);
    } catch (error) {
      if (session === this.browser) throw error;
      console.error("[quillmoor runtime error] A page was ended:", error);
      for (const each of this.#of(session.targetId)) {
        each.crashed = true;
        this.#end(each, "The page has crashed");
      }
      // A frame can only be left to itself.
      if (session.parent !== this.browser) return;
      this.browser.send("Target.closeTarget", { targetId: session.targetId! }).catch(() => {}); // It went meanwhile.
    }
  }

  #log(direction: "<-" | "->", message: string | Buffer): void {
    if (LOG === undefined) return;
    const time = performance.now().toFixed(1);
    appendFileSync(
      LOG,
      `${process.pid}.${this.#number} ${time} ${direction} ${String(message).slice(0, LOGGED_LENGTH)}\n`,
      { mode: 0o600 },
    );
  }

  #dispatch(session: Session, { id, method, params, result, error }: Message): void {
    if (id !== undefined) this.#answer(session, id, error === undefined ? null : new Error(error.message), result);
    if (method === undefined) return;
    if (method === "Target.attachedToTarget") this.#begin(session, params as Events[typeof method][0]);
    session.hear(method, params);
    this.#settle(session, method, params);
  }

  /** Each page answers only what it was asked itself. */
  #answer(session: Session, id: number, error: Error | null, result?: object): void {
    const command = session.open.get(id);
    session.open.delete(id);
    command?.answer(error, result);
  }

  #begin(parent: Session, { sessionId, targetInfo }: Events["Target.attachedToTarget"][0]): void {
    const isPossible = !this.#sessions.has(sessionId) && parent.page.frames < MAX_FRAMES;
    if (!isPossible) throw new Error("No page has such a frame");
    const session = new Session(this, sessionId, targetInfo, parent);
    this.#sessions.set(sessionId, session);
    if (session !== session.page) session.page.frames++;
  }

  /** Commands that are under way when one of these comes are never answered. Of others, only the engine itself may tell. */
  #settle(session: Session, method: string, params: object | undefined): void {
    if (method === "Target.detachedFromTarget") {
      const { sessionId } = params as Events[typeof method][0];
      const detached = this.#sessions.get(sessionId);
      if (detached?.parent === session) this.#end(detached, "The page is gone");
    } else if (method === "Target.targetDestroyed" && session === this.browser) {
      const { targetId } = params as Events[typeof method][0];
      for (const each of this.#of(targetId)) this.#end(each, "The page is gone");
    } else if (method === "Target.targetCrashed" && session === this.browser) {
      const { targetId } = params as Events[typeof method][0];
      for (const each of this.#of(targetId)) this.#crash(each);
    } else if (method === "Inspector.targetCrashed") {
      this.#crash(session);
    } else if (method === "Inspector.targetReloadedAfterCrash") {
      for (const each of this.#of(session.targetId)) each.crashed = false;
    }
  }

  #of(targetId: string | undefined): Session[] {
    return [...this.#sessions.values()].filter((session) => session.targetId === targetId);
  }

  #crash(session: Session): void {
    // Told twice. What was sent meanwhile is for the next renderer.
    if (session.crashed) return;
    session.crashed = true;
    this.#fail(session, "The page has crashed", ({ method }) => !WITHOUT_RENDERER.test(method));
  }

  #end(session: Session, why: string): void {
    if (session.ended) return;
    session.ended = true;
    this.#sessions.delete(session.id);
    if (session !== session.page) session.page.frames--;
    this.#fail(session, why);
    // First: whoever misses a page would else ask for another one in an engine that has ended.
    session.emit("ended");
    for (const child of [...this.#sessions.values()]) if (child.parent === session) this.#end(child, why);
  }

  #fail(session: Session, why: string, isLost: (command: OpenCommand) => boolean = () => true): void {
    for (const [id, command] of session.open) {
      if (!isLost(command)) continue;
      session.open.delete(id);
      command.answer(new Error(why));
    }
  }
}

/** One way to one target: its commands, and what it tells. */
export class Session extends Emitter<SessionEvents> {
  readonly id: string | undefined;
  readonly targetId: string | undefined;
  /** The engine's name for the profile that it is in. */
  readonly contextId: string | undefined;
  readonly parent: Session | undefined;
  /** The one of the page in which this is a frame, or this one itself. */
  readonly page: Session;
  /** How many frames of other sites are in the page. */
  frames = 0;
  observer: Observer | undefined;
  /** What it was asked, by the numbers of the commands. */
  readonly open = new Map<number, OpenCommand>();
  ended = false;
  crashed = false;
  readonly #client: PipeClient;
  #logged = 0;

  constructor(
    client: PipeClient,
    id: string | undefined,
    target: { targetId: string; browserContextId?: string } | undefined,
    parent: Session | undefined,
  ) {
    super();
    this.#client = client;
    this.id = id;
    this.targetId = target?.targetId;
    this.contextId = target?.browserContextId;
    this.parent = parent;
    this.page = parent?.parent === undefined ? this : parent.page;
    this.observer = parent?.observer;
  }

  /** It has left so much unanswered that it is asked nothing more. */
  get isSilent(): boolean {
    return this.open.size >= MAX_OPEN_COMMANDS;
  }

  /** Fails with the protocol's own message, and when the engine can't answer any more. */
  send<Method extends keyof Commands>(method: Method, ...params: Commands[Method]["paramsType"]) {
    return new Promise<Answer<Method>>((resolve, reject) => {
      this.request(method, params, (error, result) => (error === null ? resolve(result!) : reject(error)));
    });
  }

  /** Like `send`, for an answer whose place among the events counts. */
  request<Method extends keyof Commands>(
    method: Method,
    params: Commands[Method]["paramsType"],
    answer: (error: Error | null, result?: Answer<Method>) => void,
  ): void {
    this.#client.request(this, method, params[0], answer as OpenCommand["answer"]);
  }

  below(id: string): Session | undefined {
    return this.#client.below(this, id);
  }

  allBelow(): Session[] {
    return this.#client.allBelow(this);
  }

  hear(method: string, params: object | undefined): void {
    if (method === "Runtime.consoleAPICalled") this.#discardConsole();
    this.emit(method as keyof Events, ...([params] as never));
    this.observer?.(method, params, this);
  }

  /** The engine keeps every object that a page logs, for as long as nobody says this. */
  #discardConsole(): void {
    this.#logged = (this.#logged + 1) % KEPT_CONSOLE_ENTRIES;
    if (this.#logged === 0) this.send("Runtime.discardConsoleEntries").catch(() => {});
  }
}
