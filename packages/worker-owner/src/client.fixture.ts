/*
 * Serves a set of small methods from a worker thread, several of which fail in one particular way.
 * The start data decides whether opening waits, fails or exits and whether closing fails. Two
 * module variables carry state between calls: the log, and the promise that one call holds and
 * another resolves.
 */
import { WorkerOwnerFatal } from "./protocol.ts";
import { serveWorkerOwner } from "./server.ts";

/** How a test wants the owner to open and close. */
export interface StartData {
  /** Opening waits until this turns from 0. */
  readonly gate?: Int32Array<SharedArrayBuffer>;
  readonly failsToOpen?: boolean;
  readonly exitsOnOpening?: boolean;
  readonly failsToClose?: boolean;
}

export class Refusal extends Error {
  override readonly name = "Refusal";
  readonly code: string;
  readonly retry = () => {};

  constructor(code: string) {
    super(`Refused with ${code}`);
    this.code = code;
  }
}

export type FixtureMethods = typeof methods;

const finished: string[] = [];
let letGo: PromiseWithResolvers<string> | undefined;

const methods = {
  echo: (value: unknown) => value,
  log: (entry: string) => finished.push(entry),
  finished: () => finished,
  hold: () => {
    letGo = Promise.withResolvers<string>();
    return letGo.promise;
  },
  letGo: () => {
    letGo?.resolve("let go");
    return "done";
  },
  // Listed below as a concurrent read although it is async, which the owner treats as fatal.
  readLater: async () => {
    throw new Error("Nobody hears this");
  },
  refuse: (code: string) => {
    throw new Refusal(code);
  },
  fail: (name: string) => {
    if (name === "TypeError") throw new TypeError("Wrong type");
    throw name;
  },
  answerFunction: () => () => {},
  loseState: () => {
    throw new WorkerOwnerFatal("Rollback failed");
  },
  crash: () => {
    // Thrown outside the call, the error is uncaught and ends the worker instead of rejecting this
    // call.
    setImmediate(() => {
      throw new Error("Crashed");
    });
    return new Promise(() => {});
  },
  exit: () => process.exit(0),
};

serveWorkerOwner(async ({ gate, failsToOpen, exitsOnOpening, failsToClose }: StartData) => {
  // If the gate has already turned, the value is a plain string and no promise; await takes both.
  if (gate !== undefined) await Atomics.waitAsync(gate, 0, 0).value;
  if (exitsOnOpening) process.exit(0);
  if (failsToOpen) throw new Refusal("corrupt");
  return {
    ready: { opened: true },
    methods,
    concurrentReads: ["letGo", "readLater"],
    close() {
      if (failsToClose) throw new Error("Can't close");
    },
  };
});
