import { syncActorInbox } from "../channels/inbox/actor-inbox-projection.ts";
import { identifier } from "../ledger/fields.ts";
import { type MethodTable, optionalIdentifier, reading, taking } from "./communication-method.ts";

const INBOX_PAGE = 50;

/** What two actors say to each other, and what waits for one of them anywhere. */
export const directMethods: MethodTable = {
  send: ({ service, context }, params) => service.send(context, params),

  inbox: reading(["after", "limit"], ({ service, context }, { after, limit }) =>
    service.inbox(context, Number(after), Number(limit)),
  ),

  messages: reading(["peerActorId", "after", "limit"], ({ service, context }, { peerActorId, after, limit }) =>
    service.messages(context, identifier(peerActorId), Number(after), Number(limit)),
  ),

  read: taking(["messageId"], ({ service, context }, { messageId }) => service.read(context, identifier(messageId))),

  "inbox/sync": taking(["cursor", "limit"], ({ database, context }, { cursor, limit }) =>
    syncActorInbox(database, {
      actorId: context.actorId,
      generation: context.generation,
      cursor: optionalIdentifier(cursor),
      limit: limit === undefined ? INBOX_PAGE : Number(limit),
    }),
  ),
};
