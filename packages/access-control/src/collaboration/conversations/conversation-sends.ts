/*
 * Stores a message to a conversation together with the request that has a turn work on it, and the
 * origin that tells whose words they are. `sendConversation` checks rights and shapes the send,
 * then leaves it to `dedupe` whether `store` runs or an earlier result is given back.
 * `sendAssistantThread` wraps the same path for a bot: it sends in the person's name, then
 * replaces the origin with one that names the bot and authorizes the input, all in one
 * transaction.
 */
import {
  type ConversationRef,
  encodeConversationRef,
  parseConversationRef,
} from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { AssistantThreadSend } from "../../assistants/thread-core.ts";
import { CollaborationError, fields, MAX_CONTENT, text } from "../../ledger/fields.ts";
import { type InputOrigin, inputIdOf, originWith, recordInputOrigin } from "../../ledger/input-origins.ts";
import { insertActorMessage, insertExecutionRequest } from "../../ledger/ledger-writes.ts";
import type { ExecutionIntent, SendResult } from "../../ledger/sends.ts";
import { conversation, conversationAllowed, parseConversation } from "../core/access.ts";
import { assistantThreadGuard } from "../core/assistant-line.ts";
import type { CollaborationCore } from "../core/core.ts";
import { executionIntent } from "../core/execution-requests.ts";
import { dedupe } from "../core/send-keys.ts";
import { consumeToolBudget } from "./delegation-budgets.ts";
import { AUTHORITY_MS, authorizeExecution } from "./execution-authority.ts";

const SEND_FIELDS = ["reference", "content", "idempotencyKey", "execution"];

/** Who writes into a conversation, when it isn't a person by their own hand. */
interface ConversationSender {
  /** The conversation that writes. */
  readonly source?: ConversationRef | null;
  /** The authority under which an agent or an automation writes. */
  readonly delegationId?: string | null;
  /** Whether the send uses the authority's budget. */
  readonly countBudget?: boolean;
  /**
   * The run that makes the send. It enters the digest and becomes the origin's operation id.
   */
  readonly automationRunKey?: string | undefined;
}

/** Records a message to a conversation, with the request that a turn works on it there. */
export function sendConversation(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
  { source = null, delegationId = null, countBudget = true, automationRunKey }: ConversationSender = {},
): SendResult {
  const submitted = fields(body, SEND_FIELDS);
  const ref = conversation(core, context, submitted.reference, "message.send");
  const content = text(submitted.content, MAX_CONTENT);
  const intent = submitted.execution === undefined ? QUEUE : executionIntent(submitted.execution);
  // Writing and setting to work are separate rights. A send without `execution` needs
  // "execution.queue" on top of "message.send".
  conversation(core, context, ref, `execution.${intent.mode}`);
  const target = encodeConversationRef(ref);
  // Parsed even though it is typed as a reference: the digest and the comparison below need the
  // members in one fixed form.
  const from = source && parseConversation(source);
  if (from && encodeConversationRef(from) === target) throw new CollaborationError(409, "self_delivery_denied");

  const send = { ref, target, content, intent, source: from, delegationId, automationRunKey };
  // The order and form of these members are bound to digests already stored. If they changed, a
  // repeat of an old send would look like another send under a used key.
  const payload = ["conversation", ref, content, intent, from, delegationId];
  // A seventh member only where there is a run: the digests of all other sends stay as they are.
  if (automationRunKey !== undefined) payload.push(automationRunKey);
  // The budget is drawn on inside the callback, so a repeat costs nothing and writes no second
  // message.
  return dedupe(core, context, submitted.idempotencyKey, payload, () => {
    if (delegationId !== null && countBudget) consumeToolBudget(core, delegationId);
    return store(core, context, send);
  });
}

/**
 * Goes into the digest as {"mode":"queue"} when the caller names no execution.
 */
const QUEUE: ExecutionIntent = { mode: "queue" };

interface ConversationSend {
  readonly ref: ConversationRef;
  /** The reference as text. */
  readonly target: string;
  readonly content: string;
  readonly intent: ExecutionIntent;
  readonly source: ConversationRef | null;
  readonly delegationId: string | null;
  readonly automationRunKey: string | undefined;
}

/**
 * The order follows the ids: the request needs the message's id, the input's id comes from the
 * request's, and the origin is kept under the input's. All three carry the same time.
 */
