import { encodeBase64 } from "@quillmoor/encoding/digests";
import { isText } from "@quillmoor/encoding/value-rules";
import { canonicalBase64 } from "../channels/channel-files.ts";
import type { ChannelFile, ChannelImage } from "../channels/channel-records.ts";
import { callExtensionHook, groupCreateOptionValues } from "../channels/communication-extension.ts";
import { identifier, invalidInput, parameters } from "../ledger/fields.ts";
import { receiveChannelAttachment } from "./channel-attachment-upload.ts";
import { type MethodTable, optionalIdentifier, reading, taking } from "./communication-method.ts";

/** The base64 of 8 MiB, the largest file that one command carries. */
const BASE64_MAX = 11_184_812;

/** Which channels there are, and who is in them. */
const directoryMethods: MethodTable = {
  "quillmoor/channels/list": reading([], ({ service, context }) => ({ groups: service.channels.list(context) })),

  "quillmoor/channels/people/list": reading(["after", "query"], ({ service, context }, { after, query }) =>
    service.channels.people(context, optionalIdentifier(query) ?? "", optionalIdentifier(after) ?? ""),
  ),

  "quillmoor/channels/direct/open": taking(["actorId"], ({ service, context }, { actorId }) =>
    service.openChannelDirect(context, actorId),
  ),

  "quillmoor/channels/group/get": reading(["channelId"], ({ service, context }, { channelId }) =>
    service.channels.getGroup(context, identifier(channelId)),
  ),

  "quillmoor/channels/group/create": taking(
    ["title", "memberActorIds", "clientRequestId", "options"],
    ({ service, database, context }, { title, memberActorIds, clientRequestId, options }) => {
      const chosen = groupOptions(options);
      return service.createChannelGroup(context, title, memberActorIds, clientRequestId, (channelId, input) => {
        callExtensionHook("groupCreated", service, database, context, channelId, { ...input, options: chosen });
      });
    },
  ),

  "quillmoor/channels/group/rename": taking(
    ["channelId", "title", "clientRequestId"],
    ({ service, context }, { channelId, title, clientRequestId }) =>
      service.renameChannelGroup(context, identifier(channelId), title, clientRequestId),
  ),

  "quillmoor/channels/group/member/set": taking(
    ["channelId", "actorId", "present", "clientRequestId"],
    ({ service, context }, { channelId, actorId, present, clientRequestId }) =>
      service.setChannelMember(context, identifier(channelId), actorId, present, clientRequestId),
  ),

  "quillmoor/channels/group/members/list": reading(["channelId"], ({ service, context }, { channelId }) => ({
    members: service.channelMembers(context, identifier(channelId)),
  })),

  "quillmoor/channels/group/candidates/search": reading(
    ["query", "channelId"],
    ({ service, context }, { query, channelId }) => {
      if (!isText(query, { max: 128, empty: true })) invalidInput();
      return { candidates: service.channels.inviteCandidates(context, query, optionalIdentifier(channelId)) };
    },
  ),

  "quillmoor/channels/group/list-state/set": taking(
    ["channelId", "hidden", "clientRequestId"],
    ({ service, context }, { channelId, hidden, clientRequestId }) =>
      service.setChannelListHidden(context, identifier(channelId), hidden, clientRequestId),
  ),

  "quillmoor/channels/group/leave": taking(
    ["channelId", "clientRequestId"],
    ({ service, context }, { channelId, clientRequestId }) =>
      service.leaveChannelGroup(context, identifier(channelId), clientRequestId),
  ),

  "quillmoor/channels/group/dissolve": taking(
    ["channelId", "expectedRevision", "clientRequestId"],
    ({ service, context }, { channelId, expectedRevision, clientRequestId }) =>
      service.dissolveChannelGroup(context, identifier(channelId), expectedRevision, clientRequestId),
  ),

  /** A readable channel has nothing to report. */
  "quillmoor/channels/group/sync/status": reading(["channelId"], ({ service, context }, { channelId }) => {
    service.channels.assertReadable(context, identifier(channelId));
  }),

  "channel/readable": reading(["channelId"], ({ service, context }, { channelId }) =>
    service.channels.assertReadable(context, identifier(channelId)),
  ),
};

