import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import { BrowserAutomationError, failure } from "../automation-errors.ts";
import { type CdpCallOptions, type CdpTarget, CdpTask } from "./cdp-task.ts";

type SendCommand = (method: string, params?: object, sessionId?: string) => Promise<unknown>;

export interface CdpOwnerOptions {
  /** For calls that name no time-out of their own. */
  timeoutMs?: number;
  /** Prepares the page, and each frame of another site before it runs. It may use only the `send` that it is given. */
  initializeTarget?(send: SendCommand, sessionId: string | undefined): unknown;
  /** Told of failures that nobody else hears of. */
  onFailure?(error: unknown): void;
}

export interface CdpEvent {
  method: string;
  params: object;
  /** Of the frame that it came from; none for the page itself. */
  sessionId?: string;
  targetId?: string;
}

interface Child {
  targetId: string;
  parentSessionId: string | undefined;
  /** Fulfilled when the frame is prepared and runs. */
  ready: Promise<void>;
}

/**
 * Frames of other sites, each of which waits until somebody lets it run. So does every worker and every audio worklet, and
 * nobody could if these were left out here.
 */
const AUTO_ATTACH = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }, { exclude: true }],
};

const owners = new WeakMap<Page, GuestCdpOwner>();

/** A page has one owner at a time: until an earlier one is disposed and its last command has ended, this fails. */
export function createGuestCdpOwner(page: Page, options: CdpOwnerOptions = {}): GuestCdpOwner {
  if (owners.has(page)) throw failure("CDP_OWNER_EXISTS", "This browser page already has a CDP owner");
  const owner = new GuestCdpOwner(page, options);
  owners.set(page, owner);
  return owner;
}

/** The only way to a page's debugger. It also follows the frames that run in processes of their own. */
export class GuestCdpOwner {
  /** Fulfilled when the page is prepared. */
  readonly ready: Promise<void>;
  readonly #page: Page;
  readonly #options: CdpOwnerOptions;
  readonly #target: CdpTarget;
  readonly #offs: (() => void)[];
  /** By their sessions, in the order in which they came. */
  readonly #children = new Map<string, Child>();
  readonly #subscribers = new Set<{ listen(event: CdpEvent): void }>();
  /** All whose work hasn't ended. */
  readonly #tasks = new Set<Pick<CdpTask<unknown>, "sessionId" | "fail">>();
  readonly #idle = Promise.withResolvers<void>();
  #configured: Promise<void> = Promise.resolve();
  #attachedHere = false;
  #terminal: BrowserAutomationError | null = null;
  #disposed = false;

  constructor(page: Page, options: CdpOwnerOptions) {
    const channel = page.debugger;
    this.#page = page;
    this.#options = options;
    this.#target = {
      admit: () => this.#admit(),
      send: (method, params, sessionId) => channel.send(method, params, sessionId),
    };
    this.#offs = [
      channel.on("message", (method, params, sessionId) => this.#hear(method, params ?? {}, sessionId)),
      channel.on("detached", () => this.#retire("CDP_DISCONNECTED", "Browser debugger disconnected")),
      page.on("destroyed", () => this.#retire("PAGE_CLOSED", "Browser page is closed")),
      page.on("rendererGone", () => this.#retire("PAGE_CLOSED", "Browser renderer exited")),
    ];
    this.ready = this.#start();
    this.ready.catch(() => {}); // Told by every call.
  }

  /** Whether every call fails from now on: the page has crashed or closed, or couldn't be prepared. */
  get retired(): boolean {
    return this.#terminal !== null;
  }

  /** Runs a command in the page, or in one of its frames. */
  send(method: string, params: object = {}, sessionId?: string, options: CdpCallOptions = {}): Promise<unknown> {
    return this.#begin(sessionId, options, async (task) => {
      await this.ready;
      task.check();
      const child = sessionId === undefined ? undefined : this.#children.get(sessionId);
      if (sessionId !== undefined) {
        if (child === undefined) throw failure("STALE_TARGET", "Browser frame is not attached");
        await child.ready;
        task.check();
      }
      for (let configured: Promise<void> | null = null; configured !== this.#configured; task.check()) {
        configured = this.#configured;
        await configured;
      }
      if (sessionId !== undefined && this.#children.get(sessionId) !== child) {
        throw failure("STALE_TARGET", "Browser frame was replaced");
      }
      return task.send(method, params);
    }).result;
  }

