import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { Collaboration } from "../collaboration/collaboration.ts";
import type {
  ConversationCreationResult,
  ConversationCreationTarget,
  ConversationDirectory,
  ConversationListing,
  ConversationServer,
  ExecutionBinding,
  ExecutionPort,
  ExecutionReceipt,
  TrustedSubmission,
} from "../ledger/execution-port.ts";
import { inputIdOf } from "../ledger/input-origins.ts";

/** One input that the host was handed, with the binding under which it came. */
export interface HeldInput {
  readonly binding: ExecutionBinding;
  readonly text: string;
  readonly receipt: ExecutionReceipt;
}

type PortMember = Exclude<keyof ExecutionPort, "hostId" | "serverId">;

/**
 * An engine host that does nothing by itself. It queues what it is handed, remembers every call, and takes part in a
 * test as the test tells it: `during` lets something happen inside a call, and `startTurn` starts a queued input.
 */
export class ScriptedEngineHost implements ExecutionPort {
  readonly hostId: string;
  readonly serverId: string;
  /** What the host serves, the default server first. Tests take capabilities away or add servers. */
  readonly servers: ConversationServer[];
  /** The server of threads that don't lie on the default one. */
  readonly threadServers = new Map<string, string>();
  /** By request id. Tests may replace an input's receipt. */
  readonly inputs = new Map<string, HeldInput>();
  readonly calls: { readonly member: PortMember; readonly args: readonly unknown[] }[] = [];
  /** What `discover` and `discoverMetadata` find. */
  conversations: ConversationListing["conversations"] = [];

  readonly #scripts = new Map<PortMember, (() => unknown)[]>();
  #lastId = 0;

  constructor(hostId = "engine-host", serverId = "server-1") {
    this.hostId = hostId;
    this.serverId = serverId;
    this.servers = [{ serverId, capabilities: { ...EVERY_CAPABILITY } }];
  }

  /**
   * Runs the action inside the next call of the member that has no other one yet, before it answers. The call fails
   * if the action throws, and waits for the promise that it returns.
   */
  during(member: PortMember, action: () => unknown): void {
    this.#scripts.set(member, [...(this.#scripts.get(member) ?? []), action]);
  }

  /** The same host, as one that lacks optional members. */
  without(...members: PortMember[]): ExecutionPort {
    return new Proxy<ExecutionPort>(this, {
      get: (host, name) => {
        if (members.includes(name as PortMember)) return undefined;
        const member = Reflect.get(host, name, host);
        return typeof member === "function" ? member.bind(host) : member;
      },
    });
  }

  /** Starts a turn from a queued input as an engine does: it asks, claims the input, and reports the turn. */
  startTurn(
    service: Pick<Collaboration, "authorizeInput" | "executionStarted">,
    requestId: string,
    turnId: string,
  ): boolean {
    const input = this.inputs.get(requestId)!;
    const { threadId, mode, serverId } = input.binding;
    const inputId = inputIdOf(requestId);
    const expectedTurnId = mode === "steer" ? turnId : undefined;
    const authorized = service.authorizeInput(threadId, inputId, mode, expectedTurnId, serverId);
    const receipt = authorized
      ? { state: "delivered" as const, targetTurnId: turnId }
      : { state: "discarded" as const };
    this.inputs.set(requestId, { ...input, receipt: { ...input.receipt, ...receipt } });
    if (authorized) service.executionStarted(threadId, inputId, turnId);
    return authorized;
  }

  owns(serverId: string): boolean {
    return this.servers.some((server) => server.serverId === serverId);
  }

  serverForThread(threadId: string): string {
    return this.threadServers.get(threadId) ?? this.serverId;
  }

  validate(...args: Parameters<ExecutionPort["validate"]>): Promise<void> {
    return this.#answer("validate", args, () => {});
  }

  receipt(...args: Parameters<ExecutionPort["receipt"]>): Promise<ExecutionReceipt | null> {
    const [, requestId] = args;
    return this.#answer("receipt", args, () => this.inputs.get(requestId)?.receipt ?? null);
  }

