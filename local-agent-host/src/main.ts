// The terminal owner as a program of its own: terminals go on here when a window or the daemon ends.
import { startTerminalPtyOwner } from "./terminals/owner/terminal-owner.ts";

const [mode, directory, endpoint] = process.argv.slice(2);
if (mode !== "--terminal-pty-owner" || directory === undefined || endpoint === undefined) {
  console.error("Usage: local-agent-host --terminal-pty-owner <directory> <endpoint>");
  process.exit(1);
}

let ending = false;
const stop = await startTerminalPtyOwner(directory, endpoint, { onIdle: end });
// Not `once`: a second Ctrl+C would find no listener, and end the process in the middle of its ending.
process.on("SIGINT", end);
process.on("SIGTERM", end);

/** Whoever asks again joins the ending that is under way. */
function end(): void {
  if (ending) return;
  ending = true;
  stop().then(
    () => process.exit(0),
    (error) => {
      console.error(error);
      process.exit(1);
    },
  );
}
