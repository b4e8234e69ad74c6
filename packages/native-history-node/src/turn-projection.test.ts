import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeTurn, type TranscriptItem, type TranscriptTurn } from "./turn-projection.ts";

function projected(item: TranscriptItem, resources = {}) {
  const { buffer, blobs } = encodeTurn({ id: "t", items: [item] }, resources);
  const turn: TranscriptTurn = JSON.parse(buffer.toString());
  return { item: turn.items[0]!, blobs: blobs.map(({ body }) => Buffer.from(body).toString()) };
}

test("an output of more than 1,024 bytes moves to a blob and leaves its beginning", () => {
  const small = { id: "i", output: "é".repeat(512), result: null };
  assert.deepEqual(projected({ ...small, outputBlobRef: { output: {} } }), { item: small, blobs: [] });

  const large = `a${"é".repeat(512)}`;
  const list = [{ text: "x".repeat(1012) }];
  const { item, blobs } = projected({ id: "i", output: large, contentItems: list });
  assert.deepEqual(blobs, [large, JSON.stringify(list)]);
  assert.equal(item.output, `a${"é".repeat(511)}\uFFFD`);
  assert.equal(item.contentItems, JSON.stringify(list).slice(0, 1024));
  const { output, contentItems } = item.outputBlobRef as Record<string, { byteSize: number; encoding: string }>;
  assert.deepEqual([output!.byteSize, output!.encoding, contentItems!.encoding], [1025, "utf8", "json"]);
});

test("only a generated image gets the record of its file", () => {
  const resources = { '["t","i"]': { version: 1 } };
  const result = "x".repeat(2000);
  for (const [type, expected] of [
    ["imageGeneration", { version: 1 }],
    ["mcpToolCall", undefined],
  ] as const) {
    const { item } = projected({ id: "i", type, result }, resources);
    assert.deepEqual((item.outputBlobRef as Record<string, TranscriptItem>).result!.imageResource, expected);
  }
});

for (const turn of [null, { items: [] }, { id: 1, items: [] }, { id: "t", items: {} }]) {
  test(`${JSON.stringify(turn)} is no turn`, () => {
    assert.throws(() => encodeTurn(turn as never), { message: "Invalid native Turn" });
  });
}
