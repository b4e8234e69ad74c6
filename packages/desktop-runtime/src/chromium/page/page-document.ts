import { Emitter } from "../../emitter.ts";
import { pause } from "../../pause.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { ClipboardContent } from "../page-world/clipboard.ts";
import type { Whereabouts } from "../page-world/guest-page/guest-focus.ts";
import type { PageWorldOptions } from "../page-world/page-world.page.ts";
import { pageWorldSource } from "../page-world/page-world.ts";
import { type Asked, cut, firstWord, Joiner, type Said, type Told } from "../page-world/pieces.ts";

/** The page world, and its way to the desktop. The page itself has neither. */
const WORLD = "quillmoor";
const BINDING = "quillmoorTell";

/** The page works off one command of this length while the next is on its way. */
const COMMAND_LENGTH = 50_000;

/** So many commands may wait for the page. A long text that was cut at once would need its memory several times over. */
const OPEN_COMMANDS = 16;

/** With more than this on its way, the page is behind. */
const AHEAD_LENGTH = 4_000_000;

/** A page that gives no sign of life for so long hangs. */
const PATIENCE_MS = 2000;

/** So long, a page isn't left for a frame that begins. One in a process that hangs never does. */
const BEGINNING_MS = 1000;

const FROM_FRAMES: readonly Told[] = [
  "copied",
  "selected",
  "hover",
  "writing",
  "drag",
  "press",
  "list",
  "picker",
  "go",
  "zoom",
  "video",
];

/** These go on to the page that shows the guest. The page world keeps them short, unless its process was taken over. */
const SHORT: readonly Told[] = ["title", "hover", "drag", "picker"];
const MAX_SHORT_LENGTH = 50_000;

let lastRequest = 0;

/**
 * `left` comes from the engine: the document is gone. `caughtUp` follows from its answers. The rest is told by the page world,
 * that of the document or of a frame in it: `teller` is the page's session, or that of a frame of another site, and `world`
 * the context there.
 */
interface Tidings extends Record<Told, (rest: string, teller: Session, world: number) => void> {
  left(): void;
  caughtUp(): void;
}

/** A document of a page's main frame, as the page world in it tells of it. */
export class PageDocument extends Emitter<Tidings> {
  readonly context: number;
  /** Where it stood when it began: a late message is judged by the document that sent it. */
  readonly url: string;
  readonly #session: Session;
  #unsaid: string[] = [];
  #unsaidLength = 0;
  /** What was said, in the pieces that are yet to be sent. */
  readonly #texts: Iterator<string, void>[] = [];
  #openCommands = 0;
  /** How much of what was said the page hasn't heard yet. */
  #unheardLength = 0;

  constructor(session: Session, context: number, url: string) {
    super();
    this.#session = session;
    this.context = context;
    this.url = url;
  }

  get isBehind(): boolean {
    return this.#unheardLength > AHEAD_LENGTH;
  }

