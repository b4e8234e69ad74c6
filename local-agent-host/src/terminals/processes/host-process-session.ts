import type {
  ProcessContext,
  ProcessScope,
  ProcessSnapshot,
  ProcessSummary,
  TerminalOwnerEvent,
  TerminalSize,
} from "../terminal-protocol.ts";
import { hasEnded, killTerminal, type NativeTerminal, openTerminal } from "./native-terminal.ts";
import type { OutputTurns } from "./output-turns.ts";
import { ReplayWindow } from "./replay-window.ts";
import { terminalProcessSession } from "./session-drain.ts";
import { TerminalInput } from "./terminal-input.ts";

const PIECE_BYTES = 16_384;
const KILL_AFTER_MS = 1000;

export interface HostProcessStart {
  readonly processHandle: string;
  readonly command: readonly string[];
  readonly size: TerminalSize;
  readonly env: Readonly<Record<string, string>>;
  readonly context: ProcessContext;
  readonly quotaOwner: string;
  readonly owner: string | undefined;
  readonly scope: ProcessScope | undefined;
}

/** What a session tells while its program runs. */
interface HostProcessReceiver {
  readonly outputTurns: OutputTurns;
  emit(event: TerminalOwnerEvent): void;
  exited(): void;
}

/** A program on a terminal of its own, and its last output. */
export class HostProcessSession {
  readonly processHandle: string;
  readonly context: ProcessContext;
  readonly quotaOwner: string;
  readonly owner: string | undefined;
  readonly scope: ProcessScope | undefined;
  readonly processSession: ReturnType<typeof terminalProcessSession>;
  /** When the session's conversation was first released. */
  archiveStopAt: number | undefined;
  readonly #receiver: HostProcessReceiver;
  readonly #replay: ReplayWindow;
  readonly #terminal: NativeTerminal;
  readonly #input: TerminalInput;
  #exitCode: number | null = null;
  #killTimer: NodeJS.Timeout | undefined;

  constructor(start: HostProcessStart, receiver: HostProcessReceiver) {
    const { processHandle, command, size, env, context, quotaOwner, owner, scope } = start;
    this.processHandle = processHandle;
    this.context = context;
    this.quotaOwner = quotaOwner;
    this.owner = owner;
    this.scope = scope;
    this.#receiver = receiver;
    this.#replay = new ReplayWindow(processHandle);
    const options = { name: "xterm-256color", cols: size.cols, rows: size.rows, cwd: context.cwd, env };
    this.#terminal = openTerminal(context.shell, command.slice(1), options);
    // Before anything that could fail: a program that nobody listens to would run on without a session.
    this.#terminal.onData((text) => this.#forward(Buffer.from(text)));
    this.#terminal.onExit(({ exitCode, signal }) => this.#end(signal ? 128 + signal : exitCode));
    this.#input = new TerminalInput(this.#terminal);
    this.processSession = terminalProcessSession(this.#terminal.pid);
  }

  get phase(): "running" | "exited" {
    return this.#exitCode === null ? "running" : "exited";
  }

  /** True a while before the phase says so: first the terminal's last output is read. */
  get hasEnded(): boolean {
    return hasEnded(this.#terminal.pid);
  }

  /** The number of the last piece of output, or 0. */
  get sequence(): number {
    return this.#replay.newest;
  }

  /** False a moment before the exit is known, too: by then the terminal's descriptor may belong to another one. */
  get takesInput(): boolean {
    return this.phase === "running" && !this.#terminal._socket.destroyed;
  }

  summary(after = this.sequence): ProcessSummary {
    return {
      context: this.context,
      processHandle: this.processHandle,
      phase: this.phase,
      exitCode: this.#exitCode,
      nextSequence: this.sequence,
      truncated: this.#replay.isTruncatedAfter(after),
    };
  }

  snapshot(after: number): ProcessSnapshot {
    return { ...this.summary(after), output: this.#replay.after(after) };
  }

  write(bytes: Buffer): void {
    this.#input.write(bytes);
  }

  resize({ cols, rows }: TerminalSize): void {
    this.#terminal.resize(cols, rows);
  }

  /** Asks the program to stop, and kills it when it still runs a second later. */
  terminate(): void {
    if (this.#killTimer !== undefined || this.phase === "exited") return;
    this.#terminal.kill();
    this.#killTimer = setTimeout(() => killTerminal(this.#terminal), KILL_AFTER_MS).unref();
  }

  #forward(output: Buffer): void {
    for (let start = 0; start < output.length; start += PIECE_BYTES) {
      const params = this.#replay.add(output.subarray(start, start + PIECE_BYTES));
      this.#receiver.emit({ method: "process/outputDelta", params });
    }
    this.#receiver.outputTurns.afterOutput(this.#terminal);
  }

  #end(exitCode: number): void {
    this.#exitCode = exitCode;
    this.#receiver.exited();
    clearTimeout(this.#killTimer);
    this.#receiver.emit({ method: "process/exited", params: { processHandle: this.processHandle, exitCode } });
  }
}
