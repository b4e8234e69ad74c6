import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { isText } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { SqlAccess } from "@quillmoor/sql/statements";
import { openServerRepository } from "@quillmoor/storage-node/repository";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { AssistantThreadService } from "../../assistants/thread-core.ts";
import type { ChannelAvatar } from "../../channels/channel-records.ts";
import { callExtensionHook } from "../../channels/communication-extension.ts";
import { NativeChannels } from "../../channels/native-channels.ts";
import type { CommunicationPacket, CommunicationRequest } from "../../commands/communication-packet.ts";
import type { CrewContact } from "../../crews/crew-contact.ts";
import type { CrewWork } from "../../crews/crew-work.ts";
import type { ActorStore } from "../../identity/actors/actor-store.ts";
import type { ExecutionPort } from "../../ledger/execution-port.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { insertAudit } from "../../ledger/ledger-writes.ts";
import { ThreadOrchestrationLedger } from "../../orchestration/threads/orchestration-ledger.ts";
import type { DeliveryMemory } from "../network/delivery-memory.ts";
import { allows, ownsResource } from "./access.ts";
import type {
  AssistantThreads,
  CollaborationSpaces,
  CreationReceipts,
  ExecutionStorage,
  PersonalAssistantHost,
  ReadConversationOwner,
} from "./attached-parts.ts";
import { BoundedMap } from "./bounded-map.ts";
import { FairQueue } from "./fair-queue.ts";

interface CollaborationSettings {
  /** A handle of the server database, or the path of this store's own older file. */
  readonly source: ServerDatabaseHandle | string;
  readonly actors: ActorStore;
  readonly port: ExecutionPort | undefined;
  readonly now: () => number;
  readonly admittedActor: (actorId: string) => boolean;
  readonly executionStorage: ExecutionStorage | undefined;
  readonly resourceAccess: (context: ActorContext, ref: ConversationRef) => boolean;
  readonly creationReceipts: CreationReceipts | undefined;
  readonly readConversationOwner: ReadConversationOwner | undefined;
  readonly delivery: DeliveryMemory;
  /** Starts a delivery pass without waiting for it. */
  readonly startPass: () => void;
  /** Runs a communication command here, where nobody else writes to the database. */
  readonly runCommand: (request: CommunicationRequest) => CommunicationPacket;
}

/** A send into a conversation, as whoever asks for its receipt needs it. */
export interface SentMessage {
  readonly operationKey: string;
  readonly messageId: string | null;
}

interface AttachedParts {
  assistantThreads?: AssistantThreads | undefined;
  assistantHost?: PersonalAssistantHost | undefined;
  spaces?: CollaborationSpaces | undefined;
  crew?: { readonly contact: CrewContact; readonly work: CrewWork };
  /** Whether the authority of an automation's run still holds. */
  automationAuthorityAllowed?: ((delegationId: string) => boolean) | undefined;
}

/** The storage runs one after the other anyway, and these keep it busy. More would only make everybody else wait. */
const STORAGE_PLACES = 4;
/** Of one actor: more could fill the memory. */
const MAX_WAITING = 256;

/**
 * What every room of the collaboration service stands on. Many instances live for one command only, so building one
 * prepares no statement and starts nothing.
 */
export class CollaborationCore extends SqlAccess {
  /** The service as extension hooks and the stores built for one command know it. */
  readonly service: AssistantThreadService;
  readonly actors: ActorStore;
  readonly port: ExecutionPort | undefined;
  readonly now: () => number;
  readonly admittedActor: (actorId: string) => boolean;
  readonly resourceAccess: (context: ActorContext, ref: ConversationRef) => boolean;
  readonly creationReceipts: CreationReceipts | undefined;
  readonly readConversationOwner: ReadConversationOwner | undefined;

  readonly outcome: ServerDatabaseHandle["outcome"];
  /** The database file, where the storage can attach to it by its path. */
  readonly location: string | undefined;
  /** Whether somebody else owns the database, so that communication commands go through its serial writer. */
  readonly managedStorage: boolean;
  readonly channels: NativeChannels;
  readonly orchestration: ThreadOrchestrationLedger;

  readonly attached: AttachedParts = {};
  /** Clients of the serial writer. None is opened once the service is closed: nobody would close it. */
  readonly storage: {
    /** The one that was given, or `owned` once that is open. */
    execution?: ExecutionStorage | undefined;
    owned?: ExecutionStorage;
  };
  /**
   * The way into the storage for whatever may come in numbers: the service's own writes always find a place there.
   * Threads and the outside messaging connection take turns as actors do.
   */
  readonly storageQueue = new FairQueue(STORAGE_PLACES, MAX_WAITING);
  readonly delivery: DeliveryMemory;
  readonly startPass: () => void;
  readonly runCommand: (request: CommunicationRequest) => CommunicationPacket;
  /** Conversation creations that the engine host is working on. */
  readonly creations = new Set<Promise<unknown>>();

