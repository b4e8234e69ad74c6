/*
 * Runs the commands that a signed-in human sends about spaces. A table gives each action the
 * fields it may carry, the role it needs and the function that runs it; the runner finds the row,
 * refuses unlisted fields, checks the role and only then calls the function. Those functions check
 * their remaining values themselves and read and write through the core they are handed. The
 * runner opens no transaction of its own, so its caller has to ask first whether a command writes.
 */
import { randomToken, randomUUID, sha256Hex } from "@quillmoor/encoding/digests";
import { isText } from "@quillmoor/encoding/value-rules";
import { isBearerSecret } from "@quillmoor/identity-core/patterns";
import { hasTable } from "@quillmoor/sql/tables";
import {
  type ManagedBotView,
  ServerSpaceError,
  type SpaceCommand,
  type SpaceCommandResult,
} from "./server-spaces-contract.ts";
import { isIdentifier, type SpaceCore } from "./space-core.ts";
import { spaceOfBot } from "./space-queries.ts";

const MAX_OWNED_SPACES = 100;
/**
 * Counted for each space, over invitations that are neither used nor expired.
 */
const MAX_OPEN_INVITATIONS = 100;
/**
 * Applies to the name once the white space around it is gone.
 */
const MAX_NAME_LENGTH = 80;
/**
 * 24 hours, which is 86,400,000 ms.
 */
const INVITATION_MS = 24 * 3_600_000;

interface SpaceAction {
  /** Any signed-in human, or only a member or the owner of the space that the command names. */
  readonly allowed: "human" | "member" | "owner";
  /** What a command may carry beside its action. */
  readonly fields: readonly (keyof CommandFields)[];
  /** It runs in one transaction, and its reply says how it left the spaces. */
  readonly writes?: true;
  readonly run: (core: SpaceCore, caller: string, fields: CommandFields) => SpaceCommandResult;
}

interface CommandFields {
  /** Known to be valid once the caller has a role in the space; nothing else is, until its action has checked it. */
  readonly spaceId: string;
  readonly name?: unknown;
  readonly code?: unknown;
  readonly actorId?: unknown;
  readonly open?: unknown;
}

/**
 * Typed by the contract's actions, so a new action without a row here doesn't compile. The row is
 * also what protects a space: an action allowed to any "human" gets no role check, so it must not
 * take a `spaceId`.
 */
const ACTIONS: Readonly<Record<SpaceCommand["action"], SpaceAction>> = {
  list: { allowed: "human", fields: [], run: (core, caller) => core.directory(caller) },
  // Which space is selected is for the client to remember.
  select: { allowed: "member", fields: ["spaceId"], run: (core, caller) => core.directory(caller) },
  create: { allowed: "human", fields: ["name"], writes: true, run: create },
  members: { allowed: "member", fields: ["spaceId"], run: members },
  invite: { allowed: "owner", fields: ["spaceId"], writes: true, run: invite },
  join: { allowed: "human", fields: ["code"], writes: true, run: join },
  remove: { allowed: "owner", fields: ["spaceId", "actorId"], writes: true, run: remove },
  contact: { allowed: "owner", fields: ["spaceId", "open"], writes: true, run: setContact },
  addBot: { allowed: "owner", fields: ["spaceId", "actorId"], writes: true, run: addBot },
  bots: { allowed: "owner", fields: ["spaceId"], run: freeBots },
};

/**
 * A map and not a lookup in the object, because the action comes from the client: "constructor"
 * would find an inherited property there, but finds nothing here.
 */
const actions = new Map<unknown, SpaceAction>(Object.entries(ACTIONS));

/** Runs what a verified human asks for, as it came from the client. */
export function runSpaceCommand(core: SpaceCore, caller: string, input: unknown): SpaceCommandResult {
  const action = actionOf(input);
  // An extra field is refused and not ignored: `{ action: "list", spaceId: "x" }` is as invalid as
  // an unknown action. A missing field passes here and is caught by the role check or by the
  // action.
  if (!action || !hasOnly(input, action.fields)) throw new ServerSpaceError("invalid");
  const fields = input as CommandFields;
  // Also checks the form of `spaceId`, which is still raw input at this point.
  if (action.allowed !== "human") core.requireRole(fields.spaceId, caller, action.allowed === "owner");
  return action.run(core, caller, fields);
}

