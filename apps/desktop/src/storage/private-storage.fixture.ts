// Writes entries in rounds, and tells each round that has been flushed, until it is killed.
import { openFilePrivateStorage } from "./private-storage.ts";

const storage = await openFilePrivateStorage(process.argv[2]!);
for (let round = 1; ; round += 1) {
  for (const key of ["a", "b", "c"]) storage.write(key, `${round}:${"x".repeat(60_000)}`);
  await storage.flush();
  process.send!(round);
}
