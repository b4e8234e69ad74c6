// A hub that saves one state after the other until it is killed, and tells of each before and after.
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import type { HubStateDocument } from "./hub-state.ts";
import type { HubStateMethods } from "./hub-state-file.ts";

const { owner, ready } = await WorkerOwner.open<HubStateMethods, { state: HubStateDocument }>(
  ownerEntry(import.meta.url, "hub-state"),
  { name: "Hub state", workerData: { path: process.argv[2] } },
);
const audit = Array(200).fill("a".repeat(1000));
for (let revision = ready.state.revision + 1; ; revision += 1) {
  console.log(`saving ${revision}`);
  await owner.call.save({ ...ready.state, revision, audit });
  console.log(`saved ${revision}`);
}