/**
 * Takes the raw command. Null or an unknown action counts as no write, and the error comes from
 * running it.
 */
export function writesSpaces(command: unknown): boolean {
  return actionOf(command)?.writes === true;
}

function actionOf(command: unknown): SpaceAction | undefined {
  return actions.get((command as { action?: unknown } | null | undefined)?.action);
}

function hasOnly(input: unknown, fields: readonly string[]): boolean {
  return !Array.isArray(input) && Object.keys(Object(input)).every((key) => key === "action" || fields.includes(key));
}

function create(core: SpaceCore, caller: string, { name }: CommandFields): SpaceCommandResult {
  // Until the root space is there, nobody can create another.
  if (core.rootCreatedAt() === null) throw new ServerSpaceError("owner");
  const trimmed = spaceName(name);
  const owned = core.sql<{ count: number }>(
    "SELECT count(*) AS count FROM collaboration_spaces WHERE owner_actor_id = ?",
  );
  // The count covers every space the caller owns, the root one included. With 99 the next is
  // allowed, with 100 it is refused.
  if (owned.get(caller)!.count >= MAX_OWNED_SPACES) throw new ServerSpaceError("invalid");
  const spaceId = randomUUID();
  // Keeps the space and its owner's membership together; a space without that membership would
  // have nobody who passes an owner check.
  core.database.transaction(() => core.addSpace(spaceId, trimmed, caller, true));
  return { spaceId, directory: core.directory(caller) };
}

function spaceName(value: unknown): string {
  // No length limit yet, because surrounding white space doesn't count: 80 letters between blanks
  // are still a valid name.
  const isPrintable = isText(value, { max: Number.POSITIVE_INFINITY, controls: "no C0 or DEL" });
  // From the first character that isn't white space to the last. `trim` would leave U+0085.
  const name = isPrintable ? /[^\s\u0085](?:.*[^\s\u0085])?/su.exec(value)?.[0] : null;
  // Null arrives here for a value that isn't printable text, undefined for one of nothing but
  // white space; both are refused.
  if (!isText(name, { max: MAX_NAME_LENGTH })) throw new ServerSpaceError("invalid");
  return name;
}

function members(core: SpaceCore, _caller: string, { spaceId }: CommandFields): SpaceCommandResult {
  return { members: core.members(spaceId) };
}

function invite(core: SpaceCore, caller: string, { spaceId }: CommandFields): SpaceCommandResult {
  const now = core.now();
  // Clears the expired invitations of all spaces, not just this one. It has to come before the
  // count, or unused codes that have run out would still use up the limit.
  core.sql("DELETE FROM collaboration_space_invitations WHERE expires_at <= ?").run(now);
  const open = core.sql<{ count: number }>(
    "SELECT count(*) AS count FROM collaboration_space_invitations WHERE space_id = ? AND used_by IS NULL",
  );
  if (open.get(spaceId)!.count >= MAX_OPEN_INVITATIONS) throw new ServerSpaceError("invalid");
  // Only the digest is stored, so this reply is the one chance to see the code; it can't be read
  // back later.
  const code = randomToken();
  const expiresAt = now + INVITATION_MS;
  core
    .sql(`
      INSERT INTO collaboration_space_invitations (digest, space_id, created_by, expires_at, used_by)
      VALUES (?, ?, ?, ?, NULL)`)
    .run(sha256Hex(code), spaceId, caller, expiresAt);
  return { code, expiresAt };
}

interface Invitation {
  readonly spaceId: string;
  readonly createdBy: string;
  readonly expiresAt: number;
  /**
   * Null until somebody joins with the code, then that actor for good.
   */
  readonly usedBy: string | null;
}

