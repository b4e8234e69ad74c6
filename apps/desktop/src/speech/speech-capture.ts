import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { LineSplitter } from "@quillmoor/encoding/line-splitter";
import { parseSpeechHelperEvent, type SpeechEvent } from "./speech-helper-events.ts";

interface SpeechOptions {
  readonly language?: string | undefined;
  /** Null stands for the system's microphone. */
  readonly deviceId?: string | null | undefined;
}

type SpeechHelperCommand = ({ type: "start" } & SpeechOptions) | { type: "stop" } | { type: "cancel" };

const STOP_TIMEOUT_MS = 12_000;
const CANCEL_GRACE_MS = 1500;
const LAST_WORDS_MS = 500;
const MAX_UNREAD_BYTES = 1 << 20;

const BROKEN: SpeechEvent = { type: "error", code: "unknown", message: "原生语音组件意外退出，请重试" };
const TOO_SLOW: SpeechEvent = { type: "error", code: "network", message: "系统语音识别未能及时完成，请重试" };

/** One run of the speech helper. It has the microphone until it is gone. */
export class SpeechCapture {
  readonly closed: Promise<void>;
  readonly #helper: ChildProcessWithoutNullStreams;
  readonly #notify: (event: SpeechEvent) => void;
  readonly #lines = new LineSplitter();
  /** The last event is out, or nobody wants one any more. */
  #over = false;
  #stopTimer: NodeJS.Timeout | undefined;

  constructor(helperPath: string, options: SpeechOptions, notify: (event: SpeechEvent) => void) {
    this.#notify = notify;
    this.#helper = spawn(helperPath);
    const { promise, resolve } = Promise.withResolvers<void>();
    this.closed = promise;
    this.#helper.on("close", () => {
      this.#report(BROKEN);
      resolve();
    });
    // What the helper has started may hold its outputs for long. The microphone is free without that.
    this.#helper.on("exit", () => {
      setTimeout(() => {
        this.#helper.stdout.destroy();
        this.#helper.stderr.destroy();
      }, LAST_WORDS_MS).unref();
    });
    this.#helper.on("error", () => {}); // One that can't be started closes as well.
    this.#helper.stdin.on("error", () => this.#breakOff());
    this.#helper.stdout.on("data", (piece: Buffer) => this.#read(piece));
    this.#helper.stderr.resume();
    this.#command({ type: "start", ...options });
  }

  /** Has the helper finish what it has heard. False when it is finishing already. */
  stop(): boolean {
    if (this.#over || this.#stopTimer) return false;
    this.#command({ type: "stop" });
    this.#stopTimer = setTimeout(() => {
      this.#report(TOO_SLOW);
      void this.cancel();
    }, STOP_TIMEOUT_MS).unref();
    return true;
  }

  /** Ends the helper, and all events at once. */
  async cancel(): Promise<void> {
    this.#finish();
    this.#command({ type: "cancel" });
    const kill = setTimeout(() => this.#helper.kill("SIGKILL"), CANCEL_GRACE_MS).unref();
    await this.closed;
    clearTimeout(kill);
  }

  #read(piece: Buffer): void {
    if (this.#lines.held + piece.length > MAX_UNREAD_BYTES) this.#breakOff();
    if (this.#over) return;
    for (const line of this.#lines.push(piece)) {
      const event = parseSpeechHelperEvent(line.toString());
      if (event) this.#report(event);
      else this.#breakOff();
      if (this.#over) return;
    }
  }

  /** Events after the last one are dropped. */
  #report(event: SpeechEvent): void {
    if (this.#over) return;
    if (event.type === "end" || event.type === "error") this.#finish();
    this.#notify(event);
  }

  #finish(): void {
    this.#over = true;
    clearTimeout(this.#stopTimer);
  }

  #breakOff(): void {
    this.#report(BROKEN);
    this.#helper.kill();
  }

  #command(command: SpeechHelperCommand): void {
    this.#helper.stdin.write(`${JSON.stringify(command)}\n`);
  }
}
