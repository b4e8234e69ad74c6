// A process of its own that opens a server directory when it is told to, and stays its owner until it is killed.
import { openServerDatabase } from "./server-database.ts";

process.on("message", async () => {
  try {
    const owner = await openServerDatabase(process.argv[2]!);
    process.send?.(owner.outcome.status);
  } catch (error) {
    process.send?.((error as { code?: string }).code);
  }
});
process.send?.("ready");
