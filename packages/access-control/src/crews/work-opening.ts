import { randomUUID } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { changed } from "@quillmoor/sql/contract";
import { codedError } from "../ledger/fields.ts";
import { type CrewCore, denied, heldWork } from "./crew-core.ts";
import type { WorkRow } from "./crew-records.ts";

// How work begins and ends

/** How often bots may hand work on in one tree, at whatever depth. */
export const CREW_DISPATCH_BUDGET = 8;

/** People start new trees; a bot hands work on under work that it holds. */
export function open(
  core: CrewCore,
  context: ActorContext,
  assigneeId: string,
  messageId: string,
  parentWorkId?: unknown,
): string {
  const spaceId = core.contact.botSpace(assigneeId);
  if (spaceId === null) throw codedError("crew_assignee_not_bot", 400);
  const caller = core.actors.get(context.actorId);
  if (!caller) throw codedError("actor_authentication_required", 401);
  const parent = parentWorkId === undefined ? null : heldWork(core, context, parentWorkId);
  if (parent && parent.spaceId !== spaceId) throw denied();
  const isHuman = caller.kind === "human";
  if (isHuman && !core.isMember(spaceId, caller.id)) throw denied();
  if (!isHuman && !parent) throw codedError("crew_parent_required", 400);

  if (parent) spendDispatch(core, parent.rootId);
  const origin = isHuman ? "member" : "bot";
  return insertWork(core, { spaceId, assigneeId, requesterId: caller.id, parent, origin, messageId });
}

/** What a member writes to a bot of their space is work for it, unless the bot is their own: that line is private. */
export function openForDirect(core: CrewCore, context: ActorContext, targetActorId: string, messageId: string): void {
  if (!isCrewMessage(core, context, targetActorId) || isOwnAssistant(core, context, targetActorId)) return;
  openOnce(core, context, targetActorId, messageId);
}

/** Answers whether crew work took the message over. In a group, a bot's owner is a member like any other. */
export function openForGroupMention(
  core: CrewCore,
  context: ActorContext,
  targetActorId: string,
  messageId: string,
): boolean {
  if (!isCrewMessage(core, context, targetActorId)) return false;
  openOnce(core, context, targetActorId, messageId);
  return true;
}

/** Work that a bot takes up by itself. It answers for it to the owner of its space alone. */
export function start(core: CrewCore, { actorId }: ActorContext): string {
  const spaceId = core.contact.botSpace(actorId);
  if (spaceId === null) throw denied();
  return insertWork(core, {
    spaceId,
    assigneeId: actorId,
    requesterId: actorId,
    parent: null,
    origin: "routine",
    messageId: null,
  });
}

/** What was handed on under the work stays open. */
export function finish(core: CrewCore, context: ActorContext, workId: unknown): void {
  const { id } = heldWork(core, context, workId);
  core.sql("UPDATE crew_work SET state = 'closed', closed_at = ? WHERE id = ?").run(core.now(), id);
}

function isCrewMessage(core: CrewCore, context: ActorContext, targetActorId: string): boolean {
  const spaceId = core.contact.botSpace(targetActorId);
  return spaceId !== null && core.isHuman(context) && core.isMember(spaceId, context.actorId);
}

function isOwnAssistant(core: CrewCore, { actorId }: ActorContext, targetActorId: string): boolean {
  const own = core
    .sql("SELECT 1 FROM personal_assistants WHERE actor_id = ? AND owner_human_id = ? AND state = 'claimed'")
    .get(targetActorId, actorId);
  return own !== undefined;
}

/** One message may set several bots to work, each of them once. It has just arrived, so none has finished yet. */
function openOnce(core: CrewCore, context: ActorContext, assigneeId: string, messageId: string): void {
  const opened = core
    .sql("SELECT 1 FROM crew_work WHERE assignee_id = ? AND state = 'open' AND message_id = ?")
    .get(assigneeId, messageId);
  if (!opened) open(core, context, assigneeId, messageId);
}

function spendDispatch(core: CrewCore, rootId: string): void {
  const spent = core
    .sql("UPDATE crew_work SET dispatches = dispatches + 1 WHERE id = ? AND dispatches < ?")
    .run(rootId, CREW_DISPATCH_BUDGET);
  if (!changed(spent)) throw codedError("crew_budget_exhausted", 409);
}

interface NewWork extends Pick<WorkRow, "spaceId" | "assigneeId" | "requesterId" | "origin" | "messageId"> {
  readonly parent: WorkRow | null;
}

function insertWork(core: CrewCore, { parent, ...work }: NewWork): string {
  const id = randomUUID();
  core
    .sql(`
      INSERT INTO crew_work (id, space_id, assignee_id, requester_id, parent_id, root_id, origin, message_id, state,
        created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'open', ?)`)
    .run(
      id,
      work.spaceId,
      work.assigneeId,
      work.requesterId,
      parent?.id ?? null,
      parent?.rootId ?? id,
      work.origin,
      work.messageId,
      core.now(),
    );
  return id;
}
