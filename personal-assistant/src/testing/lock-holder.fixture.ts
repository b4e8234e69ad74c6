// A process of its own that takes a memory's lock again and again until it is killed, and says when it isn't alone.
import { isFileError } from "@quillmoor/private-files/private-files";
import { takeExclusiveFile } from "@quillmoor/sqlite-node/exclusive-file";
import { RootLock } from "../memory/root-lock.ts";

const [root, witness] = process.argv.slice(2) as [string, string];
const lock = new RootLock(root);
// Nobody would end it after its test.
const parent = process.ppid;

for (let isFirst = true; process.ppid === parent; ) {
  try {
    lock.acquire();
  } catch (error) {
    // Others were faster for a quarter of a second.
    if (isFileError(error, "MEMORY_BUSY")) continue;
    throw error;
  }
  // The system frees the witness with its holder, so only a second one alive finds it taken.
  const leave = takeExclusiveFile(witness);
  if (isFirst) console.log("held");
  isFirst = false;
  const end = performance.now() + Math.random() * 2;
  while (performance.now() < end);
  leave();
  lock.release();
}
