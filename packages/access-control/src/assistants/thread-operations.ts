/*
 * Carries an assistant's thread requests from acceptance to their final state. `accept` stores a
 * row, `send` passes its content to the collaboration service, `delivery` looks that send up, and
 * `finish` writes the outcome. The rows in the database are the only state between these calls, so
 * an operation must be accepted before the others can find it. Access goes by the bot and epoch of
 * the caller's read authority, which hides rows of another bot or epoch.
 */
import { parseConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { canonicalDigest } from "@quillmoor/encoding/canonical-digest";
import { randomUUID } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ExecutionIntent, SendResult } from "../ledger/sends.ts";
import type { AssistantReadAuthority } from "./assistant-records.ts";
import {
  type AssistantThreadCore,
  fail,
  invalidArgument,
  jsonText,
  type Params,
  type ThreadOperationRow,
  threadRecord,
  threadText,
} from "./thread-core.ts";
import { guard } from "./thread-profiles.ts";

/** The calling assistant's operation. Those of an earlier epoch are out of its sight. */
export function own(core: AssistantThreadCore, context: ActorContext, id: unknown): ThreadOperationRow {
  return owned(core, core.assistants.readAuthority(context), threadText(id));
}

/** Records what the assistant asks for, once per key. */
export function accept(core: AssistantThreadCore, context: ActorContext, params: Params): ThreadOperationRow {
  const authority = core.assistants.readAuthority(context);
  const { botId } = authority.binding;
  const key = threadText(params.key, 128);
  const command = threadText(params.command);
  const args = threadRecord(params.args);
  // Undefined and null become the same value, so leaving `workId` out on a retry does not change
  // the fingerprint.
  const workId = params.workId === undefined || params.workId === null ? null : threadText(params.workId);
  const fingerprint = canonicalDigest([command, args, workId]);

  // The lookup precedes the profile guard, so a retry gets its stored row back whatever state that
  // has reached. For example, key "k" with the same command, args and work id returns the first
  // row; with other args it fails with 409.
  const earlier = core
    .sql<ThreadOperationRow>(
      "SELECT * FROM assistant_thread_operations WHERE bot_id = ? AND epoch = ? AND request_key = ?",
    )
    .get(botId, authority.epoch, key);
  if (earlier) return earlier.fingerprint === fingerprint ? earlier : fail("assistant_thread_key_reused", 409);

  // A "tell" names a thread, and its profile comes from the start that made it. Any other command
  // names its profile in `args.profile`.
  const { profile } =
    command === "tell" ? guardOfStart(core, context, authority, args) : guardOfProfile(core, context, args);
  // This id also identifies the send: `delivery` looks it up under `assistant:` followed by the
  // id.
  const id = randomUUID();
  core
    .sql(`
      INSERT INTO assistant_thread_operations (id, bot_id, epoch, request_key, fingerprint, command, args, work_id,
        profile_id, profile_revision, state, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'accepted', ?)`)
    .run(
      id,
      botId,
      authority.epoch,
      key,
      fingerprint,
      command,
      jsonText(args),
      workId,
      profile.id,
      profile.revision,
      core.service.now(),
    );
  core.audit(command, context.actorId, id);
  // Reading the row back gives the columns that the insert left out, such as `reference` and
  // `result`.
  return owned(core, authority, id);
}

/** A thread is told something under the profile that started it, and only while that is as it was then. */
function guardOfStart(
  core: AssistantThreadCore,
  context: ActorContext,
  authority: AssistantReadAuthority,
  args: Params,
) {
  // A start that is merely accepted, or was rejected, gives no right to tell its thread anything.
  // The stored revision goes along to `guard`, whereas `guardOfProfile` passes none.
  const start = startsOf(core, authority, args.reference).find(({ state }) => state === "submitted") ?? fail();
  return guard(core, context, start.profile_id, start.profile_revision);
}

function guardOfProfile(core: AssistantThreadCore, context: ActorContext, args: Params) {
  return guard(core, context, threadText(args.profile, 80));
}

/** Sends what was accepted into its thread, as the owner's input. The caller repeats it, so that nothing slips in. */
export function send(core: AssistantThreadCore, context: ActorContext, params: Params): SendResult {
  const operation = own(core, context, params.id);
  const args: Params = JSON.parse(operation.args);
  // The row's own reference wins: for a start it is there once `recordAllocation` or `finish` has
  // written it. A "tell" carries its thread in the args.
  const reference = parseConversationRef(operation.reference ?? args.reference);
  const given = params.reference as Params | null | undefined;
  const content = args.prompt ?? args.message;
  // Every part must equal the stored operation: if the row holds revision 3 and the caller repeats
  // 4, the send fails with 409. An unparsable reference fails the same way.
  const isAccepted =
    reference !== null &&
    given?.serverId === reference.serverId &&
    given.threadId === reference.threadId &&
    params.profile === operation.profile_id &&
    params.revision === operation.profile_revision &&
    params.epoch === operation.epoch &&
    params.content === content;
  if (!isAccepted) fail("assistant_thread_operation_changed", 409);
  // What goes out is built from the stored row, not from the caller's params.
  return core.service.sendAssistantThread(context, {
    id: operation.id,
    profile: operation.profile_id,
    revision: operation.profile_revision,
    epoch: operation.epoch,
    reference,
    content: content as string,
    execution: execution(args),
  });
}

