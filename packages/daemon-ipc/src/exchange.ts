import type { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";
import { type DaemonFatalFrame, isDaemonFrame } from "./frames.ts";

interface Exchange<Answer> {
  /** Sends what is to be answered. */
  ask(): void | Promise<void>;
  /** The answer that a frame brings, or undefined for one that is none. What it throws is the exchange's failure. */
  read(frame: unknown): Answer | undefined;
  readonly withinMs: number;
  readonly timedOut: string;
  /** What the end of the connection means, with its error or null for a clean end. */
  ended(error: Error | null): Error;
}

/** How often an exchange looks at its time. Every limit is a multiple of it. */
const LOOK_MS = 250;

/** Asks and waits for the one answer. The channel stays as it is, and what comes behind the answer waits in it. */
export function exchange<Answer>(channel: DaemonJsonLineChannel, step: Exchange<Answer>): Promise<Answer> {
  return new Promise<Answer>((resolve, reject) => {
    let leftMs = step.withinMs;
    // After a standstill of this process, or of the whole machine, one look is due. Then what has arrived is read.
    const looks = setInterval(() => {
      leftMs -= LOOK_MS;
      if (leftMs <= 0) fail(new Error(step.timedOut));
    }, LOOK_MS);
    const unsubscribeMessage = channel.subscribeMessage((frame) => {
      try {
        const answer = step.read(frame);
        if (answer === undefined) return;
        settle();
        resolve(answer);
      } catch (error) {
        fail(error);
      }
    });
    const unsubscribeClose = channel.subscribeClose((error) => fail(step.ended(error)));
    const settle = () => {
      clearInterval(looks);
      unsubscribeMessage();
      unsubscribeClose();
    };
    const fail = (error: unknown) => {
      settle();
      reject(error);
    };
    const ask = async () => step.ask();
    ask().catch(fail);
  });
}

/** A reader's way to end its exchange when the daemon refuses. */
export function refuseFatal(frame: unknown): void {
  if (isDaemonFrame(frame, "daemon/fatal")) throw fatalError(frame);
}

function fatalError({ code, message }: DaemonFatalFrame): Error {
  return new Error(`${code}: ${message}`);
}
