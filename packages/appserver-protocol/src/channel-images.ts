/** The largest channel image, in bytes. */
export const CHANNEL_IMAGE_LIMIT = 2 * 1024 * 1024;

type ChannelImageType = "image/png" | "image/jpeg";

/** Which image the bytes begin as; nothing beyond their signature is looked at. */
export function channelImageType(bytes: unknown): ChannelImageType | undefined {
  if (!(bytes instanceof Uint8Array) || bytes.length > CHANNEL_IMAGE_LIMIT) return undefined;
  if (bytes.length >= 8 && PNG_SIGNATURE.every((byte, index) => bytes[index] === byte)) return "image/png";
  if (bytes.length >= 4 && JPEG_SIGNATURE.every((byte, index) => bytes[index] === byte)) return "image/jpeg";
  return undefined;
}

const PNG_SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const JPEG_SIGNATURE = [0xff, 0xd8, 0xff];
