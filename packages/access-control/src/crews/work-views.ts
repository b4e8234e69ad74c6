import type { ActorContext } from "@quillmoor/identity-core/types";
import { type CrewCore, denied, namedWork, SELECT_WORK, storedWork } from "./crew-core.ts";
import type { CrewInboxItem, CrewWorkView, WorkRow } from "./crew-records.ts";
import { chain } from "./work-chain.ts";
import { NO_ANSWER } from "./work-messages.ts";
import { CREW_DISPATCH_BUDGET } from "./work-opening.ts";

// What people and bots see of work

/** How long closed work stays in the inbox. */
const RECENT_MS = 7 * 86_400_000;
const INBOX_SIZE = 100;

export function view(core: CrewCore, context: ActorContext, workId: unknown): CrewWorkView {
  const seen = viewFor(core, context.actorId, namedWork(core, workId));
  if (!seen) throw denied();
  return seen;
}

/** What the caller has to do. */
export function list(core: CrewCore, { actorId }: ActorContext): CrewWorkView[] {
  return core
    .sql<WorkRow>(`
      ${SELECT_WORK} FROM crew_work AS work
      WHERE work.assignee_id = ? AND work.state = 'open'
      ORDER BY work.created_at, work.id`)
    .all(actorId)
    .filter((work) => core.isMember(work.spaceId, actorId))
    .flatMap((work) => viewFor(core, actorId, work) ?? []);
}

/** The work that concerns a person, with what waits for their answer in front. */
export function inbox(core: CrewCore, context: ActorContext): CrewInboxItem[] {
  if (!core.isHuman(context)) throw denied();
  return core
    .sql<InboxRow>(SELECT_INBOX)
    .all(context.actorId, core.now() - RECENT_MS)
    .flatMap((row) => inboxItem(core, context.actorId, row))
    .sort((a, b) => Number(b.waiting !== null) - Number(a.waiting !== null) || b.updatedAt - a.updatedAt);
}

/** Null for whom the work doesn't concern. Who asked for it sees it even after leaving the space. */
function viewFor(core: CrewCore, viewerId: string, work: WorkRow): CrewWorkView | null {
  const answersTo = chain(core, work);
  const isParty = viewerId === work.assigneeId || viewerId === work.requesterId;
  if (!isParty && !answersTo.includes(viewerId)) return null;
  return {
    id: work.id,
    state: work.state,
    origin: work.origin,
    assigneeId: work.assigneeId,
    requesterId: work.requesterId,
    parentId: work.parentId,
    rootId: work.rootId,
    messageId: work.messageId,
    chain: answersTo.map((actorId) => core.person(actorId)),
    budget: { used: storedWork(core, work.rootId)?.dispatches ?? 0, limit: CREW_DISPATCH_BUDGET },
    assignee: core.person(work.assigneeId),
    ...(isParty ? opening(core, work) : { request: null, attachment: null }),
    openChildren: openChildren(core, work),
  };
}

function opening(core: CrewCore, { messageId }: WorkRow): Pick<CrewWorkView, "request" | "attachment"> {
  const message = core.sql<{ content: string }>("SELECT content FROM actor_messages WHERE id = ?").get(messageId);
  const attachment = core
    .sql<NonNullable<CrewWorkView["attachment"]>>(
      "SELECT name, mime AS type, length(bytes) AS size FROM actor_channel_attachments WHERE message_id = ?",
    )
    .get(messageId);
  return { request: message?.content ?? null, attachment: attachment ?? null };
}

function openChildren(core: CrewCore, { id, rootId }: WorkRow): number {
  // Children share the root of their parent, and only the root has an index.
  const { count } = core
    .sql<{ count: number }>(
      "SELECT count(*) AS count FROM crew_work WHERE root_id = ? AND parent_id = ? AND state = 'open'",
    )
    .get(rootId, id)!;
  return count;
}

interface InboxRow extends WorkRow {
  /** The latest question that waits for the reader; null without one. */
  readonly askedBy: string | null;
  readonly question: string;
  readonly askedAt: number;
}

/**
 * Work that waits for an answer comes before the cut, however old it is. Where rows are grouped by a maximum, SQLite
 * takes the other columns from the row that has it.
 */
const SELECT_INBOX = `
  WITH
    place AS (SELECT space_id AS id FROM collaboration_space_members WHERE actor_id = ?1),
    own_place AS (SELECT id FROM collaboration_spaces WHERE owner_actor_id = ?1),
    filed AS (SELECT DISTINCT work_id FROM crew_messages WHERE recipient_id = ?1),
    waiting AS (
      SELECT question.work_id, max(question.seq), message.author_id, message.content, message.created_at
      FROM crew_messages AS question
      CROSS JOIN crew_work AS asking ON asking.id = question.work_id AND asking.state = 'open'
      CROSS JOIN actor_messages AS message ON message.id = question.message_id
      WHERE question.recipient_id = ?1 AND question.asks = 1 AND ${NO_ANSWER}
      GROUP BY question.work_id)
  ${SELECT_WORK}, waiting.author_id AS askedBy, waiting.content AS question, waiting.created_at AS askedAt
  FROM crew_work AS work
  LEFT JOIN waiting ON waiting.work_id = work.id
  WHERE (work.state = 'open' OR work.closed_at >= ?2)
    AND work.space_id IN place
    AND (work.requester_id = ?1 OR work.space_id IN own_place OR work.id IN filed)
  ORDER BY waiting.author_id IS NULL, coalesce(work.closed_at, work.created_at) DESC
  LIMIT ${INBOX_SIZE}`;

function inboxItem(core: CrewCore, viewerId: string, row: InboxRow): CrewInboxItem | [] {
  const work = viewFor(core, viewerId, row);
  if (!work) return [];
  const waiting =
    row.askedBy === null ? null : { from: core.person(row.askedBy), content: row.question, at: row.askedAt };
  return { work, waiting, updatedAt: Math.max(row.closedAt ?? 0, row.createdAt, waiting?.at ?? 0) };
}
