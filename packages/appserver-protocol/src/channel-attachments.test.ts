import assert from "node:assert/strict";
import { test } from "node:test";
import { CHANNEL_ATTACHMENT_LIMIT, validChannelAttachment } from "./channel-attachments.ts";
import { CHANNEL_IMAGE_LIMIT, channelImageType } from "./channel-images.ts";

const PNG = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

test("an image is told by its signature and its size", () => {
  const largest = new Uint8Array(CHANNEL_IMAGE_LIMIT);
  largest.set(PNG);
  const tooLarge = new Uint8Array(CHANNEL_IMAGE_LIMIT + 1);
  tooLarge.set(PNG);
  for (const [bytes, type] of [
    [Uint8Array.from(PNG), "image/png"],
    [largest, "image/png"],
    [tooLarge, undefined],
    [Uint8Array.from(PNG.slice(0, 7)), undefined],
    [Uint8Array.of(0xff, 0xd8, 0xff, 0xe0), "image/jpeg"],
    [Uint8Array.of(0xff, 0xd8, 0xff), undefined],
    [PNG, undefined],
  ] as const) {
    assert.equal(channelImageType(bytes), type);
  }
});

test("a file attachment needs a plain name, a bare media type and at most 20 MiB", () => {
  const file = { name: "notes.txt", type: "text/plain", bytes: new Uint8Array() };
  for (const accepted of [file, { ...file, name: "x".repeat(160) }, { ...file, type: "image/svg+xml" }]) {
    assert.equal(validChannelAttachment(accepted), true);
  }
  for (const refused of [
    null,
    ...["", ".", "..", "a/b", "a\\b", "a\nb", "x".repeat(161)].map((name) => ({ ...file, name })),
    ...["text", "text/", "text/plain; charset=utf-8", "text/plain\n", "a/b/c"].map((type) => ({ ...file, type })),
    { ...file, bytes: "text" },
    { ...file, bytes: new Uint8Array(CHANNEL_ATTACHMENT_LIMIT + 1) },
  ]) {
    assert.equal(validChannelAttachment(refused), false);
  }
});
