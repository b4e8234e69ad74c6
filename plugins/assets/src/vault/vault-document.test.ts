import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import { VaultDocument } from "./vault-document.ts";

const ACCOUNT = "platform:numbers";

function openNumbers() {
  const { vault } = openTestVault();
  const numbers = new VaultDocument<number[]>(vault, "document-numbers", (stored) => {
    if (!Array.isArray(stored) || !stored.every(Number.isFinite)) throw new Error("invalid_numbers");
    return stored;
  });
  return { vault, numbers };
}

test("a document that couldn't be read again is never stored", () => {
  const { numbers } = openNumbers();
  assert.deepEqual(numbers.read(ACCOUNT), { revision: 0, document: null });
  numbers.write(ACCOUNT, 0, [1, 2]);
  assert.throws(() => numbers.write(ACCOUNT, 1, [Number.NaN]), { message: "invalid_numbers" });
  assert.deepEqual(numbers.read(ACCOUNT), { revision: 1, document: [1, 2] });
});

test("a stored document that breaks its rule isn't read", () => {
  const { vault, numbers } = openNumbers();
  vault.writeDocument(ACCOUNT, "document-numbers", 0, "text");
  assert.throws(() => numbers.read(ACCOUNT), { message: "invalid_numbers" });
});
