import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import {
  openTestServerDatabase,
  openTestServerFile,
  type TestClock,
} from "@quillmoor/storage-node/testing/server-database";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import { Collaboration } from "../collaboration/collaboration.ts";
import type { CreationReceipts, ReadConversationOwner } from "../collaboration/core/attached-parts.ts";
import { CollaborationCore } from "../collaboration/core/core.ts";
import { DeliveryMemory } from "../collaboration/network/delivery-memory.ts";
import { communicationCommand } from "../commands/communication-command.ts";
import { ActorStore } from "../identity/actors/actor-store.ts";
import type { ExecutionPort } from "../ledger/execution-port.ts";
import { OrchestrationRuntimeClient } from "../orchestration/client/orchestration-runtime-client.ts";
import type { OrchestrationTransport } from "../orchestration/client/orchestration-runtime-contract.ts";
import type { ThreadRelation } from "../orchestration/threads/thread-relations.ts";
import { orchestrationRuntimeDomain } from "../orchestration/writer/orchestration-runtime-domain.ts";
import { ScriptedEngineHost } from "./scripted-engine-host.ts";
import { createBot, signInHuman } from "./test-actors.ts";

interface TestCollaborationOptions {
  /** The engine host in the service's eyes, when that isn't `host` itself; null for a service without one. */
  readonly port?: ExecutionPort | null;
  readonly resourceAccess?: (context: ActorContext, ref: ConversationRef) => boolean;
  readonly creationReceipts?: CreationReceipts;
  readonly readConversationOwner?: ReadConversationOwner;
}

/** A collaboration service with people and bots to use it, and an engine host that a test leads by the hand. */
export class TestCollaboration {
  readonly database: SqlDatabase;
  readonly clock: TestClock;
  readonly actors: ActorStore;
  readonly service: Collaboration;
  readonly host: ScriptedEngineHost;
  /** The serial writer of the server database; undefined for a service that stands alone. */
  readonly storage: OrchestrationRuntimeClient | undefined;
  /** Actors that the host of the service doesn't admit. */
  readonly refused = new Set<string>();
  readonly #source: ServerDatabaseHandle;

  constructor(
    source: ServerDatabaseHandle,
    clock: TestClock,
    options: TestCollaborationOptions = {},
    host = new ScriptedEngineHost(),
    storage?: OrchestrationRuntimeClient,
  ) {
    this.#source = source;
    this.database = source.database;
    this.clock = clock;
    this.host = host;
    this.storage = storage;
    this.actors = new ActorStore(source, clock.now);
    this.service = new Collaboration(
      source,
      this.actors,
      options.port === undefined ? host : (options.port ?? undefined),
      clock.now,
      (actorId) => !this.refused.has(actorId),
      storage,
      options.resourceAccess,
      options.creationReceipts,
      options.readConversationOwner,
    );
  }

  /** A new core over the same database, for the tests of a single room. It shares no attached part with `service`. */
  openCore(): CollaborationCore {
    return new CollaborationCore(this.service, {
      source: this.#source,
      actors: this.actors,
      port: this.host,
      now: this.clock.now,
      admittedActor: (actorId) => !this.refused.has(actorId),
      executionStorage: this.storage,
      resourceAccess: () => true,
      creationReceipts: undefined,
      readConversationOwner: undefined,
      delivery: new DeliveryMemory(this.clock.now),
      startPass: () => {},
      runCommand: (request) => communicationCommand(this.service, this.database, request),
    });
  }

  human(displayName: string): ActorContext {
    return signInHuman(this.actors, this.clock, displayName);
  }

  bot(displayName: string): ActorContext {
    return createBot(this.actors, this.clock, displayName);
  }

  /** A bot that runs in an engine thread of its own. */
  async boundBot(displayName: string, threadId = `thread-of-${displayName}`): Promise<ActorContext> {
    const bot = this.bot(displayName);
    await this.service.bind(bot.actorId, threadId, 0, () => {});
    return bot;
  }

  /** Registers a conversation thread as its owner's. */
  ownThread(owner: ActorContext, threadId: string, relation: Partial<ThreadRelation> = {}): ConversationRef {
    const { serverId } = this.service.orchestration.createThread({
      threadId,
      serverId: this.host.serverForThread(threadId),
      ownerActorId: owner.actorId,
      driverKind: "test",
      parentThreadId: null,
      lifecycleOwnerThreadId: null,
      forkedFromId: null,
      visibility: "visible",
      engineHostGeneration: null,
      nativeSessionId: null,
      delegationRevision: 0,
      autoExchangeDepth: 0,
      hasDirectUserInput: false,
      userInputExcerpt: null,
      runtimeStatus: "idle",
      rootTurnId: null,
      turnId: null,
      ...relation,
    });
    return { serverId, threadId };
  }

  /** Lets an actor do something to another actor or to a conversation. */
  grant(context: ActorContext, resource: string, ...actions: string[]): void {
    for (const action of actions) this.actors.setGrant(context.actorId, resource, action, true, "test");
  }

  revoke(context: ActorContext, resource: string, action: string): void {
    this.actors.setGrant(context.actorId, resource, action, false, "test");
  }
}

/** One service over a server database in memory: everything but what waits for the serial writer. */
export function openTestCollaboration(options?: TestCollaborationOptions): TestCollaboration {
  const server = openTestServerDatabase();
  return new TestCollaboration(server, server.clock, options);
}

/**
 * The two sides of a running server over one database file: the service beside the engine host, and the serial writer
 * that it sends its commands to. They share this thread, but every message between them is copied as between threads.
 * Both end with the test.
 */
export function openTwoSides(
  test: { after(cleanUp: () => void | Promise<void>): void },
  options?: TestCollaborationOptions,
): TestCollaboration & { readonly storage: OrchestrationRuntimeClient } {
  const released: (() => void)[] = [];
  const server = openTestServerFile({ after: (release) => released.push(release) });
  const network = attachServerDatabase(server.location);
  const storage = new OrchestrationRuntimeClient(inProcessTransport(server));
  const sides = new TestCollaboration(network, server.clock, options, new ScriptedEngineHost(), storage);
  test.after(async () => {
    await sides.service.close();
    await storage.close();
    sides.actors.close();
    network.close();
    for (const release of released) release();
  });
  return sides as TestCollaboration & { readonly storage: OrchestrationRuntimeClient };
}

function inProcessTransport(source: ServerDatabaseHandle): OrchestrationTransport {
  const domain = orchestrationRuntimeDomain(source);
  let last: Promise<unknown> = Promise.resolve();
  return {
    capacity: 128,
    ready: Promise.resolve(),
    request(method, payload) {
      const copy = structuredClone(payload);
      const result = last.then(() => domain.execute({ method, payload: copy }));
      last = result.catch(() => {
        // The caller hears of it through `result`.
      });
      return result.then(structuredClone);
    },
    close: () => domain.close(),
  };
}
