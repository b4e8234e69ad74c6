import type { Socket } from "node:net";
import { LineSplitter } from "@quillmoor/encoding/line-splitter";
import type { ProcessOutputDelta } from "../terminal-protocol.ts";

export const TERMINAL_OWNER_FRAME_BYTES = 4_194_304;
const BEHIND_BYTES = 1_048_576;

/** The frame with the line feed that ends it. */
export function encodeTerminalOwnerFrame(value: object): Buffer {
  const frame = Buffer.from(`${JSON.stringify(value)}\n`);
  if (frame.length > TERMINAL_OWNER_FRAME_BYTES) throw overBudget();
  return frame;
}

/** The same frame for output, of which there is the most. Base64 needs no look at each letter, and is sent as it is. */
export function encodeOutputFrame({ processHandle, sequence, deltaBase64 }: ProcessOutputDelta): string {
  const params = `"processHandle":${JSON.stringify(processHandle)},"sequence":${sequence},"stream":"stdout"`;
  return `{"method":"process/outputDelta","params":{${params},"deltaBase64":"${deltaBase64}"}}\n`;
}

/** Takes what a socket reads, piece by piece, and yields each value as soon as its frame is whole. */
export function terminalOwnerFrameReader(): (piece: Uint8Array) => Iterable<unknown> {
  const splitter = new LineSplitter();
  return function* read(piece) {
    for (const line of splitter.push(piece)) {
      if (line.length > TERMINAL_OWNER_FRAME_BYTES) throw overBudget();
      yield JSON.parse(line.toString());
    }
    if (splitter.held > TERMINAL_OWNER_FRAME_BYTES) throw overBudget();
  };
}

function overBudget(): Error {
  return new Error("Terminal owner frame exceeds its budget");
}

/** Hands on every frame of a connection, and gives the connection up when it can't be read. */
export function readOwnerFrames(socket: Socket, receive: (frame: unknown) => void): void {
  const read = terminalOwnerFrameReader();
  socket.on("data", (piece) => {
    try {
      for (const frame of read(piece)) {
        if (socket.destroyed) return;
        receive(frame);
      }
    } catch {
      // Whatever is wrong with what one peer sends costs its connection, and nobody else's.
      socket.destroy();
    }
  });
}

export function sendOwnerFrame(socket: Socket, value: object): void {
  try {
    writeOwnerFrame(socket, encodeTerminalOwnerFrame(value));
  } catch {
    // A peer that waits for an answer that can't be sent had better hear of it.
    socket.destroy();
  }
}

/** Writes a frame that may go to several peers. One that doesn't read loses its connection before it fills the memory. */
export function writeOwnerFrame(socket: Socket, frame: Buffer | string): void {
  if (socket.destroyed) return;
  if (socket.writableLength + frame.length > TERMINAL_OWNER_FRAME_BYTES) socket.destroy();
  else socket.write(frame);
}

/** Whether a peer has so much left to read that it is better not to send it more. */
export function isBehind(socket: Socket): boolean {
  return socket.writableLength > BEHIND_BYTES;
}

/** Waits until all that was sent so far has left, or the connection is lost. */
export function flushed(socket: Socket): Promise<void> {
  return new Promise((resolve) => socket.write("", () => resolve()));
}
