/*
 * Checks hub ids, authorities and the rules for a stored state, without touching a disk. The
 * samples are built once from two real key pairs and shared. The table cases spread their members
 * over a valid state, so that what they change decides the outcome: the first table must be
 * accepted, the second refused with the exact message. Some refused states break two rules at
 * once, which pins down the order of the checks.
 */
import assert from "node:assert/strict";
import { generateKeyPairSync } from "node:crypto";
import { test } from "node:test";
import { authority, hubId, validHubId } from "./hub-identity.ts";
import { initialState, parseHubState } from "./hub-state.ts";

const state = initialState();
const other = initialState();
/**
 * A matching pair in the right encodings, so nothing but the kind of key can be the reason for the
 * refusal.
 */
const otherKind = generateKeyPairSync("ec", {
  namedCurve: "P-256",
  privateKeyEncoding: { type: "pkcs8", format: "pem" },
  publicKeyEncoding: { type: "spki", format: "pem" },
});
/**
 * `hubId` is derived from the key beside it, as a stored peer requires. The credential has 43
 * characters; a case below shows that 42 are too few.
 */
const peer = {
  id: "peer-1",
  hubId: hubId(other.publicKey),
  publicKey: other.publicKey,
  endpoint: "https://hub.example",
  credential: "a".repeat(43),
  allowTransit: false,
  origins: ["https://a.example", "http://b.example:8080"],
};
/**
 * The hash has the required form of 64 lower-case hex digits, and the negative expiry shows that a
 * time long past is still accepted.
 */
const invitation = { id: "i", hash: "0a".repeat(32), expiresAt: -1, allowTransit: true, origins: [] };
const trusted = { issuer: "house", publicKey: other.publicKey, providers: ["a", "b", "a"] };

test("a hub has one id, whichever of its keys is asked", () => {
  assert.equal(hubId(state.privateKey), hubId(state.publicKey));
  assert.equal(validHubId(hubId(state.publicKey)), true);
  // Known to every other hub for good.
  const key =
    "-----BEGIN PUBLIC KEY-----\nMCowBQYDK2VwAyEAGb9ECWmEzf6FQbrBZ9w7lshQhqowtrbLDFw4rXAxZuE=\n-----END PUBLIC KEY-----\n";
  // A fixed key with its fixed id. The other tests derive both sides with the same function, so
  // they wouldn't notice if ids came out differently; peers that have stored the old ids would.
  assert.equal(hubId(key), "hub-1accddf117d6bf07a3bd35730ed7bc595aab5fe5");
});

test("an authority names each provider once, but is stored as it came", () => {
  // The result leaves out `more` and the second "a"; the order of the rest stays.
  assert.deepEqual(authority({ ...trusted, more: 1 }), { ...trusted, providers: ["a", "b"] });
  const input = { ...state, authority: trusted };
  // The very same object comes back, so the providers that `authority` would reduce to two are
  // still three.
  assert.equal(parseHubState(input), input);
  assert.equal(input.authority.providers.length, 3);
});

for (const [what, members] of [
  ["no more than it needs", { authority: undefined }],
  ["a local endpoint", { endpoint: "http://127.0.0.1:8080" }],
  ["members that nobody knows", { later: { a: 1 } }],
  ["as many peers as may be", { peers: Array(32).fill(peer) }],
  ["an invitation for anyone", { invitations: [invitation] }],
  [
    "an invitation for one hub",
    { invitations: [{ ...invitation, hubId: peer.hubId, publicKey: peer.publicKey, name: "" }] },
  ],
] as const) {
  test(`a hub may have ${what}`, () => assert.doesNotThrow(() => parseHubState({ ...state, ...members })));
}

// Two cases show the order. With 201 audit entries and a null peer the size is reported, since
// lengths come before entries. With an empty peer and revision -1 the peer is reported, since the
// sign of the revision is judged last. A missing endpoint also gets as far as that last check.
for (const [message, what, members] of [
  ["Invalid Hub state", "another version", { schemaVersion: 2 }],
  ["Invalid Hub state", "another hub's public key", { publicKey: other.publicKey }],
  ["Invalid Hub state", "a private key that is no text", { privateKey: null }],
  ["Invalid Hub state", "keys of another kind", otherKind],
  ["Invalid Hub state", "no endpoint", { endpoint: undefined }],
  ["Invalid Hub state", "a revision below 0", { revision: -1 }],
  ["Invalid Hub state size", "too many peers", { peers: Array(33).fill(peer) }],
  ["Invalid Hub state size", "too many invitations", { invitations: Array(129).fill(invitation) }],
  ["Invalid Hub state size", "too many audit entries, and a bad peer", { peers: [null], audit: Array(201).fill(0) }],
  ["Invalid origin", "a path behind the endpoint", { endpoint: "https://hub.example/" }],
  ["Invalid origin", "an origin for sockets", { origin: "wss://hub.example" }],
  ["Invalid origin", "a port that needn't be named", { origin: "https://hub.example:443" }],
  ["Hub connections require HTTPS", "an open endpoint", { endpoint: "http://hub.example" }],
  ["Hub connections require HTTPS", "a peer on localhost", { peers: [{ ...peer, endpoint: "http://localhost" }] }],
  ["Invalid identity authority", "an authority without providers", { authority: { ...trusted, providers: [] } }],
  ["Invalid stored peer", "a peer with another's id", { peers: [{ ...peer, hubId: hubId(state.publicKey) }] }],
  ["Invalid stored peer", "a peer with a short credential", { peers: [{ ...peer, credential: "a".repeat(42) }] }],
  ["Invalid stored peer", "a peer with a key for a certificate", { peers: [{ ...peer, ca: other.publicKey }] }],
  [
    "Invalid stored peer",
    "a peer with too many origins",
    { peers: [{ ...peer, origins: Array(65).fill("http://a") }] },
  ],
  ["Invalid origin", "an invitation for no origin", { invitations: [{ ...invitation, origins: ["a"] }] }],
  ["Invalid stored peer", "a bad peer, and a revision below 0", { peers: [{}], revision: -1 }],
  ["Invalid stored invitation", "an invitation without a key", { invitations: [{ ...invitation, hubId: peer.hubId }] }],
  ["Invalid stored invitation", "an unhashed invitation", { invitations: [{ ...invitation, hash: "secret" }] }],
] as const) {
  test(`a hub with ${what} is refused: ${message}`, () => {
    // The message is compared as a whole, so a state refused by some other rule fails the test.
    assert.throws(() => parseHubState({ ...state, ...members }), { message });
  });
}
