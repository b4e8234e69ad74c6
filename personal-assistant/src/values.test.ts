/*
 * Pins down the digests, bounds and member rules of the value helpers, edge cases included.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { digest, epochTime, membersOf, requireText } from "./values.ts";

test("the digest of a text is that of its own bytes, and of a list that of its JSON", () => {
  assert.equal(digest("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  assert.notEqual(digest("abc"), digest(["abc"]));
  // Canonical JSON sorts the members, leaves out an undefined one and turns undefined in a list
  // into null.
  assert.equal(digest({ b: [undefined], a: 1, c: undefined }), digest('{"a":1,"b":[null]}'));
});

test("a text says something and has its bounds, and a time is a whole number", () => {
  assert.equal(requireText(" a ", "name", 3), " a ");
  // Blanks alone are no text, while around the letter above they count towards the three
  // characters.
  for (const value of ["", " \u2003\ufeff", "four", 5]) {
    assert.throws(() => requireText(value, "name", 3), { message: "name must contain 1..3 characters" });
  }
  assert.throws(() => requireText("x".repeat(20_001), "name"), { message: "name must contain 1..20000 characters" });
  for (const value of [-1, 1.5, "0", null]) {
    assert.throws(() => epochTime(value, "at"), { message: "at must be an epoch millisecond integer" });
  }
});

test("an object has only members that are known and that are there", () => {
  // An undefined member is dropped before the names are checked, but null counts as there, so b is
  // refused below.
  assert.deepEqual(membersOf({ a: 1, b: undefined }, ["a"]), { a: 1 });
  for (const value of [{ a: 1, b: null }, { constructor: 1 }, [], null, "a"])
    assert.equal(membersOf(value, ["a"]), null);
});
