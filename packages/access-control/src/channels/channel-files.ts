import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelCore } from "./channel-core.ts";
import type { AttachmentChunk, ChannelFile, ChannelImage } from "./channel-records.ts";

export function attachmentChunk(
  _core: ChannelCore,
  _context: ActorContext,
  _id: string,
  _sequence: unknown,
  _offset: unknown,
): AttachmentChunk | null {
  throw new Error("not built");
}

export function attachment(
  _core: ChannelCore,
  _context: ActorContext,
  _id: string,
  _sequence: unknown,
): ChannelFile | null {
  throw new Error("not built");
}

export function image(
  _core: ChannelCore,
  _context: ActorContext,
  _id: string,
  _sequence: unknown,
): ChannelImage | null {
  throw new Error("not built");
}
