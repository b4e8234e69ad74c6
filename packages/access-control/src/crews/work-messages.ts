import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { invalidInput } from "../ledger/fields.ts";
import { type CrewCore, denied, holds, namedWork } from "./crew-core.ts";
import type { CrewReply, CrewRoute, WorkRow } from "./crew-records.ts";
import { ancestors, chain } from "./work-chain.ts";

// What is said under open work

const REPLIES_PAGE = 50;
const MAX_ANCESTORS = 64;

/** Lets one message through whatever the sender's phonebook says, and tells under which work its reader finds it. */
export function route(core: CrewCore, context: ActorContext, workId: unknown, targetActorId: string): CrewRoute {
  const work = namedWork(core, workId);
  return {
    pass: { allows: (actorId, action) => actorId === targetActorId && action === "message.send" },
    recipientWorkId: recipientWork(core, context, work, targetActorId),
  };
}

function recipientWork(core: CrewCore, context: ActorContext, work: WorkRow, targetActorId: string): string | null {
  if (holds(core, context, work)) {
    if (!chain(core, work).includes(targetActorId)) throw denied();
    return core.person(targetActorId).kind === "human" ? work.id : openWorkAbove(core, work, targetActorId);
  }
  const answersAssignee =
    work.state === "open" &&
    work.requesterId === context.actorId &&
    work.assigneeId === targetActorId &&
    core.isMember(work.spaceId, context.actorId) &&
    core.isMember(work.spaceId, targetActorId);
  if (!answersAssignee) throw denied();
  return work.id;
}

/** A bot reads the message under its own work in the tree, the nearest one, if that is still open. */
function openWorkAbove(core: CrewCore, work: WorkRow, assigneeId: string): string | null {
  const above = ancestors(core, work)
    .slice(0, MAX_ANCESTORS)
    .find((ancestor) => ancestor.assigneeId === assigneeId);
  return above?.state === "open" ? above.id : null;
}

/** A message is filed once, however often its sender repeats it. */
export function file(
  core: CrewCore,
  messageId: string,
  recipientId: string,
  workId: string,
  fromWorkId: string,
  asks = false,
  answers: string | null = null,
): void {
  core
    .sql(`
      INSERT INTO crew_messages (message_id, recipient_id, work_id, from_work_id, created_at, asks, answers)
      VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (message_id) DO NOTHING`)
    .run(messageId, recipientId, workId, fromWorkId, core.now(), asks ? 1 : 0, answers);
}

/**
 * Takes what a person writes to a bot as the answer to its question: the one that the message replies to, or else the
 * latest. Answers whether there was one.
 */
export function answerOpenQuestion(
  core: CrewCore,
  context: ActorContext,
  botId: string,
  messageId: string,
  replyTo: string | null,
): boolean {
  if (!core.isHuman(context) || core.contact.botSpace(botId) === null) return false;
  const named = core.sql<OpenQuestion>(`${SELECT_OPEN_QUESTIONS} AND question.message_id = ?3`);
  const latest = core.sql<OpenQuestion>(`
    ${SELECT_OPEN_QUESTIONS} AND question.seq > ${BEFORE_OPEN_WORK} ORDER BY question.seq DESC LIMIT 1`);
  const question =
    (replyTo === null ? undefined : named.get(context.actorId, botId, replyTo)) ?? latest.get(context.actorId, botId);
  if (!question || !core.isMember(question.spaceId, context.actorId)) return false;
  file(core, messageId, botId, question.workId, question.workId, false, question.messageId);
  return true;
}

interface OpenQuestion {
  readonly messageId: string;
  readonly workId: string;
  readonly spaceId: string;
}

/** Answers are filed for who asked, after the question: what leads to them without an index of their own. */
export const NO_ANSWER = `
  NOT EXISTS (
    SELECT 1 FROM crew_messages AS answer
    WHERE answer.recipient_id = message.author_id AND answer.seq > question.seq
      AND answer.answers = question.message_id)`;

/** What a bot asks a person under its open work. */
const SELECT_OPEN_QUESTIONS = `
  SELECT question.message_id AS messageId, work.id AS workId, work.space_id AS spaceId
  FROM crew_messages AS question
  CROSS JOIN crew_work AS work ON work.id = question.work_id
  CROSS JOIN actor_messages AS message ON message.id = question.message_id
  WHERE question.recipient_id = ?1 AND question.asks = 1
    AND work.assignee_id = ?2 AND work.state = 'open' AND message.author_id = work.assignee_id AND ${NO_ANSWER}`;

/**
 * The last filing for the person from before the bot's open work, so that years of closed work cost a message nothing.
 * The order in which messages and works were stored tells, and no time: clocks are put back. Routine work has no
 * message, so the latest work before it that has one counts.
 */
const BEFORE_OPEN_WORK = `
  coalesce((
    SELECT filing.seq
    FROM crew_messages AS filing CROSS JOIN actor_messages AS message ON message.id = filing.message_id
    WHERE filing.recipient_id = ?1 AND message.seq < (
      SELECT opening.seq
      FROM crew_work AS work CROSS JOIN actor_messages AS opening ON opening.id = work.message_id
      WHERE work.rowid <= coalesce((SELECT min(rowid) FROM crew_work WHERE assignee_id = ?2 AND state = 'open'), 9e15)
      ORDER BY work.rowid DESC LIMIT 1)
    ORDER BY filing.seq DESC LIMIT 1), 0)`;

/** What was filed for the caller after a place in the filing order. */
export function replies(core: CrewCore, { actorId }: ActorContext, after: unknown): CrewReply[] {
  if (!isWholeNumber(after)) invalidInput();
  return core
    .sql<Omit<CrewReply, "from"> & { readonly authorId: string }>(`
      SELECT filing.seq, filing.message_id AS messageId, work.id AS workId, work.requester_id AS requesterId,
        work.state, filing.from_work_id AS fromWorkId, message.content, message.author_id AS authorId
      FROM crew_messages AS filing
      CROSS JOIN crew_work AS work ON work.id = filing.work_id
      CROSS JOIN actor_messages AS message ON message.id = filing.message_id
      WHERE filing.recipient_id = ? AND filing.seq > ?
      ORDER BY filing.seq LIMIT ${REPLIES_PAGE}`)
    .all(actorId, after)
    .map(({ authorId, ...reply }) => ({ ...reply, from: core.person(authorId) }));
}