  add(...args: Parameters<ExecutionPort["add"]>): Promise<ExecutionReceipt | null> {
    const [binding, requestId, text, allowed] = args;
    return this.#answer("add", args, () => {
      if (!allowed()) return null;
      this.#lastId += 1;
      const receipt: ExecutionReceipt = { id: `queue-${this.#lastId}`, state: "queued" };
      this.inputs.set(requestId, { binding, text, receipt });
      return receipt;
    });
  }

  steer(...args: Parameters<ExecutionPort["steer"]>): Promise<void> {
    const [, requestId, , targetTurnId] = args;
    return this.#answer("steer", args, () => this.#settle(requestId, { state: "delivered", targetTurnId }));
  }

  cancel(...args: Parameters<ExecutionPort["cancel"]>): Promise<boolean> {
    const [, requestId] = args;
    return this.#answer("cancel", args, () => {
      if (this.inputs.get(requestId)?.receipt.state !== "queued") return false;
      this.#settle(requestId, { state: "discarded" });
      return true;
    });
  }

  directory(): ConversationDirectory {
    return { servers: this.servers };
  }

  metadata(ref: ConversationRef): Promise<unknown> {
    return this.#answer("metadata", [ref], () => ({ title: `Conversation ${ref.threadId}` }));
  }

  discoverMetadata(...args: Parameters<NonNullable<ExecutionPort["discoverMetadata"]>>): Promise<ConversationListing> {
    return this.#answer("discoverMetadata", args, () => ({ conversations: this.conversations, nextCursor: null }));
  }

  discover(...args: Parameters<NonNullable<ExecutionPort["discover"]>>): Promise<ConversationListing> {
    return this.#answer("discover", args, () => ({ conversations: this.conversations, nextCursor: null }));
  }

  read(ref: ConversationRef, cursor: string | null): Promise<unknown> {
    return this.#answer("read", [ref, cursor], () => ({ turns: [`All of ${ref.threadId}`] }));
  }

  readBounded(ref: ConversationRef, cursor: string | null): Promise<unknown> {
    return this.#answer("readBounded", [ref, cursor], () => ({ turns: [`A page of ${ref.threadId}`] }));
  }

  readTail(ref: ConversationRef, turns: number): Promise<unknown> {
    return this.#answer("readTail", [ref, turns], () => ({ turns: [`The end of ${ref.threadId}`] }));
  }

  projects(serverId: string, cursor: string | null, submission: TrustedSubmission): Promise<unknown> {
    return this.#answer("projects", [serverId, cursor, submission], () => ({ projects: [] }));
  }

  models(serverId: string, cursor: string | null, submission: TrustedSubmission): Promise<unknown> {
    return this.#answer("models", [serverId, cursor, submission], () => ({ models: [] }));
  }

  options(ref: ConversationRef, submission: TrustedSubmission): Promise<unknown> {
    return this.#answer("options", [ref, submission], () => ({ options: [] }));
  }

  setArchived(...args: Parameters<NonNullable<ExecutionPort["setArchived"]>>): Promise<unknown> {
    return this.#answer("setArchived", args, () => ({ done: args[1] }));
  }

  /** Allocates the thread "created-N", then takes the first message. */
  create(
    target: ConversationCreationTarget,
    firstMessage: string,
    operationKey: string,
    submission: TrustedSubmission,
    allocated?: (ref: ConversationRef) => Promise<void>,
  ): Promise<ConversationCreationResult> {
    return this.#answer("create", [target, firstMessage, operationKey, submission], async () => {
      this.#lastId += 1;
      const ref = { serverId: target.serverId, threadId: `created-${this.#lastId}` };
      await allocated?.(ref);
      return { operationKey, ref, creationState: "created", firstMessageState: "submitted" };
    });
  }

  async #answer<Result>(
    member: PortMember,
    args: readonly unknown[],
    answer: () => Result | Promise<Result>,
  ): Promise<Result> {
    this.calls.push({ member, args });
    await this.#scripts.get(member)?.shift()?.();
    return answer();
  }

  #settle(requestId: string, change: Pick<ExecutionReceipt, "state" | "targetTurnId">): void {
    const input = this.inputs.get(requestId)!;
    this.inputs.set(requestId, { ...input, receipt: { ...input.receipt, ...change } });
  }
}

const EVERY_CAPABILITY = {
  create: true,
  initialPermissionMode: true,
  archive: true,
  unarchive: true,
  tailRead: true,
  projectDiscovery: true,
  modelDiscovery: true,
  executionOptions: true,
};
