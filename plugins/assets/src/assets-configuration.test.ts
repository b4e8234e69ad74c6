/*
 * Kills a process that keeps saving settings and reserving capacity, then opens the same directory
 * and compares what it finds with what the process had reported. This goes on for several rounds
 * over one vault, so each process continues from what the killed one before it left. A report is
 * printed only after the worker has answered, which makes every reported write one that must have
 * lasted.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { linesUntilKilled } from "@quillmoor/encoding/testing/killed-process";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { Report } from "./assets-configuration.fixture.ts";
import { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import { DELIVERY, INSTALLED_KEY } from "./testing/test-installation.ts";
import { ZavirariVadUziruStore } from "./vault/zavirari-vad-uziru-store.ts";
import { WorkspaceBudgetStore } from "./workspaces/workspace-budget-store.ts";

const ANN = "actor:human://local/ann";
const KILLS = 5;

/** What a process had written when it was killed in the midst of its work. */
async function reportsUntilKilled(directory: string): Promise<Report[]> {
  const program = new URL(import.meta.resolve("./assets-configuration.fixture.ts"));
  // The number ranges from 2 to 31, so kills fall at different points. The process reports a
  // revision first and a reservation second, so two lines are enough for `revisions.at(-1)` to
  // exist.
  const lines = await linesUntilKilled(program, [directory, ANN], 2 + Math.floor(Math.random() * 30));
  return lines.map((line) => JSON.parse(line));
}

/**
 * The vault is closed as soon as `use` returns, even when it fails, so `use` must do all its work
 * synchronously.
 */
async function withVault(directory: string, use: (vault: ZavirariVadUziruStore) => void): Promise<void> {
  const vault = await ZavirariVadUziruStore.open(directory);
  try {
    use(vault);
  } finally {
    vault.close();
  }
}

function assertAllRowsOpen(directory: string, vault: ZavirariVadUziruStore): void {
  const connection = new DatabaseSync(join(directory, "zavirari-vad-uziru.sqlite"), { readOnly: true });
  // A second, read-only connection lists the rows, and the vault then has to read each of them by
  // account and host. The count keeps the loop from passing over an empty table, and shows that
  // repeated saves add no rows.
  const rows = connection.prepare("SELECT account, host FROM employee_git_credentials").all();
  connection.close();
  for (const { account, host } of rows) assert.notEqual(vault.readValue(`${account}`, `${host}`).credential, null);
  assert.equal(rows.length, 3);
}

test("what was confirmed is there when the process is killed, and everything can be read", async (t) => {
  const directory = temporaryDirectory(t);
  // Without an installation there is no capacity, and the process could reserve nothing.
  await withVault(directory, (vault) => new SandboxConfigurations(vault).adoptInstallation(DELIVERY, INSTALLED_KEY));

  // Kept across all rounds: a reservation from the first process must still be there after the
  // last kill.
  const reserved: string[] = [];
  for (let kill = 0; kill < KILLS; kill += 1) {
    const reports = await reportsUntilKilled(directory);
    const revisions = reports.flatMap((report) => ("revision" in report ? [report.revision] : []));
    reserved.push(...reports.flatMap((report) => ("reserved" in report ? [report.reserved] : [])));
    await withVault(directory, (vault) => {
      const { revision, document } = new SandboxConfigurations(vault).read(ANN);
      // A kill can fall between the write and its report. If 7 was the last revision reported, the
      // vault may hold 7 or 8, but neither 6 nor 9.
      const last = revisions.at(-1)!;
      assert.ok(revision === last || revision === last + 1, "at most one write got through that nobody heard of");
      // The process saves the number of the coming revision as the key, so revision 8 must hold
      // the key "8": number and content come from the same write.
      assert.equal(document.credentials[0]!.apiKey, `${revision}`);
      const { reservations } = new WorkspaceBudgetStore(vault, () => DELIVERY.capacity).read();
      assert.deepEqual(
        reserved.filter((key) => !reservations.some((reservation) => reservation.key === key)),
        [],
      );
      assertAllRowsOpen(directory, vault);
    });
  }
});
