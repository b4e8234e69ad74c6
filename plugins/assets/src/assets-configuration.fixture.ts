// Saves settings and reserves capacity until it is killed, and reports each write that the assets worker has confirmed.
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import type { AssetsMethods } from "./assets-storage.ts";
import { E2B_ORIGINS } from "./deployment.ts";
import { accessTo } from "./testing/proofs.ts";

/** The new revision of the settings, or a new reservation's key. */
export type Report = { readonly revision: number } | { readonly reserved: string };

const [directory, account] = process.argv.slice(2) as [string, string];
const report = (written: Report) => console.log(JSON.stringify(written));

const { owner } = await WorkerOwner.open<AssetsMethods>(ownerEntry(import.meta.url, "assets-configuration"), {
  name: "Assets",
  workerData: { directory },
});
const access = accessTo(account);
const credential = { name: "Mine", apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox };
let { revision, credentials } = await owner.call.snapshot(access);
for (;;) {
  const action = {
    revision,
    action: "save-credential",
    id: credentials[0]?.id,
    ...credential,
    apiKey: `${revision + 1}`,
  };
  ({ revision, credentials } = await owner.call.update(access, action));
  report({ revision });
  const workspace = { id: crypto.randomUUID(), owner: account, backend: "e2b" };
  const receipt = await owner.call.workspaceBudgetReserve("ordinary", workspace, { cpuMillis: 1, memoryBytes: 1 });
  report({ reserved: receipt.slice(0, 64) });
}
