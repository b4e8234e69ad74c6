import type { Protocol } from "devtools-protocol";
import { failure } from "./automation-errors.ts";
import type { GuestCdpOwner } from "./channel/guest-cdp-owner.ts";
import type { Answer, Method, Params } from "./channel/protocol.ts";
import type { ElementSnapshots } from "./element-snapshots.ts";
import type { AutomationFrame, AutomationWorld, Frames, FramesCall } from "./frames.ts";
import { fulfilledWithin } from "./fulfilled-within.ts";
import type { InputReleases } from "./input-releases.ts";
import type { PageFunctions } from "./page/page-functions.page.ts";
import { declaration, type PageFunction } from "./page/page-functions.ts";

/** What the operations of one page share. */
export interface AutomationParts {
  readonly instanceId: string;
  readonly platform: string;
  readonly transport: Pick<GuestCdpOwner, "send">;
  readonly frames: Frames;
  readonly releases: InputReleases;
  readonly snapshots: ElementSnapshots;
}

/** A running operation, and its ways into the page. */
export class OperationCall implements FramesCall {
  readonly automation: AutomationParts;
  readonly startedAt = performance.now();
  /** Names what the page keeps until the operation has ended. */
  readonly group: string;
  readonly signal: AbortSignal;
  /** Fails when the operation may not go on. */
  readonly check: () => void;
  readonly busySessions = new Set<string>();
  /** The page's frames, as they were listed last. */
  frames: ReadonlyMap<string, AutomationFrame> = new Map();
  /** Fails when the element that the operation works on has lost its document. */
  validateReference: (() => void) | null = null;
  /** Whether something went out that may have changed the page. */
  hasEffects = false;
  readonly #sessions = new Set<string>();
  /** What the main frame is being asked because another one is slow. */
  #question: Promise<unknown> | null = null;

  constructor(automation: AutomationParts, number: number, signal: AbortSignal, check: () => void) {
    this.automation = automation;
    this.group = `quillmoor-browser-${automation.instanceId}-${number}`;
    this.signal = signal;
    this.check = check;
  }

  async send<Name extends Method>(method: Name, params: Params<Name>, session: string): Promise<Answer<Name>> {
    this.check();
    this.#sessions.add(session);
    const isInput = method.startsWith("Input.");
    if (isInput || method === "DOM.focus" || method === "DOM.scrollIntoViewIfNeeded") this.hasEffects = true;
    const { transport } = this.automation;
    if (isInput) {
      // It may lead to another document, which ends the lease and with it the operation. Only the engine knows whether the
      // page got it.
      this.validateReference?.();
      return (await transport.send(method, params, session || undefined)) as Answer<Name>;
    }
    const validate = () => {
      this.check();
      this.validateReference?.();
    };
    const sent = transport.send(method, params, session || undefined, { signal: this.signal, validate });
    // What is done to an element can't do without its frame.
    if (session !== "" && this.validateReference === null) await this.#awaitFrame(session, sent);
    const answer = await sent;
    if (Object.hasOwn(answer as object, "exceptionDetails")) {
      throw failure("CDP_EVALUATION_FAILED", "Browser observation failed");
    }
    this.check();
    return answer as Answer<Name>;
  }

  /**
   * Fails when a frame of another process can't answer now, an advertisement that computes without end say. It has 2 s
   * more than the main frame: on a busy machine, all are slow.
   */
  async #awaitFrame(session: string, answer: Promise<unknown>): Promise<void> {
    if (await fulfilledWithin(200, answer)) return; // As nearly always: the main frame needn't be asked.
    this.#question ??= this.send("Page.getFrameTree", undefined, "").finally(() => {
      this.#question = null;
    });
    await Promise.race([answer, this.#question]);
    if (await fulfilledWithin(2_000, answer)) return;
    this.busySessions.add(session);
    const free = () => this.busySessions.delete(session);
    answer.then(free, free);
    throw failure("CDP_TIMEOUT", "Browser frame is busy");
  }

  /** Lets go of something that was pressed, whatever has become of the operation. */
  async cleanup(method: "Input.dispatchMouseEvent" | "Input.dispatchKeyEvent", params: object, session: string) {
    await this.automation.releases.send(method, params, session || undefined);
  }

  async listFrames(): Promise<void> {
    this.frames = await this.automation.frames.list(this);
  }

  get mainFrame(): AutomationFrame | undefined {
    return [...this.frames.values()].find(({ parentId }) => parentId === undefined);
  }

  world(frame: AutomationFrame): Promise<AutomationWorld> {
    return this.automation.frames.world(frame, this);
  }

  assertWorld(world: AutomationWorld): void {
    this.automation.frames.assert(world);
  }

  /** Calls a page function on an object of the page, or on nothing in particular. */
  async run(
    world: AutomationWorld,
    name: PageFunction,
    options: Omit<Protocol.Runtime.CallFunctionOnRequest, "functionDeclaration">,
  ): Promise<Protocol.Runtime.RemoteObject> {
    this.assertWorld(world);
    const receiver = options.objectId === undefined ? { executionContextId: world.contextId } : {};
    const request = { functionDeclaration: declaration(name), ...receiver, ...options };
    return (await this.send("Runtime.callFunctionOn", request, world.session)).result;
  }

  async value<Name extends PageFunction>(
    world: AutomationWorld,
    name: Name,
    args: Parameters<PageFunctions[Name]>,
    objectId?: string,
  ): Promise<Awaited<ReturnType<PageFunctions[Name]>>> {
    const { value } = await this.run(world, name, {
      arguments: args.map((each) => ({ value: each })),
      returnByValue: true,
      awaitPromise: true,
      ...(objectId !== undefined && { objectId }),
    });
    return value;
  }

  /** The object that stands for a node in the world. */
  async resolve(world: AutomationWorld, backendNodeId: number): Promise<string> {
    const node = { backendNodeId, executionContextId: world.contextId, objectGroup: this.group };
    const { object } = await this.send("DOM.resolveNode", node, world.session);
    return object.objectId!;
  }

  /** Done when the page has drawn what was done to it. */
  async render(): Promise<void> {
    const main = this.mainFrame;
    if (main === undefined) throw failure("DOCUMENT_NOT_READY", "Browser main frame unavailable");
    await this.value(await this.world(main), "rendered", []);
  }

  async frameViewport(frame: AutomationFrame): Promise<{ width: number; height: number; scale: number }> {
    return this.value(await this.world(frame), "viewport", []);
  }

  /** Lets the page forget what it kept for the operation. A busy frame does so once it can. */
  async releaseObjects(): Promise<void> {
    const { transport } = this.automation;
    await Promise.all(
      [...this.#sessions].map(async (session) => {
        const released = transport
          .send("Runtime.releaseObjectGroup", { objectGroup: this.group }, session || undefined, { timeoutMs: 1_000 })
          .catch(() => {}); // What has gone keeps nothing.
        if (!this.busySessions.has(session)) await released;
      }),
    );
  }
}
