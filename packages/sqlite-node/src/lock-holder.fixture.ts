// A process of its own that takes a lock when told to on its standard input, and keeps it until it is killed.
import { takeExclusiveFile } from "./exclusive-file.ts";
import { lockFileExclusive } from "./locks.ts";
import { acquireProcessWriter } from "./writer-lock.ts";

const [kind, path] = process.argv.slice(2) as ["writer" | "short" | "file", string];

console.log("ready");
process.stdin.once("data", async () => {
  try {
    if (kind === "writer") acquireProcessWriter(path);
    else if (kind === "file") takeExclusiveFile(path);
    else await lockFileExclusive(path, { retries: 0 });
    console.log("held");
  } catch (error) {
    console.log((error as { code?: string }).code);
  }
});
