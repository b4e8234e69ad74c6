import { channelImageType } from "@quillmoor/appserver-protocol/channel-images";
import { extendRunningTable } from "../running-tables.ts";
import { type ConnectionCommand, LEGACY_CONNECTION, validText } from "./connection-command.ts";

/** An image of an outside message that the connection has yet to fetch. */
export function pendingImage(command: ConnectionCommand): PendingImage | null {
  const { connectionId, incarnation } = command.currentRun();
  extendRunningTable(command.database, TABLES, ENTER_PENDING);
  command.sql(REMEMBER_LAST).run();
  const found = command.sql<PendingImage & { row: number }>(FIRST_PENDING).get(incarnation, connectionId);
  if (!found) return null;
  const { row, ...image } = found;
  // Those before it have been fetched or given up.
  command.sql("DELETE FROM pending_images WHERE source = ? AND image < ?").run(image.source, row);
  return image;
}

const TABLES = `
  CREATE TEMP TABLE IF NOT EXISTS pending_images (source, image, PRIMARY KEY (source, image)) WITHOUT ROWID;
  CREATE TEMP TABLE IF NOT EXISTS seen_images (id INTEGER PRIMARY KEY, image)`;

// Only a pending image has a media id, which stands before the image's bytes in its row: the scan never loads them.
const ENTER_PENDING = `
  INSERT INTO pending_images (source, image)
  SELECT source, rowid FROM actor_channel_images
  WHERE rowid > coalesce((SELECT image FROM seen_images), 0) AND media_id IS NOT NULL AND state = 'pending'`;

const REMEMBER_LAST = `
  INSERT INTO seen_images (id, image) SELECT 1, max(rowid) FROM actor_channel_images WHERE true
  ON CONFLICT (id) DO UPDATE SET image = excluded.image`;

const FIRST_PENDING = `
  SELECT pending.image AS row, image.message_id AS messageId, image.media_id AS mediaId, image.source
  FROM actor_channel_sources AS mirror
  LEFT JOIN actor_channel_source_owners AS owner ON owner.source = mirror.source
  CROSS JOIN pending_images AS pending ON pending.source = mirror.source
  CROSS JOIN actor_channel_images AS image ON image.rowid = pending.image
  WHERE mirror.active = 1 AND mirror.images = 1 AND mirror.incarnation = ?
    AND coalesce(owner.connection_id, '${LEGACY_CONNECTION}') = ?
    AND image.media_id IS NOT NULL AND image.state = 'pending'
  LIMIT 1`;

interface PendingImage {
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
