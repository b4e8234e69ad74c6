/*
 * Pins down the canonical JSON text and the digest built on it, including one fixed digest that
 * must survive any rewrite.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { canonicalDigest } from "./canonical-digest.ts";
import { canonicalJson } from "./canonical-json.ts";

test("equal values have one text, whatever the order of their members", () => {
  const value = {
    b: [1, undefined, null, { z: -0, y: "a\n\ud800é" }],
    "9": true,
    "10": false,
    gone: undefined,
    a: null,
  };
  // JavaScript lists integer-like keys by number, 9 before 10; sorting by code units puts "10"
  // first.
  assert.equal(
    canonicalJson(value),
    String.raw`{"10":false,"9":true,"a":null,"b":[1,null,null,{"y":"a\n\ud800é","z":0}]}`,
  );
  const shuffled = JSON.parse('{"a":null,"b":[1,null,null,{"y":"a\\n\\ud800é","z":0}],"10":false,"9":true}');
  assert.equal(canonicalJson(shuffled), canonicalJson(value));
});

// `JSON.parse` makes this an own member, whereas an object literal would treat it as the
// prototype.
test("a member called __proto__ counts like any other", () => {
  assert.notEqual(canonicalDigest(JSON.parse('{"__proto__":1}')), canonicalDigest({}));
});

test("digests stay what stored ones are compared with", () => {
  const stored = "f2740becf2208f9503f12f9ce0c9d4792ef30b98b4062d3c4125b26598534d9f";
  assert.equal(canonicalDigest(["automation", "save", { title: "Nightly", count: 2 }]), stored);
});
