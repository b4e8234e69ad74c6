import type { Protocol } from "devtools-protocol";
import { failure } from "./automation-errors.ts";
import type { CdpEvent, GuestCdpOwner } from "./channel/guest-cdp-owner.ts";
import type { Answer, Method, Params } from "./channel/protocol.ts";

export interface AutomationFrame {
  id: string;
  /** None for the main frame. */
  parentId?: string;
  /** Another one for each document. */
  loaderId: string;
  url: string;
  /** Of the process that it runs in; "" for that of the main frame. */
  session: string;
}

/** Where the page functions run in a frame, out of reach of the page's own scripts. It goes with its document. */
export interface AutomationWorld extends AutomationFrame {
  contextId: number;
  documentId: string;
}

/** What the frames need of a running operation. */
export interface FramesCall {
  /** Sessions that owe an answer. Until it comes, the operation does without them. */
  readonly busySessions: Set<string>;
  check(): void;
  send<Name extends Method>(method: Name, params: Params<Name>, session: string): Promise<Answer<Name>>;
}

export function createFrames(
  transport: Pick<GuestCdpOwner, "subscribe">,
  sessions: () => { sessionId: string }[],
  worldName: string,
): Frames {
  return new Frames(transport, sessions, worldName);
}

/** The frames of a page, and the worlds that were made in them. */
export class Frames {
  readonly #sessions: () => { sessionId: string }[];
  readonly #worldName: string;
  readonly #unsubscribe: () => void;
  readonly #enabledSessions = new Set<string>();
  readonly #worlds = new Map<string, AutomationWorld>();
  #worldCount = 0;

  constructor(transport: Pick<GuestCdpOwner, "subscribe">, sessions: () => { sessionId: string }[], worldName: string) {
    this.#sessions = sessions;
    this.#worldName = worldName;
    this.#unsubscribe = transport.subscribe((event) => this.#hear(event));
  }

  /** The frames that the page has now: those of the main frame's process in tree order, then those of each other one. */
  async list(call: FramesCall): Promise<Map<string, AutomationFrame>> {
    const sessions = ["", ...this.#sessions().map(({ sessionId }) => sessionId)];
    for (const session of this.#enabledSessions) if (!sessions.includes(session)) this.#enabledSessions.delete(session);

    const trees = await Promise.all(
      sessions.map(async (session) => ({
        session,
        tree: await (session === "" ? this.#readTree("", call) : this.#tryTree(session, call)),
      })),
    );
    call.check();
    const frames = new Map<string, AutomationFrame>();
    const record = (session: string, { frame, childFrames = [] }: Protocol.Page.FrameTree, above?: string) => {
      const { id, loaderId, url } = frame;
      const parentId = frame.parentId ?? above ?? frames.get(id)?.parentId;
      frames.set(id, { id, loaderId, url, session, ...(parentId !== undefined && { parentId }) });
      for (const child of childFrames) record(session, child, id);
    };
    for (const { session, tree } of trees) if (tree !== null) record(session, tree);

    for (const world of this.#worlds.values()) if (!isSameDocument(world, frames.get(world.id))) this.#drop(world);
    return frames;
  }

  async world(frame: AutomationFrame, call: FramesCall): Promise<AutomationWorld> {
    const known = this.#worlds.get(frame.id);
    if (known !== undefined && isSameDocument(known, frame)) return known;
    const { executionContextId } = await call.send(
      "Page.createIsolatedWorld",
      { frameId: frame.id, worldName: this.#worldName, grantUniveralAccess: false },
      frame.session,
    );
    const documentId = `${this.#worldName}:${++this.#worldCount}`;
    const world = { ...frame, contextId: executionContextId, documentId };
    this.#worlds.set(frame.id, world);
    return world;
  }

  /** Fails when the document of the world is no longer there. */
  assert(world: AutomationWorld): void {
    if (this.#worlds.get(world.id) === world) return;
    throw failure("STALE_REF", "Browser frame or document changed; inspect again");
  }

  dispose(): void {
    this.#unsubscribe();
    this.#worlds.clear();
    this.#enabledSessions.clear();
  }

  /** Null for a frame of another process that can't answer now, or has gone. */
  async #tryTree(session: string, call: FramesCall): Promise<Protocol.Page.FrameTree | null> {
    if (call.busySessions.has(session)) return null;
    return this.#readTree(session, call).catch(() => null);
  }

  async #readTree(session: string, call: FramesCall): Promise<Protocol.Page.FrameTree> {
    if (!this.#enabledSessions.has(session)) {
      await call.send("Page.enable", undefined, session);
      await call.send("Runtime.enable", undefined, session);
      this.#enabledSessions.add(session);
    }
    return (await call.send("Page.getFrameTree", undefined, session)).frameTree;
  }

  #hear(event: CdpEvent): void {
    for (const world of this.#worlds.values()) if (endsWorld(event, world)) this.#drop(world);
    if (event.method !== "Target.detachedFromTarget") return;
    this.#enabledSessions.delete((event.params as Protocol.Target.DetachedFromTargetEvent).sessionId);
  }

  #drop(world: AutomationWorld): void {
    this.#worlds.delete(world.id);
  }
}

function isSameDocument(world: AutomationWorld, frame: AutomationFrame | undefined): boolean {
  return world.loaderId === frame?.loaderId && world.session === frame.session;
}

function endsWorld({ method, params, sessionId = "" }: CdpEvent, world: AutomationWorld): boolean {
  switch (method) {
    case "Page.frameNavigated":
      return (params as Protocol.Page.FrameNavigatedEvent).frame.id === world.id;
    case "Page.frameDetached": {
      const { frameId, reason } = params as Protocol.Page.FrameDetachedEvent;
      return frameId === world.id && reason !== "swap";
    }
    case "Runtime.executionContextsCleared":
      return sessionId === world.session;
    case "Runtime.executionContextDestroyed": {
      const { executionContextId } = params as Protocol.Runtime.ExecutionContextDestroyedEvent;
      return sessionId === world.session && executionContextId === world.contextId;
    }
    case "Target.detachedFromTarget":
      return (params as Protocol.Target.DetachedFromTargetEvent).sessionId === world.session;
    default:
      return false;
  }
}
