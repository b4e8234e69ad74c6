// One more reservation beside 1,000, held against opening, parsing, writing out, sealing and storing their document once.

import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { open, seal } from "@quillmoor/secret-storage/aes-gcm";
import { openTestVault } from "../testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { WorkspaceBudgetStore } from "./workspace-budget-store.ts";

const NAME = "document-installed-sandbox-budget";
const RESERVATIONS = 1000;
const ROUNDS = 10;

/**
 * The test vault gets a copy of this key, so the benchmark can open and seal the row with the same
 * bytes itself, whatever the vault does with its own buffer.
 */
const key = Buffer.alloc(32, 1);
const { vault, connection } = openTestVault(Buffer.from(key));
const budget = new WorkspaceBudgetStore(vault, () => ({ cpuMillis: 1e9, memoryBytes: 1e9 }));
const reserve = (id: number) =>
  budget.reserve(
    "ordinary",
    { id: `workspace-${id}`, owner: `actor:human://server/${id}`, backend: "e2b" },
    { cpuMillis: 1, memoryBytes: 1 },
  );
// Ids 0 to 999 fill the ledger before any timing starts. Each holds 1 of 1e9, so capacity never
// runs short.
for (let id = 0; id < RESERVATIONS; id += 1) reserve(id);

const row = [PLATFORM_ASSET_SCOPE, NAME] as const;
const select = connection.prepare("SELECT credential FROM employee_git_credentials WHERE account = ? AND host = ?");
const update = connection.prepare("UPDATE employee_git_credentials SET credential = ? WHERE account = ? AND host = ?");
const aad = vault.aad(...row);

function storePlainly(): void {
  // Selecting the row on each call keeps the two sides comparable: the ledger grows with each
  // timed reservation, and this side then handles the grown document too.
  const sealed = select.get(...row)!.credential as Uint8Array;
  const document: unknown = JSON.parse(Buffer.from(open(key, aad, sealed)).toString());
  update.run(seal(key, aad, Buffer.from(JSON.stringify(document))), ...row);
}

let next = RESERVATIONS;
await reportComparedTimes(
  "reserve",
  () => {
    for (let count = 0; count < ROUNDS; count += 1) {
      // Each timed reservation needs an identity not yet in the ledger, since a repeated one is
      // refused. The first is 1001.
      next += 1;
      reserve(next);
    }
  },
  () => {
    for (let count = 0; count < ROUNDS; count += 1) storePlainly();
  },
  "storing the same document once",
  3.5,
);