  /** The sends into conversations that somebody has asked about, by their requests. */
  readonly sentMessages = new BoundedMap<string, SentMessage>(4096);

  #closed = false;
  #lastOperation: Promise<unknown> = Promise.resolve();
  readonly #resources: DisposableStack;

  constructor(service: AssistantThreadService, settings: CollaborationSettings) {
    assertPort(settings.port);
    using resources = new DisposableStack();
    const repository = openServerRepository(settings.source, "actor-collaboration");
    resources.defer(() => repository.close());
    super(repository.database);
    this.service = service;
    this.actors = settings.actors;
    this.port = settings.port;
    this.now = settings.now;
    this.admittedActor = settings.admittedActor;
    this.resourceAccess = settings.resourceAccess;
    this.creationReceipts = settings.creationReceipts;
    this.readConversationOwner = settings.readConversationOwner;
    this.storage = { execution: settings.executionStorage };
    this.delivery = settings.delivery;
    this.startPass = settings.startPass;
    this.runCommand = settings.runCommand;

    this.outcome = repository.outcome;
    this.location = repository.location;
    this.managedStorage = typeof settings.source !== "string";
    this.orchestration = new ThreadOrchestrationLedger(this.database, this.now);
    this.channels = this.#openChannels();
    resources.defer(this.actors.registerResourceAuthority((resource) => ownsResource(this, resource)));
    resources.defer(this.actors.onIdentityChanged((actorId) => this.channels.identityChanged(actorId)));
    this.#resources = resources.move();
  }

  #openChannels(): NativeChannels {
    const { service, database } = this;
    const channels = new NativeChannels(
      database,
      this.actors,
      (actorId) => !this.#closed && this.admittedActor(actorId),
      (context, targetActorId) => allows(this, context, targetActorId, "message.send"),
      () => this.attached.crew?.contact.hasSpaces ?? false,
    );
    channels.groupDisplayTitle = (id) => callExtensionHook("groupDisplayTitle", service, database, id) ?? null;
    // The channels take neither answer on trust.
    channels.avatarForSender = (subject, scope) =>
      (callExtensionHook("avatar", service, database, subject, scope) ?? null) as ChannelAvatar | null;
    channels.humanForExternalSender = (sender, scope) =>
      (callExtensionHook("senderHuman", service, database, sender, scope) ?? null) as string | null;
    return channels;
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** The engine host, where there is one. */
  get execution(): ExecutionPort {
    if (!this.port) throw new CollaborationError(409, "execution_unavailable");
    return this.port;
  }

  get crew(): CrewContact {
    return this.#crewRules.contact;
  }

  get crewWork(): CrewWork {
    return this.#crewRules.work;
  }

  get #crewRules(): NonNullable<AttachedParts["crew"]> {
    if (!this.attached.crew) throw new CollaborationError(503, "crew_unavailable");
    return this.attached.crew;
  }

  /** Fills a slot that takes one part at a time, and answers how to empty it again. */
  attach<Slot extends "assistantThreads" | "assistantHost" | "spaces">(
    slot: Slot,
    part: AttachedParts[Slot],
    refusal: string,
  ): () => void {
    if (this.attached[slot]) throw new Error(refusal);
    this.attached[slot] = part;
    return () => {
      if (this.attached[slot] === part) this.attached[slot] = undefined;
    };
  }

  attachCrew(contact: CrewContact, work: CrewWork): void {
    if (this.attached.crew) throw new Error("Crew rules already attached");
    this.attached.crew = { contact, work };
  }

  audit(action: string, actorId: string, resourceId: string, detail: unknown): void {
    insertAudit(this.database, { action, actorId, resourceId, detail, at: this.now() });
  }

  /**
   * Runs the operation after all earlier ones: delivery passes, cancellations and the writes of started turns. The
   * failure of one does not stop those behind it. An operation must not wait for another one: it would wait for ever.
   */
  serial<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = this.#lastOperation.then(operation);
    this.#lastOperation = result.catch(() => {
      // Whoever asked for the operation hears of its failure through `result`.
    });
    return result;
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    clearInterval(this.delivery.timer);
    await Promise.allSettled(this.creations);
    await this.#lastOperation;
    try {
      await this.storage.owned?.close();
    } finally {
      this.#resources.dispose();
    }
  }
}

function assertPort(port: ExecutionPort | null | undefined): void {
  if (port === undefined) return;
  const hostId: unknown = port?.hostId;
  if (!isText(hostId, { max: 256, blank: false, controls: "no C0" })) {
    throw new CollaborationError(500, "execution_host_required");
  }
}
