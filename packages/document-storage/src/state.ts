import { isPlainFileName } from "@quillmoor/private-files/private-files";
import { requireSynchronous } from "@quillmoor/sql/synchronous";

/** What a change answers: with `next` the new document, without it the document stays. `next` is never null. */
export interface StateDocumentChange<Result> {
  readonly result: Result;
  readonly next?: unknown;
}

/** Small JSON documents that a service reads when it starts and replaces as a whole. */
export interface StateDocumentStore {
  /** Null when there is no such document. */
  read(key: string): Promise<unknown>;
  /** Runs the change while nobody else writes the document, and gives its result once the new document is stored. */
  update<Result>(key: string, change: (current: unknown) => StateDocumentChange<Result>): Promise<Result>;
}

export class StateDocumentCorruptError extends Error {
  override readonly name = "StateDocumentCorruptError";
  readonly key: string;

  constructor(key: string) {
    super(`State document ${key} is not valid JSON; the original was retained`);
    this.key = key;
  }
}

export class StateDocumentNotPrivateError extends Error {
  override readonly name = "StateDocumentNotPrivateError";

  constructor() {
    super("State document is not a private file");
  }
}

export class StateAsyncChangeError extends Error {
  override readonly name = "StateAsyncChangeError";

  constructor() {
    super("State document changes must be synchronous");
  }
}

export function validateStateKey(key: string): string {
  if (!isPlainFileName(key)) throw new TypeError("Invalid state document key");
  return key;
}

/** The change's result, and the JSON text of the new document when there is one. */
export function stateChangeOutcome<Result>(change: StateDocumentChange<Result>): { result: Result; json?: string } {
  const answer = requireSynchronous(change, () => new StateAsyncChangeError());
  const { result } = answer;
  return "next" in answer ? { result, json: documentText(answer.next) } : { result };
}

function documentText(value: unknown): string {
  const json = value === undefined ? "null" : jsonText(value);
  // A number that is none has this text too; a document that holds it could never be read again.
  if (json === "null") throw new TypeError("State documents cannot be written as null");
  if (json === undefined) throw new TypeError("State documents must be JSON");
  return json;
}

function jsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    // The reason may name what is in the document.
    return undefined;
  }
}
