import type { ActorContext } from "@quillmoor/identity-core/types";
import type { AssistantReadAuthority } from "../../assistants/assistant-records.ts";
import { CollaborationError, fields, text } from "../../ledger/fields.ts";
import { discover, readConversation } from "../conversations/conversation-proxy.ts";
import { allowedConversations, conversation, conversationDenied, isAdmitted } from "../core/access.ts";
import type { AssistantCall } from "./assistant-call.ts";
import { communicate } from "./storage-bridge.ts";

// Conversations that an assistant reads as its owner. The read is recorded before its result leaves the system, and the
// owner must still be allowed it then.

export async function ownerConversations(call: AssistantCall): Promise<unknown> {
  const params = fields(call.params, ["query", "cursor"]);
  const { query = "" } = params;
  if (typeof query !== "string" || query.length > 256) throw new CollaborationError(400, "invalid_field");
  const cursor = pageCursor(params.cursor);
  const { core } = call;
  return readAsOwner(call, { operation: "conversations.list" }, async (owner) => {
    const listing = await discover(core, owner, query, cursor);
    return () => {
      // An authority that has run out would leave nothing of the listing, as if the owner had no conversations.
      if (!isAdmitted(core, owner)) throw conversationDenied();
      const conversations = allowedConversations(core, owner, listing.conversations, "conversation.discover");
      return { ...listing, conversations };
    };
  });
}

export async function ownerHistory(call: AssistantCall): Promise<unknown> {
  const params = fields(call.params, ["reference", "cursor"]);
  const source = text(params.reference, 2048);
  const cursor = pageCursor(params.cursor);
  const { core } = call;
  return readAsOwner(call, { operation: "conversations.history", source }, async (owner) => {
    const read = await readConversation(core, owner, source, cursor, true);
    return () => {
      conversation(core, owner, source, "conversation.read");
      return read;
    };
  });
}

/** `read` answers a function, which checks the owner's permissions again and returns what is still theirs. */
async function readAsOwner(
  { core, context }: AssistantCall,
  reading: { readonly operation: string; readonly source?: string },
  read: (owner: ActorContext) => Promise<() => unknown>,
): Promise<unknown> {
  const authority = await communicate(core, context, "personal-assistant/read-authority", {});
  const { epoch, context: owner } = authority as AssistantReadAuthority;
  const recheck = await read(owner);
  await communicate(core, context, "personal-assistant/finish", { epoch, ...reading });
  return recheck();
}

function pageCursor(value: unknown): string | null {
  return value === undefined ? null : text(value, 2048);
}
