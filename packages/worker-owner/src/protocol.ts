/** Asks the owner to close; never looked up among its methods. */
export const CLOSE_METHOD = "__close__";

export interface WorkerOwnerRequest {
  readonly id: number;
  readonly method: string;
  readonly args: readonly unknown[];
}

/** A reply is a failure exactly when it has an `error` field. */
export type WorkerOwnerReply =
  | { readonly id: number; readonly value?: unknown }
  | { readonly id: number; readonly error: SerializedError; readonly fatal: boolean };

/** Sent once, when the worker's open function has finished. */
export type WorkerOwnerReady =
  { readonly ready: true; readonly value?: unknown } | { readonly ready: false; readonly error: SerializedError };

export interface SerializedError {
  readonly name: string;
  readonly message: string;
  readonly fields: Readonly<Record<string, unknown>>;
}

/** Raised by an owner that can no longer vouch for the state of its resource; its client never calls it again. */
export class WorkerOwnerFatal extends Error {
  override readonly name: string = "WorkerOwnerFatal";
}

/** An error as it crosses the port: its name, message and own fields, but neither stack nor cause. */
export function serializeError(thrown: unknown): SerializedError {
  if (!(thrown instanceof Error)) return { name: "Error", message: textOf(thrown), fields: {} };
  const fields: Record<string, unknown> = {};
  for (const name of Object.keys(thrown)) {
    // A class may have made these three visible by declaring them as fields.
    if (name === "message" || name === "stack" || name === "cause") continue;
    try {
      fields[name] = structuredClone(thrown[name as keyof Error]);
    } catch {
      // What can't cross the port stays behind; the rest still tells the caller what happened.
    }
  }
  return { name: textOf(thrown.name), message: textOf(thrown.message), fields };
}

function textOf(thrown: unknown): string {
  try {
    return String(thrown);
  } catch {
    return Object.prototype.toString.call(thrown);
  }
}

export type ErrorClass = abstract new (...args: never[]) => Error;

/** The thrower's error on this side of the port; of its own class only when that class is among `classes`. */
export function rebuildError({ name, message, fields }: SerializedError, classes: readonly ErrorClass[]): Error {
  const errorClass = classes.find((candidate) => candidate.name === name);
  // The class's own constructor would format the message anew, so only Error's runs.
  const error: Error = Reflect.construct(Error, [message], errorClass ?? Error);
  if (errorClass !== undefined) error.stack = `${name}: ${message}`;
  // Defined, not assigned: a class may have an accessor of that name.
  Object.defineProperties(error, Object.getOwnPropertyDescriptors(fields));
  if (errorClass === undefined && name !== "Error") error.name = name;
  return error;
}
