import assert from "node:assert/strict";
import { constants } from "node:sqlite";
import { test } from "node:test";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import { openTestVault } from "../testing/test-vault.ts";
import { aes256GcmGitVaultCipher } from "./git-vault-cipher.ts";
import { decodeGitVaultBase64Url, ZavirariVadUziru } from "./zavirari-vad-uziru.ts";

const ANN = "actor:human://local/ann";
const INVALID = { name: "GitVaultError", code: "invalid", status: 400 };
const CONFLICT = { name: "GitVaultError", code: "conflict", status: 409 };
const UNAVAILABLE = { name: "GitVaultError", code: "unavailable", status: 503 };

test("each write makes the next revision, and one that read another revision changes nothing", () => {
  const { vault } = openTestVault();
  assert.deepEqual(vault.readValue(ANN, "name"), { revision: 0, credential: null });
  vault.writeValue(ANN, "name", 0, null);
  assert.deepEqual(vault.readValue(ANN, "name"), { revision: 1, credential: null });
  vault.writeValue(ANN, "name", 1, { first: "ä" });
  for (const stale of [0, 1, 3]) assert.throws(() => vault.writeValue(ANN, "name", stale, "lost"), CONFLICT);
  assert.deepEqual(vault.readValue(ANN, "name"), { revision: 2, credential: { first: "ä" } });
});

for (const [why, account, host, revision] of [
  ["an empty account", "", "name", 0],
  ["an account of 257 characters", "x".repeat(257), "name", 0],
  ["an account of two lines", "a\nb", "name", 0],
  ["an upper-case name", ANN, "Name", 0],
  ["a name of 254 characters", ANN, "x".repeat(254), 0],
  ["a negative revision", ANN, "name", -1],
  ["a broken revision", ANN, "name", 1.5],
] as const) {
  test(`a value is refused for ${why}`, () => {
    const { vault, connection } = openTestVault();
    assert.throws(() => vault.writeValue(account, host, revision, "value"), INVALID);
    assert.equal(connection.prepare("SELECT count(*) AS rows FROM employee_git_credentials").get()!.rows, 0);
  });
}

test("a value that was moved to another row neither opens nor gives way", () => {
  const { vault, connection } = openTestVault();
  vault.writeValue(ANN, "name", 0, "value");
  for (const [account, host] of [
    ["actor:human://local/bob", "name"],
    [ANN, "other"],
  ] as const) {
    connection
      .prepare("INSERT INTO employee_git_credentials SELECT ?, ?, revision, credential FROM employee_git_credentials")
      .run(account, host);
    assert.throws(() => vault.readValue(account, host), /authenticate/);
    assert.throws(() => vault.writeValue(account, host, 1, null), /authenticate/);
    connection.prepare("DELETE FROM employee_git_credentials WHERE account = ? AND host = ?").run(account, host);
  }
});

test("a vault has its key if any of its values opens, or if there is none", () => {
  const { vault, connection } = openTestVault();
  assert.ok(vault.hasItsKey());
  for (let count = 1; count <= 20; count += 1) {
    connection.exec(`INSERT INTO employee_git_credentials VALUES ('a', 'damaged-${count}', 1, x'00')`);
  }
  assert.ok(!vault.hasItsKey());
  vault.writeValue(ANN, "name", 0, "value");
  assert.ok(vault.hasItsKey());
  connection.exec("UPDATE employee_git_credentials SET credential = NULL");
  assert.ok(vault.hasItsKey());
});

test("a value that an earlier version sealed still opens", () => {
  const { vault, connection } = openTestVault(Buffer.alloc(32, 7));
  const sealed = "ef090f106f8f4f977cf33f673f05c85b2fbd11acb6a526fcd2f35725e012179bb0a603c09ed7d8b477";
  connection
    .prepare("INSERT INTO employee_git_credentials VALUES (?, ?, 1, ?)")
    .run(ANN, "service", Buffer.from(sealed, "hex"));
  assert.deepEqual(vault.readSecret(ANN, "service"), { revision: 1, secret: "secret text" });
});

