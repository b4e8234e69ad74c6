import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import { type GitVaultCredential, PRIVATE_KEY_HEADER } from "./git-credential.ts";

const ANN = "actor:human://local/ann";
const HOST = "git.example";
const identity = { username: "ann", name: "Ann", email: "ann@example.com", accountId: "7" };
const key = {
  generation: "1",
  publicKey: "ssh-ed25519 AAAA",
  fingerprint: "SHA256:AAAA",
  privateKey: `${PRIVATE_KEY_HEADER}\nprivate`,
};
const signing = { ...key, registration: "registered", remoteKeyId: 12 } as const;
const credential: GitVaultCredential = { identity, token: "secret", signing };

test("a connection's status tells all but its secrets", () => {
  const { vault } = openTestVault();
  const nothing = { tokenConfigured: false, sshAuth: null, identity: null, signing: null };
  assert.deepEqual(vault.status(ANN, HOST), { revision: 0, configured: false, ...nothing });
  const { generation, publicKey, fingerprint } = key;
  const shown = { generation, publicKey, fingerprint };
  assert.deepEqual(vault.write(ANN, HOST, 0, credential), {
    revision: 1,
    configured: true,
    tokenConfigured: true,
    sshAuth: null,
    identity,
    signing: { ...shown, registration: "registered", remoteKeyId: 12 },
  });
  const unregistered = { ...key, registration: "pending", remoteKeyId: 0 } as const;
  assert.deepEqual(vault.write(ANN, HOST, 1, { identity, token: "", sshAuth: key, signing: unregistered }), {
    revision: 2,
    configured: true,
    tokenConfigured: false,
    sshAuth: shown,
    identity,
    signing: { ...shown, registration: "pending" },
  });
  assert.deepEqual(vault.write(ANN, HOST, 2, null), { revision: 3, configured: false, ...nothing });
});

for (const [why, change] of [
  ["no identity", { identity: null }],
  ["an e-mail address without a host", { identity: { ...identity, email: "ann@" } }],
  ["an empty token without a word on SSH", { token: "" }],
  ["a token of two lines", { token: "a\nb" }],
  ["an empty HTTPS user name", { httpsUsername: "" }],
  ["another form of private key", { sshAuth: { ...key, privateKey: "-----BEGIN OPENSSH PRIVATE KEY-----" } }],
  ["an SSH key without fingerprint", { sshAuth: { ...key, fingerprint: undefined } }],
  ["an unknown registration", { signing: { ...signing, registration: "lost" } }],
] as const) {
  test(`a credential is refused for ${why}`, () => {
    const { vault } = openTestVault();
    const broken = { ...credential, ...change } as unknown as GitVaultCredential;
    assert.throws(() => vault.write(ANN, HOST, 0, broken), { code: "invalid" });
    vault.writeValue(ANN, HOST, 0, broken);
    assert.throws(() => vault.read(ANN, HOST), { code: "invalid" });
  });
}
