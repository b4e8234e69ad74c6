import { isText } from "@quillmoor/encoding/value-rules";

/** The largest file that a channel message carries, in bytes. */
export const CHANNEL_ATTACHMENT_LIMIT = 20 * 1024 * 1024;

/** Limits of attachments outside channels, in bytes. */
export const ATTACHMENT_MAX_BYTES = 1024 * 1024 * 1024;
export const ATTACHMENT_LEGACY_MAX_BYTES = 32 * 1024 * 1024;
export const ATTACHMENT_CHUNK_BYTES = 1024 * 1024;

export interface ChannelAttachment {
  readonly name: string;
  /** A media type without parameters. */
  readonly type: string;
  readonly bytes: Uint8Array;
}

export function validChannelAttachment(value: unknown): value is ChannelAttachment {
  if (typeof value !== "object" || value === null) return false;
  const { name, type, bytes } = value as Partial<Record<keyof ChannelAttachment, unknown>>;
  return (
    isFileName(name) &&
    typeof type === "string" &&
    MEDIA_TYPE.test(type) &&
    bytes instanceof Uint8Array &&
    bytes.length <= CHANNEL_ATTACHMENT_LIMIT
  );
}

const MEDIA_TYPE = /^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/i;

/** A name that stays inside the directory in which a reader saves it. */
function isFileName(value: unknown): value is string {
  return (
    isText(value, { max: 160, controls: "no C0 or DEL" }) && value !== "." && value !== ".." && !/[/\\]/.test(value)
  );
}
