/*
 * Runs channels against bare sockets over one local endpoint, so that a test can choose the exact
 * bytes and the moment at which the other side writes or ends. A test gets both ends from pair and
 * mostly collects what the channel tells with listenTo, which closes its list with "end" or the
 * error's message. The server is shared, and a new connection is matched to its channel by order
 * alone, so pairs must be made one after another.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { DaemonJsonLineChannel, MAX_DAEMON_FRAME_BYTES } from "./daemon-json-line-channel.ts";

const directory = mkdtempSync(join(tmpdir(), "qm-channel-"));
const endpoint = join(directory, "s");
const server = createServer();
after(() => {
  server.close();
  rmSync(directory, { recursive: true });
});
await once(server.listen(endpoint), "listening");

/** A channel, and the bare socket at its other end. */
async function pair(): Promise<{ channel: DaemonJsonLineChannel; peer: Socket }> {
  const channel = new DaemonJsonLineChannel(connect(endpoint));
  // Connecting is asynchronous, so this listener is in place before the server can report the
  // connection made above.
  const [peer] = (await once(server, "connection")) as [Socket];
  return { channel, peer };
}

/** Everything that a channel tells, in order, until its end. */
function listenTo(channel: DaemonJsonLineChannel): Promise<unknown[]> {
  const told: unknown[] = [];
  channel.subscribeMessage((frame) => told.push(frame));
  // Both listeners are added in one turn, ahead of the microtasks that deliver. Frames that had
  // waited are therefore told first, and the end finds its listener.
  return new Promise((resolve) => channel.subscribeClose((error) => resolve([...told, error?.message ?? "end"])));
}

test("frames arrive whole and in order, however they are cut on their way", async () => {
  const { channel, peer } = await pair();
  const told = listenTo(channel);
  const bytes = Buffer.from('{"a":"ä"}\n\n[1]\n"last"\n');
  // The first 12 bytes run to the second line feed, one byte a write. This cuts the two-byte "ä"
  // in half and makes an empty line, which is skipped, not parsed.
  for (const byte of bytes.subarray(0, 12)) {
    peer.write(Buffer.of(byte));
    await new Promise(setImmediate);
  }
  peer.end(bytes.subarray(12));
  assert.deepEqual(await told, [{ a: "ä" }, [1], "last", "end"]);
});

test("frames and the end wait for the first listener, and the end is told behind them", async () => {
  const { channel, peer } = await pair();
  peer.end("1\n2\n");
  await once(peer, "close");
  let ended = false;
  channel.subscribeClose(() => {
    ended = true;
  });
  await new Promise(setImmediate);
  // The microtask queued by subscribeClose has run by now, but the two unread frames hold the end
  // back.
  assert.equal(ended, false);
  assert.deepEqual(await listenTo(channel), [1, 2, "end"]);
  assert.equal(ended, true);
  // Frames are handed out once, while the end is told to late listeners too.
  assert.deepEqual(await listenTo(channel), ["end"]);
  assert.throws(() => channel.send({}), { message: "Quillmoor Daemon IPC channel is closed" });
});

test("a listener that closes the channel hears nothing more", async () => {
  const { channel, peer } = await pair();
  const told: unknown[] = [];
  channel.subscribeMessage((frame) => {
    told.push(frame);
    channel.close();
  });
  channel.subscribeClose(() => told.push("end"));
  peer.end("1\n2\n");
  await once(peer, "close");
  assert.deepEqual(told, [1]);
});

for (const [what, text] of [
  ["a line of blanks", "1\n  \n2\n"],
  ["half a value", '1\n{"a":\n'],
] as const) {
  test(`${what} fails the channel`, async () => {
    const { channel, peer } = await pair();
    // The channel destroys its socket when it fails, which can reach the peer as an error, and one
    // without a listener would end the process.
    peer.on("error", () => {}).write(text);
    // Only a line of no length is skipped, so blanks go to JSON.parse and fail there. The 2 behind
    // them is dropped with the other unread lines.
    assert.deepEqual(await listenTo(channel), [1, "Quillmoor Daemon IPC received invalid JSON"]);
  });
}

test("what was written before the close arrives, also while the other side is writing", async () => {
  const { channel, peer } = await pair();
  const text = "x".repeat(8_000_000);
  channel.send({ text });
  channel.close();
  let received = 0;
  // Gives the closed channel unread input. Were its socket destroyed at once, the 8,000,012 bytes
  // on their way out could be lost.
  peer.write("1\n".repeat(100_000));
  for await (const piece of peer) received += piece.length;
  assert.equal(received, text.length + '{"text":""}\n'.length);
});

test("a frame of 64 MiB may be sent, and as much may wait to be read, but not a byte more", async () => {
  const { channel, peer } = await pair();
  // The wrapping takes 12 bytes, so this text of 67,108,852 makes a frame of exactly 67,108,864,
  // and one more "x" is too much.
  const text = "x".repeat(MAX_DAEMON_FRAME_BYTES - '{"text":""}\n'.length);
  assert.throws(() => channel.send({ text: `${text}x` }), {
    message: "Quillmoor Daemon IPC frame exceeds the maximum size",
  });
  channel.send({ text });
  channel.destroy();

  const reader = new DaemonJsonLineChannel(peer);
  // As one piece, complete lines and all: nobody has cut them off yet.
  peer.emit("data", Buffer.alloc(MAX_DAEMON_FRAME_BYTES, "\n"));
  // The piece before filled the limit exactly and was kept. This one goes over it, which ends the
  // channel, so the line feed after it is ignored.
  peer.emit("data", Buffer.alloc(MAX_DAEMON_FRAME_BYTES, " "));
  peer.emit("data", Buffer.from("\n"));
  assert.deepEqual(await listenTo(reader), ["Quillmoor Daemon IPC receive buffer exceeds the maximum size"]);
});
