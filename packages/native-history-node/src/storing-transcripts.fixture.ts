// A process that runs the worker and stores ever longer histories, until it is killed. It tells of each one.
import { nativeHistory } from "./testing/native-history.ts";
import { TranscriptWorker } from "./testing/transcript-worker.ts";

const worker = new TranscriptWorker(process.argv[2]!);
for (let turns = 1; ; turns += 20) {
  const meta = await worker.call("meta", "thread");
  const source = { position: turns, identity: "1:2", path: "/transcript" };
  // Now and then all of it is stored anew.
  await worker.call("snapshot", "thread", nativeHistory(turns), source, `${turns}`, meta, turns % 3 === 0);
  console.log(turns);
}