function store(core: CollaborationCore, context: ActorContext, send: ConversationSend) {
  const { ref, target, intent, source, delegationId } = send;
  const createdAt = core.now();
  const messageId = insertActorMessage(core.database, {
    channelId: target,
    authorId: context.actorId,
    targetId: target,
    targetKind: "conversation",
    content: send.content,
    createdAt,
    serverId: ref.serverId,
    sourceRef: source && encodeConversationRef(source),
    delegationId,
  });
  const requestId = insertExecutionRequest(
    core.database,
    {
      requesterId: context.actorId,
      requesterGeneration: context.generation,
      targetId: target,
      targetGeneration: 0,
      bindingEpoch: 0,
      threadId: ref.threadId,
      mode: intent.mode,
      expectedTurnId: intent.mode === "steer" ? intent.expectedTurnId : null,
      createdAt,
      targetKind: "conversation",
      hostId: null,
      serverId: ref.serverId,
      credentialId: context.credentialId,
      expiresAt: context.expiresAt,
    },
    [messageId],
  );
  const inputId = inputIdOf(requestId);
  recordInputOrigin(core.database, ref.threadId, inputId, originOfSend(core, context, inputId, send, createdAt));
  core.audit("conversation.send", context.actorId, target, { messageId, requestId, source, delegationId });
  return { messageId, requestId };
}

/** What another conversation or a bot writes counts as nobody's own words, though somebody may have let it. */
function originOfSend(
  core: CollaborationCore,
  { actorId, generation }: ActorContext,
  inputId: string,
  { source, delegationId, automationRunKey }: ConversationSend,
  createdAtMs: number,
): InputOrigin {
  // A run decides the kind but not the author. A person's run is "system" with that person as
  // author; a run that writes from another conversation is "system" as well, but has no author.
  const isRun = automationRunKey !== undefined;
  const isAutomated = source !== null || core.actors.get(actorId)?.kind === "session";
  const sender = isAutomated ? "agent" : "user";
  return originWith({
    kind: isRun ? "system" : sender,
    clientMessageId: inputId,
    authorActorId: isAutomated ? null : actorId,
    delegatorActorId: delegationId === null ? null : actorId,
    delegationId,
    senderConversation: source,
    operationId: automationRunKey ?? null,
    delegationRevision: generation,
    usageSourceKind: isRun || isAutomated ? "system" : "human",
    createdAtMs,
  });
}

/** Sends into a thread that a person opened to their assistant, in that person's name. */
export function sendAssistantThread(
  core: CollaborationCore,
  context: ActorContext,
  send: AssistantThreadSend,
): SendResult {
  // Everything below stands or falls together: if the authorization fails, no message or request
  // is left behind.
  return core.database.transaction(() => {
    const { id, profile, revision, epoch, reference, content, execution } = send;
    const guard = assistantThreadGuard(core, context, profile, revision, epoch);
    const source = parseConversationRef(guard.profile.source);
    // The profile alone isn't enough. The person must still hold the right to delegate from its
    // source conversation, and a source that doesn't parse counts as a revoked grant.
    if (!source || !conversationAllowed(core, guard.context, source, "execution.delegate")) {
      throw new CollaborationError(403, "assistant_thread_grant_revoked");
    }
    // Comes before the send and so before the key is looked up: once the person has written there,
    // even a repeat of an earlier operation is refused.
    if (core.orchestration.relation(reference.threadId)?.hasDirectUserInput) {
      throw new CollaborationError(409, "assistant_thread_user_control");
    }

    const { actorId, generation } = guard.context;
    const createdAtMs = core.now();
    // The earlier end counts. If AUTHORITY_MS were 500, a send at 1,000 by a bot whose context
    // ends at 1,200 would expire at 1,200 and not at 1,500.
    const expiresAt = Math.min(context.expiresAt, createdAtMs + AUTHORITY_MS);
    // The send is checked against the person's rights, not the bot's, and isn't tied to a
    // credential.
    const human = { actorId, generation, credentialId: null, expiresAt };
    // The prefix turns "operation-1" into "assistant:operation-1", apart from a key "operation-1"
    // that the person uses for a send of their own.
    const body = { reference, content, idempotencyKey: `assistant:${id}`, execution };
    // With no sender given, the origin stored in here calls the words the person's own. The one
    // built below has to replace it under the same input id. A repeat passes through here as well
    // and gets the first request's id back.
    const result = sendConversation(core, human, body);

    const inputId = inputIdOf(result.requestId!);
    const origin = originWith({
      kind: "agent",
      clientMessageId: inputId,
      authorActorId: context.actorId,
      delegatorActorId: actorId,
      operationId: id,
      delegationRevision: generation,
      usageSourceKind: "system",
      createdAtMs,
      assistantGrant: { actor: context, profile, revision, epoch },
    });
    // Before the authorization, which takes an input without a grant for the person's own.
    recordInputOrigin(core.database, reference.threadId, inputId, origin);
    authorizeExecution(core, human, reference.threadId, inputId, [], reference.serverId);
    return result;
  });
}
