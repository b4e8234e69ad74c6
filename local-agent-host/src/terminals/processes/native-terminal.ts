import { isFileError } from "@quillmoor/private-files/private-files";
import { type IPty, type IPtyForkOptions, spawn } from "node-pty";
import { nativeSystem } from "./session-drain.ts";

/** A terminal of the package, with what its types don't tell. */
export interface NativeTerminal extends IPty {
  readonly fd: number;
  readonly _socket: TerminalSocket;
  on(event: "close" | "error", listener: () => void): void;
  /** Closes the terminal, so that the kernel hangs up on every program in it. */
  destroy(): void;
}

interface TerminalSocket {
  readonly bytesRead: number;
  /** Once it is true, the descriptor's number may belong to another terminal. "close" may come later. */
  readonly destroyed: boolean;
  destroy(error?: Error): unknown;
}

/** More than the kernel keeps of what a program has printed. */
const UNREAD_BYTES = 131_072;

export function openTerminal(program: string, args: string[], options: IPtyForkOptions): NativeTerminal {
  const terminal = spawn(program, args, options) as NativeTerminal;
  // The package has closed the terminal then. Without a listener it would throw, and end all the others too.
  terminal.on("error", () => {});
  if (process.platform !== "win32") readBeforeClosing(terminal._socket);
  return terminal;
}

/**
 * The package closes a terminal 200 ms after its program has ended, read or not. On a busy machine that would lose the
 * program's last words, so it is read on until nothing comes. Programs left in the background may print for ever.
 */
function readBeforeClosing(socket: TerminalSocket): void {
  const close = socket.destroy.bind(socket);
  const closeOnceSilent = (bytesRead: number, limit: number) => {
    // By then, the loop has looked for output once more.
    setImmediate(() => {
      if (socket.bytesRead === bytesRead || socket.bytesRead > limit) close();
      else closeOnceSilent(socket.bytesRead, limit);
    });
  };
  socket.destroy = (error) => {
    if (error === undefined) closeOnceSilent(socket.bytesRead, socket.bytesRead + UNREAD_BYTES);
    else close(error);
    return socket;
  };
}

/** Ends a terminal whose program didn't stop when it was asked to. */
export function killTerminal(terminal: NativeTerminal, system = nativeSystem): void {
  if (system.platform === "win32") {
    terminal.kill();
    return;
  }
  try {
    system.signal(terminal.pid, "SIGKILL");
  } catch (error) {
    // Another user's program, such as `sudo`: once its terminal is closed, the kernel hangs up on everyone in it.
    if (isFileError(error, "EPERM")) terminal.destroy();
  }
}

export function hasEnded(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return isFileError(error, "ESRCH");
  }
}
