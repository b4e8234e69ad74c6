import assert from "node:assert/strict";
import { chmodSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { ZavirariVadUziruStore } from "./zavirari-vad-uziru-store.ts";

const DATABASE = "zavirari-vad-uziru.sqlite";
const KEY = "zavirari-vad-uziru.key";
const ANN = "actor:human://local/ann";
const UNAVAILABLE = { name: "GitVaultError", code: "unavailable", status: 503 };

const parent = temporaryDirectory({ after });

const newDirectory = () => mkdtempSync(join(parent, "case-"));

async function directoryWithSecret(): Promise<string> {
  const directory = newDirectory();
  const vault = await ZavirariVadUziruStore.open(directory);
  vault.writeSecret(ANN, "service", 0, "secret");
  vault.close();
  return directory;
}

test("what was stored is there after the next opening", async () => {
  const directory = join(newDirectory(), "new", "vault");
  const first = await ZavirariVadUziruStore.open(directory);
  assert.equal(first.outcome.status, "fresh");
  first.writeSecret(ANN, "service", 0, "secret");
  first.close();
  const second = await ZavirariVadUziruStore.open(directory);
  assert.equal(second.outcome.status, "up-to-date");
  assert.deepEqual(second.readSecret(ANN, "service"), { revision: 1, secret: "secret" });
  second.close();
});

test("a vault without rows takes the key that is there, or makes one", async () => {
  const directory = await directoryWithSecret();
  const key = readFileSync(join(directory, KEY));
  for (const isThere of [true, false]) {
    if (!isThere) rmSync(join(directory, KEY));
    writeFileSync(join(directory, DATABASE), "");
    const vault = await ZavirariVadUziruStore.open(directory);
    assert.equal(vault.outcome.status, "fresh");
    vault.close();
    assert.equal(readFileSync(join(directory, KEY)).equals(key), isThere);
  }
});

test("rows without their key are refused, and no other key takes its place", async () => {
  const directory = await directoryWithSecret();
  renameSync(join(directory, KEY), join(directory, "elsewhere"));
  await assert.rejects(ZavirariVadUziruStore.open(directory), UNAVAILABLE);
  assert.deepEqual(readdirSync(directory).sort(), ["elsewhere", DATABASE]);
});

test("a vault that was restored beside another key stays closed until it has its own", async () => {
  const directory = await directoryWithSecret();
  const key = readFileSync(join(directory, KEY));
  writeFileSync(join(directory, KEY), Buffer.alloc(32, 1));
  await assert.rejects(ZavirariVadUziruStore.open(directory), UNAVAILABLE);
  writeFileSync(join(directory, KEY), key);
  const vault = await ZavirariVadUziruStore.open(directory);
  assert.deepEqual(vault.readSecret(ANN, "service"), { revision: 1, secret: "secret" });
  vault.close();
});

test("a lost database whose log is still there is refused, and nothing takes its place", async () => {
  const directory = newDirectory();
  writeFileSync(join(directory, `${DATABASE}-wal`), "rows that were never moved into the database");
  await assert.rejects(ZavirariVadUziruStore.open(directory), { kind: "unsupported-legacy" });
  assert.deepEqual(readdirSync(directory), [`${DATABASE}-wal`]);
});

for (const [why, spoil] of [
  ["the key is a byte short", (directory) => writeFileSync(join(directory, KEY), Buffer.alloc(31))],
  ["others may read the key", (directory) => chmodSync(join(directory, KEY), 0o644)],
  ["others may read the database", (directory) => chmodSync(join(directory, DATABASE), 0o640)],
  ["others may enter the directory", (directory) => chmodSync(directory, 0o750)],
] satisfies [string, (directory: string) => void][]) {
  test(`a vault stays closed when ${why}`, { skip: process.platform === "win32" }, async () => {
    const directory = await directoryWithSecret();
    spoil(directory);
    await assert.rejects(ZavirariVadUziruStore.open(directory), UNAVAILABLE);
  });
}
