/** How long a stream of the relay may be idle. */
export const RELAY_STREAM_IDLE_MS = 900_000;
export const DEFAULT_MUX_MAX_BUFFERED_BYTES = 4_194_304;

/** The frames of the relay's multiplexer. */
export const MuxFrameType = {
  OPEN_WS: 1,
  OPEN_HTTP: 2,
  HTTP_RESPONSE: 3,
  DATA_TEXT: 4,
  DATA_BINARY: 5,
  WINDOW_UPDATE: 6,
  CLOSE: 7,
  ROUTE_ADVERTISE: 8,
  AUDIENCE_STATE: 9,
  DATA_BATCH: 10,
} as const;

export type MuxFrameType = (typeof MuxFrameType)[keyof typeof MuxFrameType];

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

export function encodeMuxText(text: string): Uint8Array {
  return encoder.encode(text);
}

/** Raises an error for malformed bytes, and keeps a leading byte-order mark. */
export function decodeMuxText(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}