test("a service's secret is one line of text", () => {
  const { vault } = openTestVault();
  assert.deepEqual(vault.writeSecret(ANN, "service", 0, "secret"), { revision: 1, configured: true });
  assert.deepEqual(vault.readSecret(ANN, "service"), { revision: 1, secret: "secret" });
  assert.equal(vault.hasBindings("service"), true);
  for (const secret of ["", "two\nlines", "x".repeat(4097)]) {
    assert.throws(() => vault.writeSecret(ANN, "service", 1, secret), INVALID);
  }
  assert.deepEqual(vault.writeSecret(ANN, "service", 1, null), { revision: 2, configured: false });
  assert.equal(vault.hasBindings("service"), false);
  vault.writeValue(ANN, "service", 2, { not: "a secret" });
  assert.throws(() => vault.readSecret(ANN, "service"), UNAVAILABLE);
});

test("a document's name says that it is one", () => {
  const { vault } = openTestVault();
  assert.throws(() => vault.readDocument(ANN, "github.com"), INVALID);
  assert.throws(() => vault.writeDocument(ANN, "github.com", 0, {}), INVALID);
});

test("an execution context comes back only from the very text that was sealed here", () => {
  const { vault } = openTestVault();
  const envelope = vault.sealExecutionContext({ threadId: "thread-1" });
  assert.deepEqual(vault.openExecutionContext(envelope), { threadId: "thread-1" });
  for (const other of [
    "",
    `${envelope}=`,
    `${envelope}A`,
    `+${envelope.slice(1)}`,
    "A".repeat(8193),
    openTestVault().vault.sealExecutionContext({}),
    null as unknown as string,
  ]) {
    assert.throws(() => vault.openExecutionContext(other), INVALID);
  }
});

test("any text can be decoded, a foreign character as A", () => {
  assert.deepEqual([...decodeGitVaultBase64Url("_w=+A")], [...decodeGitVaultBase64Url("_wAAA")]);
  assert.equal(decodeGitVaultBase64Url("_w=+A").length, 3);
});

test("the shortest sealed value is an empty one, and a shorter one is none", () => {
  const cipher = aes256GcmGitVaultCipher(Buffer.alloc(32, 1));
  const aad = Buffer.from("place");
  const sealed = cipher.seal(aad, Buffer.alloc(0));
  assert.equal(sealed.length, 28);
  assert.equal(cipher.open(aad, sealed).length, 0);
  assert.throws(() => cipher.open(aad, sealed.subarray(1)), UNAVAILABLE);
  assert.throws(() => cipher.grantAuthority(), UNAVAILABLE);
});

test("clear texts are wiped as soon as they have served", () => {
  const { connection } = openTestVault();
  const cipher = aes256GcmGitVaultCipher(Buffer.alloc(32, 1));
  const seen: Uint8Array[] = [];
  const see = (clear: Uint8Array) => {
    assert.ok(clear.some((byte) => byte !== 0));
    seen.push(clear);
    return clear;
  };
  const vault = new ZavirariVadUziru(nodeSqlDatabase(connection), {
    ...cipher,
    seal: (aad, clear) => cipher.seal(aad, see(clear)),
    open: (aad, sealed) => see(cipher.open(aad, sealed)),
  });
  vault.writeValue(ANN, "name", 0, "secret");
  assert.equal(vault.readValue(ANN, "name").credential, "secret");
  assert.equal(seen.length, 2);
  assert.ok(seen.every((clear) => clear.every((byte) => byte === 0)));
});

test("a closed vault has forgotten its key, even when its database didn't close", () => {
  const key = Buffer.alloc(32, 1);
  const { vault, connection } = openTestVault(key);
  connection.close();
  assert.throws(() => vault.close(), /not open/);
  assert.throws(() => vault.personalGitAuthority(), UNAVAILABLE);
  assert.throws(() => vault.sealExecutionContext({}), UNAVAILABLE);
  assert.deepEqual(key, Buffer.alloc(32));
});

test("a vault that can't roll back a failed write stops, since it would lose all later ones", () => {
  const { vault, connection } = openTestVault();
  connection.setAuthorizer((action, operation) =>
    action === constants.SQLITE_TRANSACTION && operation === "ROLLBACK" ? constants.SQLITE_DENY : constants.SQLITE_OK,
  );
  assert.throws(() => vault.writeValue(ANN, "name", 1, "value"), WorkerOwnerFatal);
});
