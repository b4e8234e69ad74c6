/*
 * Maps the names of the direct message methods to calls of the service, putting ids through
 * identifier and page bounds through Number, while send hands its params on whole for the service
 * to read.
 */
import { identifier, type MethodTable, taking } from "./communication-method.ts";

/** What two actors say to each other. */
export const directMethods: MethodTable = {
  send: ({ service, context }, params) => service.send(context, params),

  inbox: taking(["after", "limit"], ({ service, context }, { after, limit }) =>
    service.inbox(context, Number(after), Number(limit)),
  ),

  messages: taking(["peerActorId", "after", "limit"], ({ service, context }, { peerActorId, after, limit }) =>
    service.messages(context, identifier(peerActorId), Number(after), Number(limit)),
  ),

  read: taking(["messageId"], ({ service, context }, { messageId }) => service.read(context, identifier(messageId))),
};
