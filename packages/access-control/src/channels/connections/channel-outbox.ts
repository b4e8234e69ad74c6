import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { plainError } from "../../ledger/fields.ts";
import type { ChannelImage } from "../channel-records.ts";
import type { ChannelService } from "../communication-extension.ts";

/** The longest message that an outside connection carries. */
const MAX_DELIVERY_TEXT = 4096;

/** An outside group that mirrors a channel. */
interface ActiveSource {
  readonly source: string;
  readonly epoch: string;
  /** 1 when the connection carries images. */
  readonly images: number;
}

export function activeSource(database: SqlDatabase, channelId: string): ActiveSource | undefined {
  return preparedOnce<ActiveSource>(
    database,
    "SELECT source, epoch, images FROM actor_channel_sources WHERE channel_id = ? AND active = 1",
  ).get(channelId);
}

/**
 * Stores the image of a new group message and, where an outside group mirrors the channel, queues the message for it.
 * The delivery keeps the authority that the author has now: it lapses with it. Runs in the transaction of the send.
 */
export function enqueueChannelDelivery(
  database: SqlDatabase,
  service: ChannelService,
  context: ActorContext,
  channelId: string,
  messageId: string,
  body: string,
  image?: ChannelImage,
): void {
  const mirror = activeSource(database, channelId);
  if (mirror) {
    if (body.length > MAX_DELIVERY_TEXT) throw plainError("invalid_input");
    if (image && mirror.images === 0) throw plainError("channel_images_unavailable");
    const memberEpoch = service.channels.assertWritable(context, channelId);
    preparedOnce(
      database,
      `INSERT INTO actor_channel_outbox (
         message_id, source, source_epoch, actor_generation, member_epoch, credential_id, actor_expires_at, state
       ) VALUES (?, ?, ?, ?, ?, ?, ?, 'queued')`,
    ).run(
      messageId,
      mirror.source,
      mirror.epoch,
      context.generation,
      memberEpoch,
      context.credentialId,
      context.expiresAt,
    );
  }
  if (image) {
    preparedOnce(
      database,
      "INSERT INTO actor_channel_images (message_id, mime, bytes, state) VALUES (?, ?, ?, 'ready')",
    ).run(messageId, image.type, image.bytes);
  }
}
