/*
 * Finds the authority of the calling turn, checks that it still holds, and then picks a read, a
 * delivery lookup or a send by the tool's name. The three share the context taken from that
 * authority, so the arguments have no say in whose name they run.
 */
import { authorityContext } from "../../ledger/authority-queries.ts";
import { CollaborationError, fields, optionalText, text } from "../../ledger/fields.ts";
import { parseConversation, serverOf } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { getRequest } from "../core/request-lookups.ts";
import { readConversation } from "./conversation-proxy.ts";
import { sendConversation } from "./conversation-sends.ts";
import { delegatedAuthority, delegationRevoked, validDelegation } from "./delegation-authorities.ts";

/** Runs a tool with which a turn reaches other conversations, in the name of whoever the turn works for. */
export async function tool(
  core: CollaborationCore,
  threadId: string,
  turnId: string,
  name: string,
  args: unknown,
  delegationId: string | undefined,
): Promise<unknown> {
  const authority = delegatedAuthority(core, threadId, turnId, delegationId);
  // The lookup also returns authorities that have ended, so this has to come before a tool gets
  // the context.
  if (!validDelegation(core, authority)) throw delegationRevoked();
  const context = authorityContext(authority);

  if (name === "read_thread") {
    const { reference, cursor } = fields(args, ["reference", "cursor"]);
    return readConversation(core, context, reference, optionalText(cursor, 2048) ?? null, true);
  }
  if (name === "get_thread_delivery") {
    return getRequest(core, context, text(fields(args, ["requestId"]).requestId));
  }
  if (name === "send_message_to_thread") {
    const { reference, message, idempotencyKey } = fields(args, ["reference", "message", "idempotencyKey"]);
    const body = { reference, content: message, idempotencyKey };
    // The sender is built from the calling thread and not taken from the arguments.
    const source = parseConversation({ serverId: serverOf(core, threadId), threadId });
    const sent = sendConversation(core, context, body, { source, delegationId: authority.id });
    // Comes after the send, so a refused send starts no pass. The pass isn't awaited: the turn
    // gets its request id at once and asks for the delivery later.
    core.startPass();
    return sent;
  }
  throw new CollaborationError(400, "unknown_conversation_tool");
}
