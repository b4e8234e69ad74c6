import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeBase64 } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { openTestCollaboration } from "../testing/test-collaboration.ts";
import { receiveChannelAttachment, type SubmittedPiece } from "./channel-attachment-upload.ts";

const PIECE = 65_536;
const MINUTE = 60_000;

test("a file arrives in pieces and is sent once, however often the last piece comes", () => {
  const { service, ann, group, upload } = openDesk();
  const file = bytesOf(2 * PIECE + 10);
  const send = (offset: number) => upload(ann, { text: "Minutes" }, file, offset);
  assert.deepEqual(send(0), { nextOffset: PIECE });
  assert.deepEqual(send(PIECE), { nextOffset: 2 * PIECE });
  assert.deepEqual(send(0), { nextOffset: PIECE }, "a repeated piece changes nothing");
  const { receipt, nextOffset } = send(2 * PIECE);
  assert.deepEqual([nextOffset, receipt!.text], [file.length, "Minutes"]);
  assert.deepEqual(send(2 * PIECE).receipt, receipt);
  assert.deepEqual(service.channels.attachment(ann, group, receipt!.sequence)!.bytes, file);
  assert.equal(service.channels.history(ann, group).messages.length, 1);
});

test("an empty file is one empty piece", () => {
  const { ann, upload } = openDesk();
  assert.deepEqual(upload(ann, {}, new Uint8Array(), 0).receipt!.attachment, { name: "f.bin", type: "a/b", size: 0 });
});

test("a piece is refused when its file would not be whole", () => {
  const { clock, ann, upload } = openDesk();
  const file = bytesOf(4 * PIECE);
  const changed = file.with(5, 255);
  const refused = (code: string, offset: number, bytes = file, more: SubmittedPiece = {}) =>
    assert.throws(() => upload(ann, more, bytes, offset), { message: code, code });
  refused("channel_upload_expired", PIECE);
  upload(ann, {}, file, 0);
  refused("channel_upload_offset", 2 * PIECE);
  refused("idempotency_conflict", 0, changed);
  refused("idempotency_conflict", PIECE, file, { text: "Another caption" });
  refused("idempotency_conflict", PIECE, file, { total: 5 * PIECE });
  const reaching = { base64: encodeBase64(file.subarray(1, PIECE + 1)) };
  refused("idempotency_conflict", 1, file, reaching);
  clock.time += 16 * MINUTE;
  refused("channel_upload_expired", PIECE);
  assert.deepEqual(upload(ann, {}, file, 0), { nextOffset: PIECE });
});

test("a piece is refused when its fields say nothing sound, or its sender may not write", () => {
  const { service, ann, ben, group, upload } = openDesk();
  const file = bytesOf(4);
  for (const change of [
    { channelId: 7 },
    { clientMessageId: "" },
    { clientMessageId: "m".repeat(257) },
    { name: "../f.bin" },
    { type: "a/b; charset=c" },
    { text: "x".repeat(4097) },
    { total: 20 * 1024 * 1024 + 1 },
    { total: 3 },
    { offset: -1 },
    { offset: 0.5 },
    { base64: "" },
    { base64: "AAECAw" },
    { base64: "__79_A==" },
    { base64: encodeBase64(bytesOf(PIECE + 1)), total: PIECE + 1 },
  ]) {
    const expected = { message: "invalid_input", code: "invalid_input" };
    assert.throws(() => upload(ann, change, file, 0), expected, JSON.stringify(change).slice(0, 80));
  }
  assert.throws(() => upload(ben, {}, file, 0), { message: "channel_denied" });
  service.dissolveChannelGroup(ann, group, 1, "d1");
  assert.throws(() => upload(ann, {}, file, 0), { message: "channel_denied", code: "channel_denied" });
});

test("uploads are held within bounds, and complete ones make room for new ones", () => {
  const { ann, cid, clock, upload } = openDesk();
  const start = (actor: ActorContext, clientMessageId: string, total = 2 * PIECE) =>
    upload(actor, { clientMessageId }, new Uint8Array(total), 0);
  for (const id of ["a", "b", "c", "d"]) {
    start(ann, id);
    clock.time += 1;
  }
  const full = { code: "channel_upload_capacity" };
  assert.throws(() => start(ann, "e"), full);
  upload(ann, { clientMessageId: "b" }, new Uint8Array(2 * PIECE), PIECE);
  start(ann, "e");
  assert.throws(() => upload(ann, { clientMessageId: "b" }, new Uint8Array(2 * PIECE), PIECE), {
    code: "channel_upload_expired",
  });

  const large = 20 * 1024 * 1024;
  for (const id of ["a", "b", "c"]) start(cid, id, large);
  assert.throws(() => start(cid, "d", 4 * 1024 * 1024), full);
});

test("files that were refused make room for others, too", () => {
  const { ann, upload } = openDesk();
  for (const clientMessageId of ["a", "b", "c", "d"]) {
    const notAPicture = { clientMessageId, type: "image/png" };
    assert.throws(() => upload(ann, notAPicture, bytesOf(4), 0), { message: "invalid_input" });
  }
  assert.ok(upload(ann, {}, bytesOf(4), 0).receipt);
});

test("files leave the memory also when nobody sends another one", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { ann, upload } = openDesk();
  const file = bytesOf(2 * PIECE);
  upload(ann, {}, file, 0);
  t.mock.timers.tick(16 * MINUTE);
  assert.throws(() => upload(ann, {}, file, PIECE), { code: "channel_upload_expired" });
});

test("a send that fails leaves its file where it is, for another try", () => {
  const { service, ann, upload } = openDesk();
  const file = bytesOf(PIECE + 1);
  upload(ann, {}, file, 0);
  const { sendAttachment } = service;
  service.sendAttachment = () => {
    throw new Error("busy");
  };
  assert.throws(() => upload(ann, {}, file, PIECE), { message: "busy" });
  service.sendAttachment = sendAttachment;
  assert.equal(upload(ann, {}, file, PIECE).receipt!.attachment!.size, file.length);
});

/** A group of Ann and Cid. Ben stands outside. */
function openDesk() {
  const fixture = openTestCollaboration();
  const [ann, ben, cid] = [fixture.human("Ann"), fixture.human("Ben"), fixture.human("Cid")];
  const { service } = fixture;
  const group = service.createChannelGroup(ann, "Desk", [cid.actorId], "g1").id;
  /** Sends the piece of a file that begins at an offset. */
  const upload = (actor: ActorContext, change: SubmittedPiece, file: Uint8Array, offset: number) =>
    receiveChannelAttachment(service, actor, {
      channelId: group,
      clientMessageId: "m1",
      name: "f.bin",
      type: "a/b",
      total: file.length,
      offset,
      base64: encodeBase64(file.subarray(offset, offset + PIECE)),
      ...change,
    });
  return Object.assign(fixture, { ann, ben, cid, group, upload });
}

function bytesOf(size: number): Uint8Array {
  return new Uint8Array(size).map((_, index) => index % 251);
}
