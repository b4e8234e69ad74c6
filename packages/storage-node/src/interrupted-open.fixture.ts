// A process of its own that opens server directories, until it is killed.
import { cpSync, renameSync } from "node:fs";
import { join } from "node:path";
import { openServerDatabase } from "./server-database.ts";

const [task, directory, template] = process.argv.slice(2) as [string, string, string];

if (task === "open-copies") {
  for (let number = 0; ; number += 1) {
    const copy = join(directory, String(number));
    cpSync(template, `${copy}.partial`, { recursive: true });
    renameSync(`${copy}.partial`, copy);
    const owner = await openServerDatabase(copy);
    await owner.close();
    if (number === 0) process.send?.("working");
  }
}

if (task === "open-when-told") {
  process.on("message", async () => {
    try {
      const owner = await openServerDatabase(directory);
      process.send?.(owner.outcome.status);
    } catch (error) {
      process.send?.((error as { code?: string }).code);
    }
  });
  process.send?.("ready");
}