  /** What is said in one turn goes in few commands. */
  say(kind: Said, rest: string): void {
    if (this.#unsaid.length === 0) setImmediate(() => this.#flush());
    // Each line is one message. What comes from another page's process, as the look of its pointer, may not add one of its own.
    this.#unsaid.push(`${kind} ${rest.replaceAll("\n", " ")}`);
    this.#unsaidLength += rest.length;
    if (this.#unsaidLength > COMMAND_LENGTH) this.#flush();
  }

  /** Asks the page world. The answer is null when the document is left first, or nobody wants to know any more. */
  request(kind: Asked, value: object): { answer: Promise<unknown>; withdraw(): void } {
    const id = String(++lastRequest);
    const { promise, resolve } = Promise.withResolvers<unknown>();
    const offs = [
      this.on("left", () => resolve(null)),
      this.on("answer", (rest) => {
        const [answered, text] = firstWord(rest);
        if (answered === id) resolve(JSON.parse(text));
      }),
    ];
    this.say(kind, `${id} ${JSON.stringify(value)}`);
    return {
      answer: promise.finally(() => offs.forEach((off) => void off())),
      withdraw: () => {
        this.say(`withdraw-${kind}`, id);
        resolve(null);
      },
    };
  }

  /** A page that hangs, in an endless script perhaps, shows and hears nothing. */
  condition(): Promise<"awake" | "hanging" | "gone"> {
    const sign = this.#session.send("Runtime.evaluate", { expression: "0", contextId: this.context });
    return Promise.race([
      sign.then(() => "awake" as const).catch(() => "gone" as const),
      pause(PATIENCE_MS).then(() => "hanging" as const),
    ]);
  }

  /** False when the engine refused. */
  copy(content: ClipboardContent): Promise<boolean> {
    return this.#do(`quillmoorCopy(${JSON.stringify(content)})`);
  }

  async focus(where: Whereabouts): Promise<void> {
    await this.#do(`quillmoorFocus("${where}")`, false);
    if (where !== "before" && where !== "behind") return;
    // The engine knows best which element is next.
    const tab = {
      type: "rawKeyDown",
      key: "Tab",
      windowsVirtualKeyCode: 9,
      modifiers: where === "before" ? 0 : 8,
    } as const;
    await this.#session.send("Input.dispatchKeyEvent", tab);
  }

  async #do(expression: string, userGesture = true): Promise<boolean> {
    const { context: contextId } = this;
    const call = { expression, contextId, userGesture, awaitPromise: true };
    const answer = await this.#session.send("Runtime.evaluate", call);
    return answer.result.value === true;
  }

  /** The desktop is about to load something else here. */
  leave(): void {
    const call = { expression: "globalThis.quillmoorLeave?.()", contextId: this.context };
    this.#session.request("Runtime.evaluate", [call], () => {});
  }

  #flush(): void {
    if (this.#unsaid.length === 0) return;
    const text = this.#unsaid.join("\n");
    this.#texts.push(cut(text));
    this.#unheardLength += text.length;
    this.#unsaid = [];
    this.#unsaidLength = 0;
    this.#send();
  }

  #send(): void {
    while (this.#texts.length > 0 && this.#openCommands < OPEN_COMMANDS) {
      const piece = this.#texts[0]!.next();
      if (piece.done) this.#texts.shift();
      else this.#sendPiece(piece.value);
    }
  }

  #sendPiece(piece: string): void {
    // As the argument of a function that the protocol calls, the text costs the page six times as much.
    const expression = `quillmoorHear(${JSON.stringify(piece)})`;
    // V8 keeps what it runs for the next time, up to a gigabyte of pictures. In this mode it doesn't.
    const call = { expression, contextId: this.context, replMode: true };
    this.#openCommands++;
    this.#session.request("Runtime.evaluate", [call], (error) => {
      // Without an answer, there is nobody any more who would listen.
      if (error !== null) return;
      this.#openCommands--;
      const wasBehind = this.isBehind;
      // All but the mark with which each piece begins.
      this.#unheardLength -= piece.length - 1;
      if (wasBehind && !this.isBehind) this.emit("caughtUp");
      this.#send();
    });
  }
}

/** The documents of one page. An old one may still have something to say when the next has begun. */
export class PageDocuments extends Emitter<{ document(document: PageDocument): void }> {
  current: PageDocument | null = null;
  readonly #options: PageWorldOptions;
  readonly #known = new Map<number, PageDocument>();
  /** For each frame of another site that runs nothing yet. Done when it does. */
  readonly #beginnings = new Set<Promise<void>>();

  constructor(options: PageWorldOptions) {
    super();
    this.#options = options;
  }

