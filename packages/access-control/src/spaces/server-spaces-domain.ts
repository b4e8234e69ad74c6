/*
 * Turns requests about a server's spaces into replies. Creating a domain puts a ledger over the
 * database and, where an owner can be determined, creates the root space before the first request;
 * an error at that point reaches the creator. Later, `receive` checks a message for its method and
 * hands it to `execute`, which runs it on the ledger through `call`, in a transaction if it may
 * write. Errors are caught there and reduced to a code, a reason and a fixed message, so that they
 * come back as replies.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ActorMemberRow } from "../identity/permissions/membership-store.ts";
import {
  ServerSpaceError,
  type ServerSpacesBootstrap,
  type ServerSpacesMessage,
  type ServerSpacesProjection,
  type ServerSpacesReply,
  type SpaceCommandResult,
  type SpaceFailure,
} from "./server-spaces-contract.ts";
import { ServerSpacesLedger } from "./server-spaces-ledger.ts";
import { writesSpaces } from "./space-commands.ts";

/**
 * The compiler checks that each entry is a method of the contract, but not that none is missing: a
 * method added there and not here is refused as "invalid".
 */
const METHODS: readonly unknown[] = [
  "inherit",
  "bootstrap",
  "legacy",
  "assign",
  "command",
] satisfies ServerSpacesMessage["method"][];

/** Answers requests about the spaces, one at a time. A failure is an answer too, and leaves nothing changed. */
export interface ServerSpacesDomain {
  projection(): ServerSpacesProjection;
  execute(request: ServerSpacesMessage): ServerSpacesReply;
  /** `execute` for whatever came over a port. */
  receive(message: unknown): ServerSpacesReply;
}

/** With a local context every request runs as that human, whatever context it carries. */
export function serverSpacesDomain(
  database: SqlDatabase,
  bootstrap: ServerSpacesBootstrap,
  localContext?: ActorContext,
): ServerSpacesDomain {
  const ledger = new ServerSpacesLedger(database);
  // A local human takes precedence over the whole bootstrap, its members included. Without a root
  // nothing is created here, and a "bootstrap" request can still do it.
  const root = localContext ? { owner: localContext.actorId } : rootSpace(database, bootstrap);
  if (root) ledger.bootstrap(root.owner, root.members);

  const execute = (request: ServerSpacesMessage): ServerSpacesReply => {
    try {
      const run = () => call(ledger, request, localContext);
      if (request.method === "command" && !writesSpaces(request.command)) return { result: run() };
      // The ledger opens transactions of its own inside this one, as for "legacy", so the database
      // has to allow nesting. An error leaves the transaction before it is caught below, which is
      // what undoes a half-done change.
      const result = database.transaction(run);
      // Only adoption reports that it changed nothing. Other requests that may write come with a
      // projection even if no row changed.
      const changedNothing = request.method === "legacy" && result === false;
      return changedNothing ? { result } : { result, projection: ledger.projection() };
    } catch (error) {
      return { error: spaceFailure(error) };
    }
  };
  return {
    projection: () => ledger.projection(),
    execute,
    receive(message) {
      const request = serverSpacesRequest(message);
      return request ? execute(request) : { error: spaceFailure(new ServerSpaceError("invalid")) };
    },
  };
}

/** Looks at the method alone; what else a request lacks shows when it runs. */
export function serverSpacesRequest(message: unknown): ServerSpacesMessage | null {
  const method = (message as ServerSpacesMessage | null | undefined)?.method;
  return METHODS.includes(method) ? (message as ServerSpacesMessage) : null;
}

/** All that a caller learns of an error. */
export function spaceFailure(error: unknown): SpaceFailure {
  // An error of another kind, such as a TypeError from a missing field, becomes "unavailable", and
  // its own message is dropped.
  const { rpcCode, reason, message } = error instanceof ServerSpaceError ? error : new ServerSpaceError("unavailable");
  return { rpcCode, reason, message };
}

function call(
  ledger: ServerSpacesLedger,
  request: ServerSpacesMessage,
  localContext: ActorContext | undefined,
): SpaceCommandResult | boolean | null {
  switch (request.method) {
    // Neither this nor "bootstrap" carries a context, so no caller is checked for them.
    case "inherit": {
      const { parent, child } = request;
      ledger.inherit(parent.serverId, parent.threadId, child.serverId, child.threadId);
      return null;
    }
    case "bootstrap":
      ledger.bootstrap(request.ownerActorId, request.members);
      return null;
    case "legacy":
      return ledger.adoptLegacy(localContext ?? request.context, request.engineServerId, request.threads);
    case "assign":
      ledger.assign(localContext ?? request.context, request.engineServerId, request.threadId, request.spaceId);
      return null;
    case "command":
      return ledger.command(localContext ?? request.context, request.command);
  }
}

interface RootSpace {
  readonly owner: string;
  readonly members?: readonly string[] | undefined;
}

function rootSpace(database: SqlDatabase, bootstrap: ServerSpacesBootstrap): RootSpace | null {
  const { ownerActorId, members, bootstrapInstance } = bootstrap;
  // The given members count only along with a named owner; otherwise they are ignored.
  if (ownerActorId !== undefined) return { owner: ownerActorId, members };
  return bootstrapInstance === true ? instanceSpace(database) : null;
}

/** The root space of the instance's first administrator and all its humans; null without an administrator. */
function instanceSpace(database: SqlDatabase): RootSpace | null {
  // The order makes the choice repeatable: the first administrator is the one with the lowest
  // `actor_id`. A membership and its actor have separate flags, and both must be enabled.
  const people = database
    .prepare<Pick<ActorMemberRow, "actor_id" | "role">>(`
      SELECT member.actor_id, member.role
      FROM actor_members AS member JOIN actors AS actor ON actor.id = member.actor_id
      WHERE member.enabled = 1 AND actor.enabled = 1 AND actor.kind = 'human'
      ORDER BY member.actor_id`)
    .all();
  const owner = people.find(({ role }) => role === "admin")?.actor_id;
  return owner === undefined ? null : { owner, members: people.map((person) => person.actor_id) };
}
