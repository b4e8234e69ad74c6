import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";

// Its input ends with the process at the other end. What it kills may just have started something, so it looks again.
const GUARD = `
cat > /dev/null
while found=$(grep -ls "$0" /proc/[0-9]*/environ | cut -d / -f 3) && [ -n "$found" ]; do
  kill -KILL $found
  sleep 0.1
done`;

let isGuarded = false;

/** On Linux, whatever this process starts from now on ends with it, however it ends, and so does what that starts. */
export function leaveNothingRunning(): void {
  if (isGuarded) return;
  isGuarded = true;
  const mark = randomUUID();
  // It bears no mark itself, and gets no Ctrl+C.
  const env = { PATH: process.env.PATH };
  spawn("sh", ["-c", GUARD, mark], { env, detached: true, stdio: ["pipe", "ignore", "ignore"] }).unref();
  process.env.QUILLMOOR_TEST_PROCESS = mark;
}