function join(core: SpaceCore, caller: string, { code }: CommandFields): SpaceCommandResult {
  // Narrows the code to a string of the right form before it is hashed and looked up.
  if (!isBearerSecret(code)) throw new ServerSpaceError("invitation");
  const digest = sha256Hex(code);
  // Membership and used mark are written together, so a failure between them can't leave a member
  // whose code still works for somebody else.
  return core.database.transaction(() => {
    const invitation = core
      .sql<Invitation>(`
        SELECT space_id AS spaceId, created_by AS createdBy, expires_at AS expiresAt, used_by AS usedBy
        FROM collaboration_space_invitations WHERE digest = ?`)
      .get(digest);
    // An unknown, expired or used code and one whose creator lost the space all give the same
    // error, so the answer doesn't tell them apart.
    if (!invitation || !admits(core, invitation, caller)) throw new ServerSpaceError("invitation");
    const { spaceId, usedBy } = invitation;
    // A member leaves the code to others; who was removed since using it gets the same answer, but isn't let in again.
    if (usedBy === null && core.role(spaceId, caller) === null) {
      core.addMember(spaceId, caller, "member");
      core.sql("UPDATE collaboration_space_invitations SET used_by = ? WHERE digest = ?").run(caller, digest);
    }
    return { spaceId, directory: core.directory(caller) };
  });
}

function admits(core: SpaceCore, { spaceId, createdBy, expiresAt, usedBy }: Invitation, caller: string): boolean {
  if (expiresAt <= core.now() || (usedBy !== null && usedBy !== caller)) return false;
  // Looked up at the time of joining: an invitation is good only while its creator still owns the
  // space.
  return core.role(spaceId, createdBy) === "owner";
}

function remove(core: SpaceCore, _caller: string, { spaceId, actorId }: CommandFields): SpaceCommandResult {
  if (typeof actorId !== "string") throw new TypeError("The member to remove is missing");
  // Owners can't be removed, not even by themselves. An actor who isn't in the space has no role,
  // so the deletion matches nothing and the list comes back unchanged.
  if (core.role(spaceId, actorId) === "owner") throw new ServerSpaceError("owner");
  core.sql("DELETE FROM collaboration_space_members WHERE space_id = ? AND actor_id = ?").run(spaceId, actorId);
  return { members: core.members(spaceId) };
}

function setContact(core: SpaceCore, caller: string, { spaceId, open }: CommandFields): SpaceCommandResult {
  // Values such as 0 or "false" are refused here instead of being converted by `Number` below.
  if (typeof open !== "boolean") throw new ServerSpaceError("invalid");
  core.sql("UPDATE collaboration_spaces SET open_contact = ? WHERE id = ?").run(Number(open), spaceId);
  return core.directory(caller);
}

function addBot(core: SpaceCore, caller: string, { spaceId, actorId }: CommandFields): SpaceCommandResult {
  // A malformed id becomes undefined without a query and fails the next check like an unknown
  // actor, a human or a disabled bot.
  const bot = isIdentifier(actorId) ? core.actor(actorId) : undefined;
  if (bot?.kind !== "session" || bot.enabled !== 1) throw new ServerSpaceError("invalid");
  // Two ways to own a bot: having created it, or having it as a further assistant. The second is
  // queried only if the first fails.
  const isOwn = bot.created_by === caller || managedBots(core, caller).some((managed) => managed.actorId === bot.id);
  const current = spaceOfBot(core.database, bot.id);
  // This keeps a bot in at most one space. Adding it again to the space it is in passes, and
  // `addMember` then changes nothing.
  if (!isOwn || (current !== null && current !== spaceId)) throw new ServerSpaceError("unavailable");
  core.addMember(spaceId, bot.id, "member");
  return { members: core.members(spaceId) };
}

function freeBots(core: SpaceCore, caller: string): SpaceCommandResult {
  // Offers assistants only. Bots that the caller created in another way aren't listed, though
  // `addBot` accepts them.
  return { bots: managedBots(core, caller).filter((bot) => spaceOfBot(core.database, bot.actorId) === null) };
}

/** The further personal assistants of a human; the default one serves its owner alone. */
function managedBots(core: SpaceCore, ownerId: string): ManagedBotView[] {
  // A database may lack this table; asking first keeps the query below from failing on it.
  if (!hasTable(core.database, "personal_assistants")) return [];
  return core
    .sql<ManagedBotView>(`
      SELECT bot.id AS actorId, bot.display_name AS displayName
      FROM personal_assistants AS assistant JOIN actors AS bot ON bot.id = assistant.actor_id
      WHERE assistant.owner_human_id = ? AND assistant.state = 'claimed' AND assistant.is_default = 0 AND bot.enabled = 1
      ORDER BY bot.display_name, bot.id`)
    .all(ownerId);
}
