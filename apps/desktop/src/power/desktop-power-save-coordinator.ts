import { isRecord } from "@quillmoor/encoding/value-rules";
import type { SleepBlocker } from "./sleep-blocker.ts";

const GRACE_MS = 60_000;
const MAX_SILENCE_MS = 30 * 60_000;

/** The daemon's hosts whose threads run on this machine. */
const LOCAL_DAEMON_HOSTS: readonly unknown[] = ["local", "local-codex"];

/** No other frame begins or ends a turn. One search over the text costs far less than parsing it. */
const LIFECYCLE_FRAME_HINT = /"(?:turn\/(?:started|completed)|thread\/(?:status\/changed|closed|archived|deleted))"/;

const WAITING_FLAGS: readonly unknown[] = ["waitingOnApproval", "waitingOnUserInput"];

/**
 * Keeps the machine awake while agents work on it. It learns of their turns from what the daemon tells the workbench
 * page, and sees each of these payloads before the page does.
 */
export class DesktopPowerSaveCoordinator {
  readonly #blocker: SleepBlocker;
  readonly #onChange: () => void;
  /** The threads with a running turn: `bridge NUL host NUL thread`, since each bridge tells of its own. */
  readonly #activeThreads = new Set<string>();
  /** Stands for all turns that run now; null while none does. What begins after a pause is another work. */
  work: symbol | null = null;
  /** Whether we want the machine awake. The system may refuse, and isn't asked again at each frame. */
  #blocking = false;
  #release: NodeJS.Timeout | undefined;
  #closed = false;

  constructor(blocker: SleepBlocker, onChange: () => void) {
    this.#blocker = blocker;
    this.#onChange = onChange;
  }

  get activeCount(): number {
    return this.#activeThreads.size;
  }

  get isBlocking(): boolean {
    return this.#blocker.held;
  }

  observeDaemonPayload(bridgeId: number, payload: unknown): void {
    if (this.#closed || !isRecord(payload)) return;
    const { type, hostId, status, frame } = payload;
    if (type === "fatal") this.releaseBridge(bridgeId);
    if (!LOCAL_DAEMON_HOSTS.includes(hostId)) return;
    const host = `${bridgeId}\0${hostId}\0`;
    if (type === "host/status" && isRecord(status) && (status.state === "closed" || status.state === "failed")) {
      this.#forget((thread) => thread.startsWith(host));
    }
    if (type !== "host/frame" || typeof frame !== "string") return;
    if (this.#activeThreads.size > 0) this.#stayAwake();
    const change = LIFECYCLE_FRAME_HINT.test(frame) ? readThreadChange(frame) : null;
    if (change?.running) this.#count(host + change.threadId);
    else if (change) this.#forget((thread) => thread === host + change.threadId);
  }

  /** Forgets the threads that were seen through a bridge that is gone. */
  releaseBridge(bridgeId: number): void {
    this.#forget((thread) => thread.startsWith(`${bridgeId}\0`));
  }

  close(): void {
    this.#closed = true;
    this.#activeThreads.clear();
    clearTimeout(this.#release);
    this.#blocker.release();
  }

  #count(thread: string): void {
    // The system may have ended the blocker, as a log-out does.
    this.#blocking &&= this.#blocker.held;
    const changed = !this.#activeThreads.has(thread) || !this.#blocking;
    this.#activeThreads.add(thread);
    this.work ??= Symbol();
    this.#stayAwake();
    if (changed) this.#onChange();
  }

  #forget(isGone: (thread: string) => boolean): void {
    const gone = [...this.#activeThreads].filter(isGone);
    if (gone.length === 0) return;
    for (const thread of gone) this.#activeThreads.delete(thread);
    if (this.#activeThreads.size === 0) this.work = null;
    // The next turn often follows at once.
    if (this.#activeThreads.size === 0 && this.#blocking) this.#sleepAfter(GRACE_MS);
    this.#onChange();
  }

  #stayAwake(): void {
    if (!this.#blocking) this.#blocker.hold();
    this.#blocking = true;
    // A host that has nothing to say for so long is stuck, and its turn no reason to stay awake.
    this.#sleepAfter(MAX_SILENCE_MS);
  }

  #sleepAfter(ms: number): void {
    clearTimeout(this.#release);
    this.#release = setTimeout(() => {
      this.#blocking = false;
      this.#blocker.release();
      this.#onChange();
    }, ms).unref();
  }
}

/** What a host's notification says of a thread's turn, if it says anything. */
function readThreadChange(frame: string): { threadId: string; running: boolean } | null {
  const message = parseRecord(frame);
  // Only a notification has no id.
  if (!message || "id" in message || !isRecord(message.params)) return null;
  const { threadId, status } = message.params;
  if (typeof threadId !== "string" || threadId === "") return null;
  const running = isRunning(message.method, status);
  return running === null ? null : { threadId, running };
}

function isRunning(method: unknown, status: unknown): boolean | null {
  switch (method) {
    case "turn/started":
      return true;
    case "turn/completed":
    case "thread/closed":
    case "thread/archived":
    case "thread/deleted":
      return false;
    case "thread/status/changed":
      return isRecord(status) ? isActive(status) : null;
    default:
      return null;
  }
}

function isActive({ type, activeFlags }: Record<string, unknown>): boolean | null {
  if (type === "idle" || type === "notLoaded" || type === "systemError") return false;
  if (type !== "active") return null;
  const waits =
    Array.isArray(activeFlags) && activeFlags.length > 0 && activeFlags.every((flag) => WAITING_FLAGS.includes(flag));
  return !waits;
}

function parseRecord(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