  async watch(session: Session): Promise<void> {
    hearPageWorlds(session, (kind, rest, context) => this.#hear(session, context, kind, rest));
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => this.#forget(executionContextId));
    session.on("Runtime.executionContextsCleared", () => this.leave());
    await Promise.all([this.#addPageWorld(session), this.#options.guest ? this.#watchFrames(session) : null]);
  }

  /**
   * Done when the page may be left. A frame that has just begun would else go on without our script, and what it asks then
   * crashes the engine.
   */
  async framesHaveBegun(): Promise<void> {
    await Promise.race([Promise.all(this.#beginnings), pause(BEGINNING_MS)]);
  }

  leave(): void {
    for (const context of [...this.#known.keys()]) this.#forget(context);
  }

  async #addPageWorld(session: Session): Promise<void> {
    const source = pageWorldSource(this.#options);
    // The engine may forget it when a document comes into a process that had others.
    session.on("Runtime.executionContextCreated", ({ context: { id: contextId, name } }) => {
      if (name !== WORLD) return;
      session.request("Runtime.evaluate", [{ expression: "typeof quillmoorPageWorld", contextId }], (_, answer) => {
        if (answer?.result.value !== "undefined") return;
        session.request("Runtime.evaluate", [{ expression: source, contextId }], () => {});
      });
    });
    await Promise.all([
      session.send("Runtime.addBinding", { name: BINDING, executionContextName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD, runImmediately: true }),
    ]);
  }

  /**
   * Frames of other sites are pages of their own for the engine. Each waits until somebody lets it run, and so does every worker
   * and every audio worklet: nobody could if these were left out here.
   */
  async #watchFrames(session: Session): Promise<void> {
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      if (targetInfo.type !== "iframe") {
        session.send("Target.detachFromTarget", { sessionId }).catch(() => {}); // It went meanwhile.
        return;
      }
      const frame = session.below(sessionId)!;
      const begun = new Promise<void>((resolve) => {
        frame.on("Runtime.executionContextCreated", ({ context }) => context.name === WORLD && resolve());
        frame.on("ended", resolve);
      });
      this.#beginnings.add(begun);
      void begun.then(() => this.#beginnings.delete(begun));
      hearPageWorlds(frame, (kind, rest, context) => this.#hearFrame(frame, context, kind, rest));
      const enabled = [frame.send("Page.enable"), frame.send("Runtime.enable")];
      Promise.all([...enabled, this.#addPageWorld(frame), this.#watchFrames(frame)]).catch(() => {}); // It went meanwhile.
      // It runs once all others have said, too, what they want of it.
      queueMicrotask(() => frame.send("Runtime.runIfWaitingForDebugger").catch(() => {}));
    });
    await session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }, { exclude: true }],
    });
  }

  #hear(session: Session, context: number, kind: string, rest: string): void {
    const known = this.#known.get(context);
    if (known !== undefined) {
      known.emit(kind as Told, rest, session, context);
    } else if (kind === "hello") {
      // The page world of a main frame begins with this. Only the last one may still have something to say.
      for (const each of [...this.#known.keys()]) if (each !== this.current?.context) this.#forget(each);
      const document = new PageDocument(session, context, rest);
      this.#known.set(context, document);
      this.current = document;
      this.emit("document", document);
    } else {
      this.#hearFrame(session, context, kind, rest);
    }
  }

  /** The person also has their mouse and their keys in frames. Anything else comes from a document that was left a moment ago. */
  #hearFrame(session: Session, context: number, kind: string, rest: string): void {
    if (FROM_FRAMES.includes(kind as Told)) this.current?.emit(kind as Told, rest, session, context);
  }

  #forget(context: number): void {
    const document = this.#known.get(context);
    if (document === undefined) return;
    this.#known.delete(context);
    if (this.current === document) this.current = null;
    document.emit("left");
  }
}

/**
 * They share a thread, and none speaks before another has finished its text. A process whose page goes may leave its last one
 * unfinished.
 */
function hearPageWorlds(session: Session, hear: (kind: string, rest: string, context: number) => void): void {
  let joiner = new Joiner();
  let speaker: number | null = null;
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId: context }) => {
    if (name !== BINDING) return;
    if (context !== speaker) joiner = new Joiner();
    speaker = context;
    const message = joiner.join(payload);
    if (message === null) return;
    const [kind, rest] = firstWord(message);
    if (rest.length <= MAX_SHORT_LENGTH || !SHORT.includes(kind as Told)) hear(kind, rest, context);
  });
  session.on("Runtime.executionContextsCleared", () => {
    speaker = null;
  });
}
