// Reading a small document, held against a prepared SELECT with a bare AES-GCM open and JSON.parse.

import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { plainReader } from "../testing/plain-reader.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { VaultDocument } from "./vault-document.ts";

const ACCOUNT = "actor:human://server/ada";
const NAME = "document-bench";
const READS = 5_000;

const key = Buffer.alloc(32, 1);
const { vault, connection } = openTestVault(Buffer.from(key));
const documents = new VaultDocument<unknown>(vault, NAME, (stored) => stored);
documents.write(ACCOUNT, 0, { version: 1, credentials: [], environments: [{ id: "one", name: "One" }] });

const repeat = (read: () => unknown) => () => {
  for (let count = 0; count < READS; count += 1) read();
};
await reportComparedTimes(
  "read",
  repeat(() => documents.read(ACCOUNT)),
  repeat(plainReader(vault, connection, key, ACCOUNT, NAME)),
  "a SELECT with a bare open",
  1.3,
);