function execution(args: Params): ExecutionIntent {
  // Anything but "steer" is queued. Steering needs the turn it is meant for; without a valid
  // `expectedTurnId` it fails as an invalid argument.
  if (args.delivery !== "steer") return { mode: "queue" };
  return { mode: "steer", expectedTurnId: threadText(args.expectedTurnId) };
}

/** How the operation's send stands, as its owner sees it. */
export function delivery(core: AssistantThreadCore, context: ActorContext, params: Params) {
  // The authority is kept, rather than calling `own`, because its owner context is needed for the
  // lookups below.
  const authority = core.assistants.readAuthority(context);
  const operation = owned(core, authority, threadText(params.id));
  const reference = operation.reference ?? (JSON.parse(operation.args) as Params).reference;
  // A start whose thread is not recorded yet has nothing to look up, and that is an answer, not an
  // error.
  if (!reference) return { found: false };
  const owner = authority.context;
  const lookup = core.service.lookupConversation(owner, reference, `assistant:${operation.id}`);
  // The binding is added on request only, and only for a send that was found, as it is derived
  // from the receipt.
  if (params.native !== true || !lookup.found) return lookup;
  return { ...lookup, nativeBinding: core.service.conversationDeliveryBinding(owner, lookup.receipt) };
}

/** The threads that the assistant started; one more than `limit` tells that there are others. */
export function list(core: AssistantThreadCore, context: ActorContext, { after, limit }: Params) {
  const { binding, epoch } = core.assistants.readAuthority(context);
  if (!isWholeNumber(limit)) invalidArgument();
  // Pages go by id, not by time of creation: the last id of one page is the `after` of the next. A
  // limit of 20 fetches up to 21 rows, and the extra one shows that more follow.
  return core
    .sql<Pick<ThreadOperationRow, "id" | "reference" | "work_id" | "state" | "result">>(`
      SELECT id, reference, work_id, state, result FROM assistant_thread_operations
      WHERE bot_id = ? AND epoch = ? AND command = 'start' AND id > ? ORDER BY id LIMIT ?`)
    .all(binding.botId, epoch, typeof after === "string" ? after : "", limit + 1);
}

export function target(core: AssistantThreadCore, context: ActorContext, params: Params): ThreadOperationRow {
  // Takes the first matching start in whatever state, unlike `guardOfStart`, which insists on a
  // submitted one. No match is a denial.
  return startsOf(core, core.assistants.readAuthority(context), params.reference)[0] ?? fail();
}

/** Writes how far the operation got, until that is final. */
export function finish(core: AssistantThreadCore, context: ActorContext, params: Params): ThreadOperationRow {
  const operation = own(core, context, params.id);
  // A late or repeated report cannot overwrite a final state; the caller gets the row as it
  // stands.
  if (operation.state === "submitted" || operation.state === "rejected") return operation;
  // A report without a reference keeps the stored one, so it does not detach the operation from
  // its thread.
  const reference = params.reference ?? operation.reference;
  core
    .sql("UPDATE assistant_thread_operations SET state = ?, reference = ?, result = ? WHERE id = ?")
    .run(
      threadText(params.state),
      reference === null ? null : threadText(reference, 2048),
      jsonText(params.result ?? null),
      operation.id,
    );
  return own(core, context, operation.id);
}

function owned(core: AssistantThreadCore, authority: AssistantReadAuthority, id: string): ThreadOperationRow {
  // An unknown id, another assistant's and one of an earlier epoch all get the same denial, so the
  // caller cannot tell them apart.
  return (
    core
      .sql<ThreadOperationRow>("SELECT * FROM assistant_thread_operations WHERE id = ? AND bot_id = ? AND epoch = ?")
      .get(id, authority.binding.botId, authority.epoch) ?? fail()
  );
}

/** The starts of this epoch whose thread the reference names. */
function startsOf(
  core: AssistantThreadCore,
  authority: AssistantReadAuthority,
  reference: unknown,
): ThreadOperationRow[] {
  // A reference that is no string names no thread; callers turn the empty list into a denial.
  // Strings are matched as stored text, without parsing.
  if (typeof reference !== "string") return [];
  return core
    .sql<ThreadOperationRow>(`
      SELECT * FROM assistant_thread_operations
      WHERE bot_id = ? AND epoch = ? AND reference = ? AND command = 'start'`)
    .all(authority.binding.botId, authority.epoch, reference);
}
