/*
 * Puts one object in front of a `CollaborationCore`: nearly every method hands that core and its
 * own arguments to a function of another module and returns the answer unchanged. Shared state
 * therefore lives in the core, and the rules live in those modules. The constructor builds the
 * core with two callbacks that lead back here, one for a delivery pass and one for a communication
 * command. A host then attaches optional parts, calls `start` for the repeated passes and `close`
 * at the end. Arguments typed `unknown` go through unexamined, so a change here must not assume
 * that they have a shape.
 */
import type { ChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { AssistantThreadGuard, AssistantThreadSend } from "../assistants/thread-core.ts";
import type {
  ChannelImage,
  ChannelMessageView,
  ChannelSummary,
  ChannelSyncRequest,
} from "../channels/channel-records.ts";
import type { NativeChannels } from "../channels/native-channels.ts";
import { communicationCommand } from "../commands/communication-command.ts";
import type { CrewContact } from "../crews/crew-contact.ts";
import type { CrewPass } from "../crews/crew-records.ts";
import type { CrewWork } from "../crews/crew-work.ts";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import type { Execution } from "../ledger/authority-queries.ts";
import type {
  CollaborationSubmission,
  ConversationCreationResult,
  ConversationListing,
  ConversationSuggestions,
  ExecutionBinding,
  ExecutionPort,
  MetadataDiscovery,
  RunBinding,
} from "../ledger/execution-port.ts";
import type { InputOrigin } from "../ledger/input-origins.ts";
import * as origins from "../ledger/input-origins.ts";
import type { ActorMessageRow, InboxRow } from "../ledger/ledger-rows.ts";
import type { ConversationDeliveryReceipt, ConversationLookup, SendResult } from "../ledger/sends.ts";
import * as acks from "../orchestration/threads/orchestration-acks.ts";
import type { ThreadOrchestrationLedger } from "../orchestration/threads/orchestration-ledger.ts";
import * as creation from "./conversations/conversation-creation.ts";
import * as proxy from "./conversations/conversation-proxy.ts";
import * as conversationSends from "./conversations/conversation-sends.ts";
import * as tools from "./conversations/conversation-tools.ts";
import * as delegations from "./conversations/delegation-authorities.ts";
import * as budgets from "./conversations/delegation-budgets.ts";
import * as admissions from "./conversations/execution-admission.ts";
import * as executions from "./conversations/execution-authority.ts";
import * as handoffs from "./conversations/orchestration-handoffs.ts";
import * as views from "./conversations/orchestration-view.ts";
import * as references from "./conversations/reference-context.ts";
import { type UsageSubmission, usageSubmission } from "./conversations/usage-submissions.ts";
import * as access from "./core/access.ts";
import { assistantThreadGuard } from "./core/assistant-line.ts";
import type {
  AssistantThreads,
  CollaborationSpaces,
  CreationReceipts,
  ExecutionStorage,
  PersonalAssistantHost,
  ReadConversationOwner,
} from "./core/attached-parts.ts";
import { type CollaborationCapabilities, capabilities } from "./core/capabilities.ts";
import * as deliveries from "./core/conversation-deliveries.ts";
import { CollaborationCore } from "./core/core.ts";
import * as authorization from "./core/input-authorization.ts";
import type { ExecutionRequestView } from "./core/request-lookups.ts";
import * as lookups from "./core/request-lookups.ts";
import * as bindings from "./core/run-bindings.ts";
import * as assistants from "./network/assistant-routing.ts";
import * as cancellation from "./network/cancellation.ts";
import { command } from "./network/command.ts";
import { crewDesk } from "./network/crew-desk.ts";
import { crewTeam } from "./network/crew-teams.ts";
import { DeliveryMemory } from "./network/delivery-memory.ts";
import * as pump from "./network/delivery-pump.ts";
import * as bridge from "./network/storage-bridge.ts";
import * as channelSends from "./storage/channel-sends.ts";
import * as crews from "./storage/crew-traffic.ts";
import * as direct from "./storage/direct-messages.ts";
import type { ChannelGroupInput } from "./storage/group-channels.ts";
import * as groups from "./storage/group-channels.ts";
import type { ChannelMemberView } from "./storage/group-wakes.ts";
import * as messages from "./storage/message-lookups.ts";

/**
 * The service through which people and agents message each other, ask each other to work and reach the conversations
 * of the engine host. It records every message and request, and checks every step against the actor registry.
 *
 * This class is the front door: each method names the room behind it. `storage/` works inside the serial writer of the
 * server database, which runs one communication command after the other. `conversations/` and `network/` work beside
 * the engine host, except that assistants, automations and outside connections send into conversations from within the
 * writer. `core/` is what all of them use.
 */
export class Collaboration {
  /**
   * The only field of the class. The core also gets this object when it is built, so the two refer
   * to each other: modules work on the core, and outside code gets at its state through the
   * getters here.
   */
  readonly #core: CollaborationCore;

  /** `source` is a handle of the server database, or the path of a file of this store's own. */
  constructor(
    source: ServerDatabaseHandle | string,
    actors: ActorStore,
    executionPort?: ExecutionPort,
    now: () => number = Date.now,
    admittedActor: (actorId: string) => boolean = () => true,
    executionStorage?: ExecutionStorage,
    resourceAccess: (context: ActorContext, ref: ConversationRef) => boolean = () => true,
    creationReceipts?: CreationReceipts,
    readConversationOwner?: ReadConversationOwner,
  ) {
    // `this` goes out before the constructor has ended, while `#core` is still undefined. A getter
    // such as `database` would throw if the core read it during its own construction, so the
    // callbacks below must not run until later. If the core throws, the caller has no service to
    // close, and the core itself has to give back what it took.
    this.#core = new CollaborationCore(this, {
      source,
      actors,
      port: executionPort,
      now,
      admittedActor,
      executionStorage,
      resourceAccess,
      creationReceipts,
      readConversationOwner,
      delivery: new DeliveryMemory(now),
      // Returns before the pass is over, so the core can neither wait for it nor learn of a
      // failure. Without the `catch`, a rejected pass would be an unhandled rejection, which by
      // default ends a Node process.
      startPass: () => {
        // The pass logs what it fails at, and the next tick tries again.
        this.pump().catch(() => {});
      },
      // Commands run against this object and not the core, so they use the same methods as a
      // direct caller. `this.database` is read when a command runs; reading it while the core is
      // being built would fail.
      runCommand: (request) => communicationCommand(this, this.database, request),
    });
  }

  /** Hands requests over every half second, until the service closes. */
  start(): void {
    pump.start(this.#core);
  }

  /**
   * The engine host must have stopped starting turns: a closed service refuses every input that a host asks about, and
   * a host may discard what was refused.
   */
  close(): Promise<void> {
    // May be called more than once. A database handle and an actor store that were passed in stay
    // open and usable, so whoever opened them still has to close them. Conversation checks answer
    // `false` from then on, and new grants on the conversations of this service are refused.
    return this.#core.close();
  }

  /**
   * Tells only whether the service has been closed, not whether it has an engine host. A service
   * without a host is available, yet its `execution` throws.
   */
  get available(): boolean {
    return !this.#core.closed;
  }

  // What the service stands on

  get database(): SqlDatabase {
    // Statements run directly on this handle pass by the access checks that the methods here lead
    // to. It is the same database that the input origins and the orchestration acknowledgements
    // below work on.
    return this.#core.database;
  }

  get outcome(): ServerDatabaseHandle["outcome"] {
    return this.#core.outcome;
  }

  /**
   * `false` when the service opened a file of its own from a path. Such a database may lack tables
   * that other stores add to the server database.
   */
  get managedStorage(): boolean {
    return this.#core.managedStorage;
  }

  get actors(): ActorStore {
    return this.#core.actors;
  }

  /**
   * Answers the clock itself and not a time, so a caller has to call the result. Code that writes
   * times beside the service should use it, or its times won't agree with a clock that was passed
   * to the constructor.
   */
  get now(): () => number {
    return this.#core.now;
  }

  get channels(): NativeChannels {
    return this.#core.channels;
  }

  get orchestration(): ThreadOrchestrationLedger {
    return this.#core.orchestration;
  }

  /**
   * The question to ask before `execution`, which throws a 409 `execution_unavailable` without a
   * port. This getter never throws for that reason, so it suits places where having no engine host
   * is normal.
   */
  get hasExecution(): boolean {
    return this.#core.port !== undefined;
  }

  get execution(): ExecutionPort {
    return this.#core.execution;
  }

  /**
   * Worked out anew at each read. Something that the engine host can't do is left out instead of
   * being `false`: a port without `setArchived` gives neither `archive` nor `unarchive`. Readers
   * must take a missing key for a no.
   */
  get capabilities(): CollaborationCapabilities {
    return capabilities(this.#core);
  }

  /**
   * The constructor's default admits every actor id, so a host that wants to bar some has to pass
   * its own check.
   */
  admittedActor(actorId: string): boolean {
    return this.#core.admittedActor(actorId);
  }

  // Parts that the host attaches

  /** Answers how to detach it again, as the other two do. */
  attachAssistantThreads(threads: AssistantThreads): () => void {
    // The first argument names the slot, the last is the error for a slot that is taken, even by
    // the same object. The answer empties the slot only while it still holds what this call put
    // there. Attach A, detach it, attach B and call A's function again: B stays.
    return this.#core.attach("assistantThreads", threads, "Thread command owner already attached");
  }

  attachPersonalAssistantHost(host: PersonalAssistantHost): () => void {
    return this.#core.attach("assistantHost", host, "Personal assistant Host already attached");
  }

  attachSpaces(spaces: CollaborationSpaces): () => void {
    return this.#core.attach("spaces", spaces, "Server spaces already attached");
  }

  /**
   * `undefined` before a part is attached and again after it is detached. Read it at each use,
   * since a kept reference may be to a part that has gone.
   */
  get spaces(): CollaborationSpaces | undefined {
    return this.#core.attached.spaces;
  }

  /** Crew rules stay for the life of the service. */
  attachCrew(contact: CrewContact, work: CrewWork): void {
    // The contact rules are asked before grants when one actor wants to message another. Their
    // `null` leaves the matter to grants, while `false` refuses even an actor who holds a
    // `message.send` grant.
    this.#core.attachCrew(contact, work);
  }

  /**
   * Throws a 503 `crew_unavailable` when no crew is attached, unlike `crewOwnsMessage` and
   * `crewOwnedMessages`, which have an answer for that case.
   */
  get crew(): CrewContact {
    return this.#core.crew;
  }

  get crewWork(): CrewWork {
    return this.#core.crewWork;
  }

  /**
   * Without a crew no message belongs to one, so the missing answer becomes `false`. This makes
   * the question fit for any service, with crews or without.
   */
  crewOwnsMessage(messageId: string): boolean {
    return this.#core.attached.crew?.work.ownsMessage(messageId) ?? false;
  }

  /** The same for many direct messages of one bot. */
  crewOwnedMessages(botId: string, messageIds: readonly string[]): ReadonlySet<string> {
    // Without a crew the answer is a new empty set, so callers can test for an id without checking
    // for `null` first.
    return this.#core.attached.crew?.work.ownedMessages(botId, messageIds) ?? new Set();
  }

  /** Whether the authority of an automation's run still holds. Without an answer none does. */
  get automationAuthorityAllowed(): ((delegationId: string) => boolean) | undefined {
    // Answers the function and not a verdict. The caller has to call it with the delegation's id,
    // and has to take `undefined` as a refusal.
    return this.#core.attached.automationAuthorityAllowed;
  }

  /**
   * Replaces an earlier function at once, without the check for a taken slot that the `attach`
   * methods have. There is no function to detach it either: assigning `undefined` takes it away.
   */
  set automationAuthorityAllowed(allowed: ((delegationId: string) => boolean) | undefined) {
    this.#core.attached.automationAuthorityAllowed = allowed;
  }

  // Commands, as they come in from clients and from an outside messaging service

  /**
   * Runs one communication command. Some of them are internal, and one of those answers a bearer token: whoever passes
   * on a client's call decides first which methods that client may name.
   */
  communicate(context: ActorContext, method: string, params: unknown = {}): Promise<unknown> {
    // Only parameters that are left out or `undefined` become an empty object. A `null` goes on as
    // `null`.
    return bridge.communicate(this.#core, context, method, params);
  }

  syncInbox(context: ActorContext, cursor?: string, limit = 50): Promise<unknown> {
    return bridge.syncInbox(this.#core, context, cursor, limit);
  }

  /** For the trusted connection to an outside messaging service only. */
  synchronizeChannels(request: ChannelSyncRequest): Promise<unknown> {
    // Takes no actor context, so the call itself doesn't say in whose name it comes. Whoever calls
    // it must have settled that before.
    return bridge.synchronizeChannels(this.#core, request);
  }

  /** Does something with conversations. The body names its action beside the action's own arguments. */
  command(context: ActorContext, body: unknown, submission?: CollaborationSubmission): Promise<unknown> {
    // The bare name is the imported function and not this method, which would need `this.`; so it
    // doesn't call itself. The same goes for `capabilities`, `crewTeam`, `crewDesk`,
    // `assistantThreadGuard` and `usageSubmission`.
    return command(this.#core, context, body, submission);
  }

  // Direct messages

  send(context: ActorContext, body: unknown, attachment?: ChannelAttachment, pass?: CrewPass): SendResult {
    // Answers synchronously, so a command can use the result within the transaction that it is in.
    // The attachment and the crew pass are arguments of their own beside the unchecked body, and
    // the calling code has to supply them on purpose.
    return direct.send(this.#core, context, body, attachment, pass);
  }

  /** Asks a session actor to work on messages that were sent before. */
  request(context: ActorContext, body: unknown): SendResult {
    return direct.request(this.#core, context, body);
  }

  openChannelDirect(context: ActorContext, targetActorId: unknown): ChannelSummary {
    return direct.openChannelDirect(this.#core, context, targetActorId);
  }

  /**
   * Both paging arguments are required, whereas `syncInbox` fills in a limit of 50. The position
   * is a number here and a string cursor there, so one can't be used for the other.
   */
  inbox(context: ActorContext, after: number, limit: number): InboxRow[] {
    return messages.inbox(this.#core, context, after, limit);
  }

  messages(context: ActorContext, peerActorId: string, after: number, limit: number): ActorMessageRow[] {
    return messages.messages(this.#core, context, peerActorId, after, limit);
  }

  read(context: ActorContext, messageId: string): void {
    messages.read(this.#core, context, messageId);
  }

  // Group channels

  /** `onCreated` runs in the transaction of a new group, and not when the key repeats an earlier creation. */
  createChannelGroup(
    context: ActorContext,
    title: unknown,
    members: unknown,
    key: unknown,
    onCreated?: (channelId: string, input: ChannelGroupInput) => void,
  ): ChannelSummary {
    // Since `onCreated` shares the transaction, what it writes to the database stands or falls
    // with the group. Anything it does elsewhere would not be undone by a rollback, so keep it to
    // database work.
    return groups.createChannelGroup(this.#core, context, title, members, key, onCreated);
  }

  renameChannelGroup(context: ActorContext, channelId: string, title: unknown, key: unknown): ChannelSummary {
    return groups.renameChannelGroup(this.#core, context, channelId, title, key);
  }

  /**
   * Adds and removes alike, depending on `present`. It names the member, whereas
   * `leaveChannelGroup` has no such argument and concerns the caller.
   */
  setChannelMember(context: ActorContext, channelId: string, actorId: unknown, present: unknown, key: unknown): void {
    groups.setChannelMember(this.#core, context, channelId, actorId, present, key);
  }

  leaveChannelGroup(context: ActorContext, channelId: string, key: unknown): void {
    groups.leaveChannelGroup(this.#core, context, channelId, key);
  }

  dissolveChannelGroup(
    context: ActorContext,
    channelId: string,
    expectedRevision: unknown,
    key: unknown,
  ): ChannelSummary {
    // The only one of these group methods that takes an expected revision, so its caller must have
    // read the channel before. The other changes need just their key.
    return groups.dissolveChannelGroup(this.#core, context, channelId, expectedRevision, key);
  }

  setChannelListHidden(context: ActorContext, channelId: string, hidden: unknown, key: unknown): ChannelSummary {
    return groups.setChannelListHidden(this.#core, context, channelId, hidden, key);
  }

  channelMembers(context: ActorContext, channelId: string): ChannelMemberView[] {
    return groups.channelMembers(this.#core, context, channelId);
  }

  sendChannel(
    context: ActorContext,
    channelId: string,
    key: unknown,
    content: unknown,
    replyTo?: unknown,
    wakeActorIds?: unknown,
    image?: ChannelImage,
    mentions?: unknown,
  ): ChannelMessageView {
    // The optional arguments go by position: a send with an image but nobody to wake has to pass
    // `undefined` for `wakeActorIds`. Unlike its neighbours `image` has a type, so it must have
    // been put into shape before this call.
    return channelSends.sendChannel(
      this.#core,
      context,
      channelId,
      key,
      content,
      replyTo,
      wakeActorIds,
      image,
      mentions,
    );
  }

  sendAttachment(
    context: ActorContext,
    channelId: string,
    key: unknown,
    attachment: unknown,
    caption?: unknown,
  ): ChannelMessageView {
    return channelSends.sendAttachment(this.#core, context, channelId, key, attachment, caption);
  }

  /**
   * Takes the channel and key that a send takes, so a caller whose answer got lost can ask what
   * became of it. `null` is a possible answer and needs handling.
   */
  channelDelivery(context: ActorContext, channelId: string, key: unknown): ChannelMessageView | null {
    return channelSends.channelDelivery(this.#core, context, channelId, key);
  }

  // Crews

  crewDispatch(context: ActorContext, body: unknown): { messageId: string; workId: string; work: unknown } {
    return crews.crewDispatch(this.#core, context, body);
  }

  crewMessage(context: ActorContext, body: unknown): { messageId: string } {
    return crews.crewMessage(this.#core, context, body);
  }

  /**
   * Answers by promise, like `crewDesk`, while `crewDispatch` and `crewMessage` answer at once.
   * Neither of the two belongs inside a synchronous transaction, which would be over before the
   * promise settles.
   */
  crewTeam(context: ActorContext, params: unknown): Promise<unknown> {
    return crewTeam(this.#core, context, params);
  }

  crewDesk(context: ActorContext, params: unknown): Promise<unknown> {
    return crewDesk(this.#core, context, params);
  }

  // Personal assistants

  personalAssistant(context: ActorContext, method: string, params: unknown = {}): Promise<unknown> {
    return assistants.personalAssistant(this.#core, context, method, params);
  }

  /**
   * Takes no actor context, and neither do `recordAssistantThreadAllocation` and
   * `assistantAdmissions`. They can't tell who asks, so code that would open them to clients has
   * to decide that first.
   */
  personalAssistantAssignments(after = ""): Promise<unknown> {
    return assistants.personalAssistantAssignments(this.#core, after);
  }

  provisionPersonalAssistant(context: ActorContext, botId?: string): Promise<unknown> {
    return assistants.provisionPersonalAssistant(this.#core, context, botId);
  }

  recordAssistantThreadAllocation(allocation: unknown): Promise<unknown> {
    return assistants.recordAssistantThreadAllocation(this.#core, allocation);
  }

  assistantAdmissions(): Promise<unknown> {
    return assistants.assistantAdmissions(this.#core);
  }

  /** Under which authority of its owner an assistant's profile works now. */
  assistantThreadGuard(
    context: ActorContext,
    profileId: string,
    revision?: number,
    epoch?: string,
  ): AssistantThreadGuard {
    return assistantThreadGuard(this.#core, context, profileId, revision, epoch);
  }

  /**
   * Answers synchronously, unlike the assistant methods that return promises, which lets it run
   * inside the serial writer.
   */
  sendAssistantThread(context: ActorContext, send: AssistantThreadSend): SendResult {
    return conversationSends.sendAssistantThread(this.#core, context, send);
  }

  // Execution requests and their delivery to the engine host

  /** Moves a session actor into an engine thread; `expectedEpoch` is that of its binding now, 0 without one. */
  bind(
    actorId: string,
    threadId: string,
    expectedEpoch: number,
    assertAdmission: () => void,
    changedBy = "local-operator",
  ): Promise<RunBinding> {
    // For an actor without a binding the caller passes 0, for one whose binding is at epoch 3 it
    // passes 3. A number read before somebody else moved the actor is out of date, and the
    // argument is there to show that. `assertAdmission` returns nothing, so it can refuse only by
    // throwing.
    return bindings.bind(this.#core, actorId, threadId, expectedEpoch, assertAdmission, changedBy);
  }

  /**
   * `null` for an actor without a binding, and also for an id that nobody has. It goes with 0 as
   * the `expectedEpoch` of `bind`.
   */
  binding(actorId: string): RunBinding | null {
    return bindings.binding(this.#core, actorId);
  }

  getRequest(context: ActorContext, requestId: string): ExecutionRequestView {
    return lookups.getRequest(this.#core, context, requestId);
  }

  /** For display only: `cancel` checks everything again. */
  canCancel(context: ActorContext, requestId: string): boolean {
    return cancellation.canCancel(this.#core, context, requestId);
  }

  cancel(context: ActorContext, requestId: string, assertAdmission: () => void): Promise<void> {
    return cancellation.cancel(this.#core, context, requestId, assertAdmission);
  }

  /**
   * Unlike the core's `startPass` callback, this hands the promise to the caller, who must deal
   * with a rejection.
   */
  pump(paced = false): Promise<void> {
    return pump.pump(this.#core, paced);
  }

  /** The engine's queue asks this just before it claims an input. */
  authorizeInput(
    threadId: string,
    clientId: string,
    mode: string,
    expectedTurnId?: string | null,
    serverId: string | undefined = this.#core.port?.serverId,
  ): boolean {
    // The default for `serverId` is worked out at each call and stays `undefined` without an
    // engine host. The answer is a boolean and not an exception, so a queue that ignored it would
    // claim a refused input.
    return authorization.authorizeInput(this.#core, threadId, clientId, mode, expectedTurnId, serverId);
  }

  inputMode(clientId: string): "queue" | "steer" | null {
    return authorization.inputMode(this.#core, clientId);
  }

  recordInputOrigin(threadId: string, inputId: string, origin: InputOrigin): void {
    // Gets the database alone and not the core, so neither the actor registry nor the closed state
    // has a part in it. The caller must already know that the origin is true.
    origins.recordInputOrigin(this.#core.database, threadId, inputId, origin);
  }

  inputOrigin(threadId: string, inputId: string): InputOrigin | null {
    return origins.inputOrigin(this.#core.database, threadId, inputId);
  }

  // Conversations of the engine host

  conversationAllowed(context: ActorContext, ref: ConversationRef, action: string): boolean {
    // Holds for the moment of the call only: the answer turns to `false` when the service closes.
    // Ask again before acting instead of keeping an earlier yes.
    return access.conversationAllowed(this.#core, context, ref, action);
  }

  reference(context: ActorContext, threadId: string): proxy.ConversationReference {
    return proxy.reference(this.#core, context, threadId);
  }

  servers(context: ActorContext): proxy.ServerList {
    return proxy.servers(this.#core, context);
  }

  projects(
    context: ActorContext,
    args: Record<string, unknown>,
    submission?: CollaborationSubmission,
  ): Promise<unknown> {
    return proxy.projects(this.#core, context, args, submission);
  }

  models(context: ActorContext, args: Record<string, unknown>, submission?: CollaborationSubmission): Promise<unknown> {
    return proxy.models(this.#core, context, args, submission);
  }

  discover(
    context: ActorContext,
    search: unknown,
    cursor: string | null,
    suggestions?: ConversationSuggestions,
  ): Promise<ConversationListing> {
    return proxy.discover(this.#core, context, search, cursor, suggestions);
  }

  discoverMetadata(context: ActorContext, options: MetadataDiscovery): Promise<ConversationListing> {
    return proxy.discoverMetadata(this.#core, context, options);
  }

  metadata(context: ActorContext, value: unknown): Promise<unknown> {
    return proxy.metadata(this.#core, context, value);
  }

  readConversation(
    context: ActorContext,
    value: unknown,
    cursor: string | null = null,
    bounded = false,
    tail?: number,
  ): Promise<proxy.ConversationRead> {
    // The optional arguments go by position, so a caller that wants only a tail of 20 still has to
    // write `null, false, 20`.
    return proxy.readConversation(this.#core, context, value, cursor, bounded, tail);
  }

  executionOptions(
    context: ActorContext,
    args: Record<string, unknown>,
    submission?: CollaborationSubmission,
  ): Promise<unknown> {
    return proxy.executionOptions(this.#core, context, args, submission);
  }

  setConversationArchived(
    context: ActorContext,
    action: "archive" | "unarchive",
    args: Record<string, unknown>,
    submission?: CollaborationSubmission,
  ): Promise<unknown> {
    // One method for both directions, as the port has one `setArchived` for both. Without that
    // port method the capabilities name neither.
    return proxy.setConversationArchived(this.#core, context, action, args, submission);
  }

  createConversation(
    context: ActorContext,
    body: Record<string, unknown>,
    submission?: CollaborationSubmission,
  ): Promise<ConversationCreationResult> {
    return creation.createConversation(this.#core, context, body, submission);
  }

  lookupCreation(context: ActorContext, args: Record<string, unknown>): Promise<creation.CreationLookup> {
    return creation.lookupCreation(this.#core, context, args);
  }

  /**
   * Sends into a conversation and asks for a turn there. `source` is the conversation that writes, `delegationId` the
   * authority under which an agent or automation does, whose budget the send uses unless `countBudget` is false.
   */
  sendConversation(
    context: ActorContext,
    body: unknown,
    source: ConversationRef | null = null,
    delegationId: string | null = null,
    countBudget = true,
    automationRunKey?: string,
  ): SendResult {
    // Packs the positional arguments into one record with names. The defaults describe a send that
    // no conversation writes and no delegation covers; `countBudget` matters only together with a
    // `delegationId`, since the budget belongs to that authority. `automationRunKey` stays
    // `undefined` when it is left out.
    const sender = { source, delegationId, countBudget, automationRunKey };
    return conversationSends.sendConversation(this.#core, context, body, sender);
  }

  conversationDelivery(context: ActorContext, reference: unknown, requestId: string): ConversationDeliveryReceipt {
    return deliveries.conversationDelivery(this.#core, context, reference, requestId);
  }

  /**
   * Needs a receipt, so `conversationDelivery` comes first. The context is passed again because
   * having a receipt doesn't say who is asking now.
   */
  conversationDeliveryBinding(context: ActorContext, receipt: ConversationDeliveryReceipt): ExecutionBinding {
    return deliveries.conversationDeliveryBinding(this.#core, context, receipt);
  }

  /**
   * Asks by operation key where `conversationDelivery` asks by request id. It helps a caller that
   * still has its key but never got an answer with the request's id.
   */
  lookupConversation(context: ActorContext, reference: unknown, operationKey: string): ConversationLookup {
    return deliveries.lookupConversation(this.#core, context, reference, operationKey);
  }

  // Turns, and in whose name they run

  authorizeExecution(
    context: ActorContext,
    threadId: string,
    inputId: string,
    input: readonly unknown[] = [],
    serverId: string | undefined = access.serverOf(this.#core, threadId),
  ): void {
    // Without a `serverId` the server is looked up from the thread, unlike in `authorizeInput`,
    // which takes the id of the engine host. That default reads `threadId`, so the parameter must
    // stay behind it. Nothing is returned: a refusal can show only as an exception.
    executions.authorizeExecution(this.#core, context, threadId, inputId, input, serverId);
  }

  executionStarted(threadId: string, inputId: string, turnId?: string): void {
    executions.executionStarted(this.#core, threadId, inputId, turnId);
  }

  /**
   * Goes with `executionContinued`: this call names the turn that is left and the input that
   * carries on, the other names the same turn and, where it is known, the new one. `fromTurnId`
   * must be the same in both, since it is what they share.
   */
  executionContinuing(threadId: string, fromTurnId: string, inputId: string): void {
    executions.executionContinuing(this.#core, threadId, fromTurnId, inputId);
  }

  executionContinued(threadId: string, fromTurnId: string, turnId?: string): void {
    executions.executionContinued(this.#core, threadId, fromTurnId, turnId);
  }

  /**
   * Finds the origin by turn through the orchestration ledger, whereas `inputOrigin` finds it by
   * input. Both can answer `null`.
   */
  turnOrigin(threadId: string, turnId: string): InputOrigin | null {
    return this.#core.orchestration.turnOrigin(threadId, turnId);
  }

  /**
   * The return type has no `null`, so a missing delegation can't come back as a value. Where
   * having none is normal, `inputDelegation` fits better: it answers an id or `null`.
   */
  delegation(threadId: string, turnId: string, delegationId?: string): delegations.ConversationDelegation {
    return delegations.delegation(this.#core, threadId, turnId, delegationId);
  }

  inputDelegation(threadId: string, inputId: string, expectedTurnId?: string): string | null {
    return delegations.inputDelegation(this.#core, threadId, inputId, expectedTurnId);
  }

  executionSource(threadId: string, execution: Execution): delegations.ExecutionSource {
    return delegations.executionSource(this.#core, threadId, execution);
  }

  usageSubmission(threadId: string, inputId: string): UsageSubmission | null {
    return usageSubmission(this.#core, threadId, inputId);
  }

  modelExecutionAuthority(threadId: string, inputId: string): admissions.ModelExecutionAuthority {
    return admissions.modelExecutionAuthority(this.#core, threadId, inputId);
  }

  /**
   * The turn's id can be `null` even in a successful answer, so check it before passing it to
   * methods that need a turn.
   */
  admittedExecution(threadId: string, inputId: string): Promise<{ turnId: string | null }> {
    return admissions.admittedExecution(this.#core, threadId, inputId);
  }

  executionContext(threadId: string, execution: Execution): Promise<admissions.ExecutionContext> {
    return admissions.executionContext(this.#core, threadId, execution);
  }

  // What a turn does with other conversations

  tool(threadId: string, turnId: string, name: string, args: unknown, delegationId?: string): Promise<unknown> {
    // Has no actor context: the thread and turn say under whose authority the tool runs. They must
    // come from the turn that is really running and never from `args`, which the turn itself
    // supplies.
    return tools.tool(this.#core, threadId, turnId, name, args, delegationId);
  }

  referenceContext(context: ActorContext, input: readonly unknown[]): Promise<references.ReferenceContext | null> {
    return references.referenceContext(this.#core, context, input);
  }

  queuedReferenceContext(
    threadId: string,
    inputId: string,
    input: readonly unknown[],
  ): Promise<references.ReferenceContext | null> {
    // Does for a queued input what `referenceContext` does for a caller. No context is at hand
    // then, so the thread and input ids take its place.
    return references.queuedReferenceContext(this.#core, threadId, inputId, input);
  }

  orchestrationView(context: ActorContext, threadId: string, calls: unknown): views.OrchestrationView {
    return views.orchestrationView(this.#core, context, threadId, calls);
  }

  /**
   * Takes no context, unlike `orchestrationView`, so it can't check who asks. Check access to the
   * thread before showing the answer to anyone.
   */
  threadTopology(threadId: string): views.ThreadTopology | null {
    return views.threadTopology(this.#core, threadId);
  }

  // Threads that a turn spawns, and the notices they send back

  reserveSpawn(operationId: string, delegation: delegations.ConversationDelegation): void {
    // Returns nothing, so a spawn that the budget doesn't allow can be refused only by an
    // exception. The same `operationId` then leads to the settings in `prepareSpawn` and
    // `spawnPreparation`.
    budgets.reserveSpawn(this.#core, operationId, delegation);
  }

  spawnPreparation(operationId: string): unknown {
    return handoffs.spawnPreparation(this.#core, operationId);
  }

  /** Keeps the first settings of a spawn, and answers them. */
  prepareSpawn(operationId: string, settings: unknown): unknown {
    // Use the answer and not the argument. If a first call brings settings A and a repeated one
    // brings B, both answer A, so a retry spawns with the same settings as the first try.
    return handoffs.prepareSpawn(this.#core, operationId, settings);
  }

  authorizeChild(delegation: delegations.ConversationDelegation, childThreadId: string, inputId: string): void {
    handoffs.authorizeChild(this.#core, delegation, childThreadId, inputId);
  }

  notificationAuthority(batchId: string, authorityId: string): void {
    handoffs.notificationAuthority(this.#core, batchId, authorityId);
  }

  /**
   * Looks up by the batch id that `notificationAuthority` was given. A batch can be without a
   * delegation, and the answer is then `null`.
   */
  notificationDelegation(batchId: string): delegations.ConversationDelegation | null {
    return handoffs.notificationDelegation(this.#core, batchId);
  }

  /**
   * The three methods from here on keep a list in the database: this one puts an operation on it,
   * `pendingOrchestrationAcks` reads it and `acknowledgeOrchestration` settles an entry. They get
   * no core, so no actor is checked.
   */
  queueOrchestrationAck(operationId: string): void {
    acks.queueAck(this.#core.database, operationId);
  }

  pendingOrchestrationAcks(): string[] {
    return acks.pendingAcks(this.#core.database);
  }

  /**
   * Call this only after the work for the operation is done. Settled too early, an operation would
   * no longer be found among the pending ones if the process stopped in between.
   */
  acknowledgeOrchestration(operationId: string): void {
    acks.acknowledge(this.#core.database, operationId);
  }
}
