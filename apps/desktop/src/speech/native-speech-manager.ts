import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import { SpeechCapture } from "./speech-capture.ts";
import { isSpeechId, type SpeechEvent } from "./speech-helper-events.ts";

const PROBE_LIMITS = { timeout: 10_000, maxBuffer: 1 << 20 };

const run = promisify(execFile);

/** Runs the system's speech recognition, for one page at a time. The recognition itself is a program of its own. */
export class NativeSpeechManager {
  readonly #helperPath: string;
  #active: { readonly owner: number; readonly id: string; readonly capture: SpeechCapture } | null = null;
  #closing = false;

  constructor(helperPath: string) {
    this.#helperPath = helperPath;
  }

  /** What the system can recognise in this language, and with which microphones. */
  async probe(language: string): Promise<Record<string, unknown>> {
    const { stdout } = await run(this.#helperPath, ["--probe", language], PROBE_LIMITS);
    const result: unknown = JSON.parse(stdout);
    if (
      !isRecord(result) ||
      typeof result.supported !== "boolean" ||
      typeof result.supportsOnDeviceRecognition !== "boolean" ||
      !Array.isArray(result.devices)
    ) {
      throw new Error("Invalid speech metadata");
    }
    return result;
  }

  /** @param owner the id of the page that asks */
  start(
    owner: number,
    id: unknown,
    { language, deviceId }: { readonly language?: unknown; readonly deviceId?: unknown },
    notify: (event: SpeechEvent & { readonly sessionId: string }) => void,
  ): void {
    if (this.#closing) throw new Error("Native speech is closing");
    if (this.#active) throw new Error("Microphone is busy in another input session");
    if (!isSpeechId(id)) throw new TypeError("Invalid speech session");
    if (language !== undefined && !isText(language, { max: 128, empty: true })) {
      throw new TypeError("Invalid speech language");
    }
    if (deviceId !== undefined && deviceId !== null && !isText(deviceId, { max: 1024, empty: true })) {
      throw new TypeError("Invalid microphone");
    }
    const capture = new SpeechCapture(this.#helperPath, { language, deviceId }, (event) =>
      notify({ sessionId: id, ...event }),
    );
    this.#active = { owner, id, capture };
    void capture.closed.then(() => {
      this.#active = null;
    });
  }

  stop(owner: number, id: unknown): boolean {
    return this.#find(owner, id)?.stop() ?? false;
  }

  /** Done when the microphone is free. */
  async cancel(owner: number, id: unknown): Promise<boolean> {
    const capture = this.#find(owner, id);
    await capture?.cancel();
    return capture !== undefined;
  }

  /** The page is gone, or shows another document. */
  async releaseOwner(owner: number): Promise<void> {
    if (this.#active?.owner === owner) await this.#active.capture.cancel();
  }

  async close(): Promise<void> {
    this.#closing = true;
    await this.#active?.capture.cancel();
  }

  #find(owner: number, id: unknown): SpeechCapture | undefined {
    return this.#active?.owner === owner && this.#active.id === id ? this.#active.capture : undefined;
  }
}