  /** Runs several commands that belong together: others wait until the operation has ended. It may use only its own `send`. */
  configure<Value>(operation: (send: SendCommand) => Promise<Value>, options: CdpCallOptions = {}): Promise<Value> {
    const earlier = this.#configured;
    const task = this.#begin<Value>(undefined, options, async (job) => {
      await this.ready;
      await earlier;
      job.check();
      return operation((method, params, sessionId) => job.send(method, params, sessionId));
    });
    this.#configured = task.ended;
    return task.result;
  }

  subscribe(listen: (event: CdpEvent) => void): () => void {
    this.#admit();
    const subscriber = { listen };
    this.#subscribers.add(subscriber);
    return () => void this.#subscribers.delete(subscriber);
  }

  /** The frames that run in processes of their own, in the order in which they came. */
  targetSessions(): { sessionId: string; targetId: string }[] {
    return [...this.#children].map(([sessionId, { targetId }]) => ({ sessionId, targetId }));
  }

  /** Leaves the page. Done when the last command has ended: from then on the page can have another owner. */
  dispose(): Promise<void> {
    if (!this.#disposed) {
      this.#disposed = true;
      for (const off of this.#offs) off();
      this.#leave("PAGE_CLOSED", "Browser CDP owner was disposed");
      this.#subscribers.clear();
      this.#release();
    }
    return this.#idle.promise;
  }

  async #start(): Promise<void> {
    await null;
    try {
      this.#admit();
      if (!this.#page.debugger.attached) {
        this.#page.debugger.attach("1.3");
        this.#attachedHere = true;
      }
      await this.#initialize(undefined);
      this.#admit();
    } catch (error) {
      this.#retire("CDP_INITIALIZATION_FAILED", "Browser CDP initialization failed", { cause: error });
      throw error;
    }
  }

  #initialize(sessionId: string | undefined): Promise<void> {
    return this.#begin<void>(sessionId, {}, async (task) => {
      await this.#options.initializeTarget?.((method, params) => task.send(method, params), sessionId);
      task.check();
      if (sessionId !== undefined && !this.#children.has(sessionId)) {
        throw failure("STALE_TARGET", "Browser frame was detached");
      }
      await task.send("Target.setAutoAttach", AUTO_ATTACH);
    }).result;
  }

  #begin<Value>(
    sessionId: string | undefined,
    options: CdpCallOptions,
    work: (task: CdpTask<Value>) => Promise<Value>,
  ): CdpTask<Value> {
    const timeoutMs = options.timeoutMs ?? this.#options.timeoutMs;
    const task = new CdpTask(this.#target, sessionId, { ...options, timeoutMs }, work);
    this.#tasks.add(task);
    task.ended.then(() => {
      this.#tasks.delete(task);
      this.#release();
    });
    return task;
  }

  #admit(): void {
    if (this.#terminal !== null) throw this.#terminal;
    if (this.#disposed || this.#page.destroyed) throw failure("PAGE_CLOSED", "Browser page is closed");
  }

  #hear(method: string, params: object, sessionId: string | undefined): void {
    if (this.#terminal !== null) return;
    const { sessionId: subject, targetInfo } = params as {
      sessionId?: unknown;
      targetInfo?: { type: string; targetId: string };
    };
    if (typeof subject === "string") {
      if (method === "Target.attachedToTarget") {
        if (targetInfo?.type === "iframe") this.#attach(subject, targetInfo.targetId, sessionId);
        else this.#letGo(subject, sessionId);
      }
      if (method === "Target.detachedFromTarget") this.#detach(subject);
    }
    const targetId = this.#children.get(sessionId ?? "")?.targetId;
    const event = {
      method,
      params,
      ...(sessionId !== undefined && { sessionId }),
      ...(targetId !== undefined && { targetId }),
    };
    for (const { listen } of [...this.#subscribers]) {
      try {
        listen(event);
      } catch (error) {
        this.#report(error);
      }
    }
  }

  #attach(sessionId: string, targetId: string, parentSessionId: string | undefined): void {
    const child = { targetId, parentSessionId, ready: this.#initializeChild(sessionId) };
    this.#children.delete(sessionId);
    this.#children.set(sessionId, child);
    child.ready.catch((error) => {
      if (this.#children.get(sessionId) === child) this.#report(error);
    });
  }

  async #initializeChild(sessionId: string): Promise<void> {
    try {
      await this.#initialize(sessionId);
    } finally {
      this.#letRun(sessionId);
    }
  }

  /** Else it would never load, whatever became of us. */
  #letRun(sessionId: string): void {
    this.#page.debugger.send("Runtime.runIfWaitingForDebugger", {}, sessionId).catch(() => {});
  }

  #letGo(sessionId: string, parentSessionId: string | undefined): void {
    this.#letRun(sessionId);
    this.#page.debugger.send("Target.detachFromTarget", { sessionId }, parentSessionId).catch(() => {});
  }

  /** With all frames inside it. */
  #detach(sessionId: string): void {
    this.#children.delete(sessionId);
    for (const task of this.#tasks) {
      if (task.sessionId === sessionId) task.fail("STALE_TARGET", "Browser frame was detached");
    }
    for (const [id, child] of [...this.#children]) if (child.parentSessionId === sessionId) this.#detach(id);
  }

  #retire(code: string, message: string, options?: ErrorOptions): void {
    if (this.#disposed || this.#terminal !== null) return;
    this.#terminal = new BrowserAutomationError(code, message, "not-dispatched", options);
    this.#leave(code, message);
    this.#report(this.#terminal);
  }

  #leave(code: string, message: string): void {
    for (const task of this.#tasks) task.fail(code, message);
    this.#children.clear();
    const { debugger: channel, destroyed } = this.#page;
    // While it is attached, the page's new frames wait for somebody to let them run.
    if (this.#attachedHere && !destroyed && channel.attached) channel.detach();
    this.#attachedHere = false;
  }

  #release(): void {
    if (!this.#disposed || this.#tasks.size > 0) return;
    if (owners.get(this.#page) === this) owners.delete(this.#page);
    this.#idle.resolve();
  }

  #report(error: unknown): void {
    try {
      this.#options.onFailure?.(error);
    } catch {
      // Whoever is told of failures has one of its own, and nobody left to tell.
    }
  }
}
