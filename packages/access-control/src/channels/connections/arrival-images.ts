import { channelImageType } from "@quillmoor/appserver-protocol/channel-images";
import { type ConnectionCommand, LEGACY_CONNECTION, validText } from "./connection-command.ts";

/** An image of an outside message that the connection has yet to fetch. */
export function pendingImage(command: ConnectionCommand): PendingImage | null {
  const { connectionId, incarnation } = command.currentRun();
  // Only a pending image has a media id, which stands before the image's bytes in its row: the scan never loads them.
  const image = command
    .sql<PendingImage>(`
      SELECT image.message_id AS messageId, image.media_id AS mediaId, image.source
      FROM actor_channel_images AS image
      CROSS JOIN actor_channel_sources AS mirror ON mirror.source = image.source
      LEFT JOIN actor_channel_source_owners AS owner ON owner.source = mirror.source
      WHERE image.media_id IS NOT NULL AND image.state = 'pending'
        AND mirror.active = 1 AND mirror.images = 1 AND mirror.incarnation = ?
        AND coalesce(owner.connection_id, '${LEGACY_CONNECTION}') = ?
      LIMIT 1`)
    .get(incarnation, connectionId);
  return image ?? null;
}

export interface PendingImage {
  readonly messageId: string;
  readonly mediaId: string;
  readonly source: string;
}

/** Takes the bytes of a fetched image. Unreadable ones give it up, until readable ones come after all. */
export function imageReady(command: ConnectionCommand): { ready: boolean } {
  const { source } = command.currentSource();
  const messageId = validText(command.params.messageId);
  const { bytes } = command.params;
  const type = channelImageType(bytes);
  const image = command
    .sql<{ state: string }>("SELECT state FROM actor_channel_images WHERE message_id = ? AND source = ?")
    .get(messageId, source);
  if (!image) return { ready: false };
  if (image.state === "ready") return { ready: true };
  if (image.state === "pending" || type) {
    command
      .sql("UPDATE actor_channel_images SET state = ?, mime = ?, bytes = ?, media_id = NULL WHERE message_id = ?")
      .run(type ? "ready" : "unavailable", type ?? null, type ? (bytes as Uint8Array) : null, messageId);
    command.announce(messageId);
  }
  return { ready: type !== undefined };
}