/** What is said in them. */
const messageMethods: MethodTable = {
  "quillmoor/channels/messages/send": taking(
    ["channelId", "clientMessageId", "parts", "replyToMessageId", "wakeActorIds", "mentions"],
    ({ service, context }, { channelId, clientMessageId, parts, replyToMessageId, wakeActorIds, mentions }) => {
      const text = onlyText(parts);
      const id = identifier(channelId);
      return {
        receipt: service.sendChannel(
          context,
          id,
          clientMessageId,
          text,
          replyToMessageId,
          wakeActorIds,
          undefined,
          mentions,
        ),
      };
    },
  ),

  "quillmoor/channels/delivery/get": reading(
    ["channelId", "clientMessageId"],
    ({ service, context }, { channelId, clientMessageId }) => ({
      receipt: service.channelDelivery(context, identifier(channelId), clientMessageId),
    }),
  ),

  "quillmoor/channels/messages/list": reading(["channelId", "before"], ({ service, context }, { channelId, before }) =>
    service.channels.history(context, identifier(channelId), before === undefined ? undefined : Number(before)),
  ),

  "quillmoor/channels/messages/around": reading(
    ["channelId", "sequence"],
    ({ service, context }, { channelId, sequence }) =>
      service.channels.around(context, identifier(channelId), sequence),
  ),

  "quillmoor/channels/messages/search": reading(
    ["channelId", "query", "before", "limit"],
    ({ service, context }, { channelId, query, before, limit }) =>
      service.channels.search(context, identifier(channelId), query, before, limit),
  ),

  "quillmoor/channels/search": reading(["query", "before", "limit"], ({ service, context }, { query, before, limit }) =>
    service.channels.searchAll(context, query, before, limit),
  ),

  "quillmoor/channels/read": taking(
    ["channelId", "throughSequence"],
    ({ service, context }, { channelId, throughSequence }) => {
      if (typeof throughSequence !== "number") invalidInput();
      service.channels.markRead(context, identifier(channelId), throughSequence);
    },
  ),

  "quillmoor/channels/mentions/ack": taking(
    ["channelId", "messageId"],
    ({ service, context }, { channelId, messageId }) =>
      service.channels.acknowledgeMention(context, identifier(channelId), identifier(messageId)),
  ),

  "quillmoor/channels/sync": reading(["channelId", "cursor"], ({ service, context }, { channelId, cursor }) =>
    service.channels.sync(context, identifier(channelId), optionalIdentifier(cursor)),
  ),
};

/** The files and pictures that messages carry. */
const fileMethods: MethodTable = {
  "quillmoor/channels/attachments/upload": taking(
    ["channelId", "clientMessageId", "name", "type", "text", "total", "offset", "base64"],
    ({ service, context }, piece) => receiveChannelAttachment(service, context, piece),
  ),

  "quillmoor/channels/attachments/send": taking(
    ["channelId", "clientMessageId", "name", "type", "base64", "text"],
    ({ service, context }, { channelId, clientMessageId, name, type, base64, text }) => {
      const bytes = canonicalBase64(base64, BASE64_MAX) ?? invalidInput();
      const id = identifier(channelId);
      return { receipt: service.sendAttachment(context, id, clientMessageId, { name, type, bytes }, text) };
    },
  ),

  "quillmoor/channels/attachments/read": reading(
    ["channelId", "sequence", "offset"],
    ({ service, context }, { channelId, sequence, offset }) =>
      service.channels.attachmentChunk(context, identifier(channelId), Number(sequence), Number(offset)),
  ),

  "quillmoor/channels/attachments/get": reading(
    ["channelId", "sequence"],
    ({ service: { channels }, context }, { channelId, sequence }) => {
      const [id, at] = [identifier(channelId), Number(sequence)];
      const file = channels.attachment(context, id, at);
      if (file) return encoded(file);
      const image = channels.image(context, id, at);
      return image && encoded({ name: "image", ...image });
    },
  ),

  "channel/image": reading(["channelId", "sequence"], ({ service, context }, { channelId, sequence }) =>
    service.channels.image(context, identifier(channelId), Number(sequence)),
  ),

  "channel/image/send": taking(
    ["channelId", "clientMessageId", "type", "bytes"],
    ({ service, context }, { channelId, clientMessageId, type, bytes }) => {
      // The send holds the bytes against the type.
      const image = { type: identifier(type), bytes } as ChannelImage;
      const id = identifier(channelId);
      return { receipt: service.sendChannel(context, id, clientMessageId, "", undefined, undefined, image) };
    },
  ),
};

export const channelMethods: MethodTable = { ...directoryMethods, ...messageMethods, ...fileMethods };

function groupOptions(value: unknown): Record<string, boolean> {
  try {
    return groupCreateOptionValues(value);
  } catch {
    // Its one failure says that the options aren't those on offer.
    return invalidInput();
  }
}

/** A message has one part so far, and that is a text. */
function onlyText(parts: unknown): unknown {
  if (!Array.isArray(parts) || parts.length !== 1) invalidInput();
  const { type, text } = parameters(parts[0], ["type", "text"]);
  return type === "text" ? text : invalidInput();
}

function encoded({ name, type, bytes }: ChannelFile) {
  return { name, type, base64: encodeBase64(bytes) };
}
