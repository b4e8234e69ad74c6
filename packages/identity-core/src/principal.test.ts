/*
 * Holds the parser of principals to its limits from both sides and checks the form of the binding
 * key. The cases are variations of one valid principal, spread first so that the fields under test
 * replace its own. Refusals are grouped by message, because the message tells which part of the
 * input broke a rule.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parsePrincipal, parsePrincipalKey, principalKey } from "./principal.ts";

const alice = { provider: "local", subject: "alice", displayName: "Alice", expiresAt: 0 };

test("a principal keeps its known fields, in the order in which it is stored, and nothing else", () => {
  // The known fields come last here and a foreign one first, so the expected text shows that the
  // parser sets the order, not the input.
  const input = { role: "admin", aliases: ["al"], attributes: { zone: "", team: "blue" }, ...alice };
  const principal = parsePrincipal(input);
  // Changes to the input after parsing must not reach the principal, which holds copies of the
  // attributes and aliases.
  input.attributes.team = "red";
  input.aliases.push("root");
  assert.equal(
    JSON.stringify(principal),
    '{"provider":"local","subject":"alice","displayName":"Alice","expiresAt":0,' +
      '"attributes":{"zone":"","team":"blue"},"aliases":["al"]}',
  );
  // Freezing the principal alone would leave its attributes open to change, so they are frozen
  // too.
  assert.throws(() => Object.assign(principal.attributes, { team: "red" }), TypeError);
});

const names = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, index) => [`k${index}`, ""]));

test("principals at the limits are accepted", () => {
  // A provider may have 1 + 63 = 64 characters. The 15 generated names and "constructor" make 16
  // attributes, the most allowed, and aliases may repeat each other and the subject.
  for (const fields of [
    { provider: `0${"-".repeat(63)}`, subject: "A:@._-".padEnd(256, "z"), displayName: "\n".repeat(256) },
    { expiresAt: -Number.MAX_SAFE_INTEGER, attributes: undefined, aliases: undefined },
    { attributes: { ...names(15), constructor: "x".repeat(256) }, aliases: Array(8).fill("alice") },
  ]) {
    assert.doesNotThrow(() => parsePrincipal({ ...alice, ...fields }));
  }
});

// Some inputs break two rules to fix the order of the checks: a bad provider is reported before
// null attributes, and bad attributes before null aliases. JSON.parse is needed for "__proto__",
// since a literal would set the prototype instead of an own key. Array(1) has a hole, which must
// not slip through as a valid alias.
for (const [message, inputs] of [
  [
    "Invalid principal",
    [
      null,
      "alice",
      [alice],
      ...["", ".local", "Local", "local\n", "l".repeat(65), 1].map((provider) => ({
        ...alice,
        provider,
        attributes: null,
      })),
      ...["", "a b", "a/b", "alice\n", "a".repeat(257)].map((subject) => ({ ...alice, subject })),
      ...["", "A".repeat(257), null].map((displayName) => ({ ...alice, displayName })),
      ...[1.5, "0", 2 ** 53, undefined].map((expiresAt) => ({ ...alice, expiresAt })),
    ],
  ],
  [
    "Invalid principal attributes",
    [
      null,
      [],
      names(17),
      { "1st": "" },
      { "a b": "" },
      { a: "x".repeat(257) },
      { a: 1 },
      JSON.parse('{"__proto__":""}'),
    ].map((attributes) => ({ ...alice, attributes, aliases: null })),
  ],
  [
    "Invalid principal aliases",
    [null, "al", Array(1), Array(9).fill("al"), ["al", 1], ["a b"]].map((aliases) => ({ ...alice, aliases })),
  ],
] as const) {
  test(`what breaks a rule is refused as "${message}"`, () => {
    for (const input of inputs) assert.throws(() => parsePrincipal(input), { message }, JSON.stringify(input));
  });
}

test("a login identity and its binding key lead to each other", () => {
  assert.equal(principalKey(alice), '["local","alice"]');
  assert.deepEqual(parsePrincipalKey('["local","alice"]'), { provider: "local", subject: "alice" });
});
