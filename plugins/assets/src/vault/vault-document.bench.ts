// Reading a small document, held against a prepared SELECT with a bare AES-GCM open and JSON.parse.

import { createDecipheriv } from "node:crypto";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openTestVault } from "../testing/test-vault.ts";
import { VaultDocument } from "./vault-document.ts";

const ACCOUNT = "actor:human://server/ada";
const NAME = "document-bench";
const READS = 5_000;

const key = Buffer.alloc(32, 1);
const { vault, connection } = openTestVault(Buffer.from(key));
const documents = new VaultDocument<unknown>(vault, NAME, (stored) => stored);
documents.write(ACCOUNT, 0, { version: 1, credentials: [], environments: [{ id: "one", name: "One" }] });

const select = connection.prepare(
  "SELECT revision, credential FROM employee_git_credentials WHERE account = ? AND host = ?",
);
const aad = vault.aad(ACCOUNT, NAME);

function readPlainly(): unknown {
  const sealed = select.get(ACCOUNT, NAME)!.credential as Uint8Array;
  const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, 12));
  decipher.setAAD(aad);
  decipher.setAuthTag(sealed.subarray(-16));
  return JSON.parse(decipher.update(sealed.subarray(12, -16), undefined, "utf8") + decipher.final("utf8"));
}

const repeat = (read: () => unknown) => () => {
  for (let count = 0; count < READS; count += 1) read();
};
await reportComparedTimes(
  "read",
  repeat(() => documents.read(ACCOUNT)),
  repeat(readPlainly),
  "a SELECT with a bare open",
  1.3,
);
