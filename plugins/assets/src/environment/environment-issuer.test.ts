/*
 * Checks the two halves of an issuer's life: its private key, kept as a document in the vault, and
 * its public key, written to a file for other processes. The vault tests compare public keys,
 * since equal ones show that the same private key was opened. The file tests compare inode numbers
 * to tell a file left alone from one that was replaced.
 */
import assert from "node:assert/strict";
import { chmodSync, readFileSync, statSync, symlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { publicKeyText } from "@quillmoor/execution-environment/environment-capsule";
import { openTestVault } from "../testing/test-vault.ts";
import { publishEnvironmentIssuer, sealedEnvironmentIssuerKey } from "./environment-issuer.ts";
import { ENVIRONMENT_SCOPE } from "./environment-metadata.ts";

const UNAVAILABLE = { message: "environment_launch_unavailable" };
const DOCUMENT = "document-environment-issuer";
const PUBLIC_KEY = "MCowBQYDK2VuAyEApOCSkrZRwni5dyxWn1-puxPZBrRqtoyd-dwrRAn4ogk";

test("an issuer keeps its key until another generation is asked for", () => {
  const { vault } = openTestVault();
  const issuer = (generation?: string) => publicKeyText(sealedEnvironmentIssuerKey(vault, generation));
  const first = issuer();
  assert.equal(issuer(), first);
  const second = issuer("g2");
  assert.notEqual(second, first);
  // Leaving the generation out means whichever is stored now, so after the change to g2 it gives
  // the second key and does not bring back the first.
  assert.deepEqual([issuer("g2"), issuer()], [second, second]);
  assert.throws(() => issuer("g 3"), UNAVAILABLE);
});

test("a key that was stored once opens in every version, and a damaged one is never replaced", () => {
  const { vault } = openTestVault();
  const privateKey = "MC4CAQAwBQYDK2VuBCIEIAEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEB";
  // Written by hand in the stored form, so that a change to that form or to the way the key is
  // opened shows up here as a different public key or a refusal.
  vault.writeDocument(ENVIRONMENT_SCOPE, DOCUMENT, 0, { version: 1, generation: null, privateKey });
  assert.equal(publicKeyText(sealedEnvironmentIssuerKey(vault)), PUBLIC_KEY);
  // The first write made revision 1, so index 0 must name revision 1, index 1 revision 2 and index
  // 2 revision 3. Each damage is applied to a sound document, not added to the one before.
  for (const [revision, damage] of [{ privateKey: "MC4C" }, { version: 2 }, { generation: "" }].entries()) {
    const damaged = { version: 1, generation: null, privateKey, ...damage };
    vault.writeDocument(ENVIRONMENT_SCOPE, DOCUMENT, revision + 1, damaged);
    assert.throws(() => sealedEnvironmentIssuerKey(vault), UNAVAILABLE);
    // A new key in place of the damaged one would change the issuer without notice; the document
    // must stay as it was.
    assert.deepEqual(vault.readDocument(ENVIRONMENT_SCOPE, DOCUMENT).document, damaged);
  }
});

test("the public key is written where processes look for it, for this user only", async (t) => {
  const path = join(temporaryDirectory(t), "missing", "issuer.json");
  await publishEnvironmentIssuer(path, "key-1");
  assert.equal(readFileSync(path, "utf8"), '{"schemaVersion":1,"issuer":"key-1"}\n');
  const { ino, mode } = statSync(path);
  assert.equal(mode & 0o777, 0o600);
  await publishEnvironmentIssuer(path, "key-1");
  // The same inode shows that publishing an unchanged key leaves the file in place.
  assert.equal(statSync(path).ino, ino);
  await publishEnvironmentIssuer(path, "key-2");
  assert.match(readFileSync(path, "utf8"), /key-2/);
  await assert.rejects(publishEnvironmentIssuer(relative(process.cwd(), path), "key-2"), UNAVAILABLE);
  await assert.rejects(publishEnvironmentIssuer(path, "key 2"), UNAVAILABLE);
});

test("a published key that others may change, or a link to one, is replaced", {
  skip: process.platform === "win32",
}, async (t) => {
  const directory = temporaryDirectory(t);
  const [path, link] = [join(directory, "issuer.json"), join(directory, "link.json")];
  await publishEnvironmentIssuer(path, "key-1");
  chmodSync(path, 0o644);
  // The key is the same as before, so the wider mode alone must cause the rewrite.
  await publishEnvironmentIssuer(path, "key-1");
  assert.equal(statSync(path).mode & 0o777, 0o600);
  symlinkSync(path, link);
  await publishEnvironmentIssuer(link, "key-1");
  // `statSync` follows links: were the link still there, both numbers would be equal. They differ
  // because its name now holds a file of its own.
  assert.notEqual(statSync(link).ino, statSync(path).ino);
});
