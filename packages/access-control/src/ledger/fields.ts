import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";

/** A refusal that callers answer with its status and code. */
export class CollaborationError extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string) {
    super(code === "model_catalog_unavailable" ? "Models are temporarily unavailable. Try again later." : code);
    this.status = status;
    this.code = code;
  }
}

/** An error whose message is the code. Callers tell it from a `CollaborationError` by its missing status. */
export function plainError(code: string): Error {
  return new Error(code);
}

/** `plainError` with the code as a member too, and the status that its caller answers with where there is one. */
export function codedError(code: string, status?: number): Error & { code: string; status?: number } {
  return Object.assign(new Error(code), { code, ...(status !== undefined && { status }) });
}

/** The longest text that anybody writes to an actor or into a conversation. */
export const MAX_CONTENT = 16_384;

/** A text that says something and holds no control character but tab, line feed and carriage return. */
export function text(value: unknown, max = 256): string {
  if (!isText(value, { max, blank: false, controls: "no C0 but tab, LF and CR" })) {
    throw new CollaborationError(400, "invalid_field");
  }
  return value;
}

/** A text that the caller may leave out. Null is not left out. */
export function optionalText(value: unknown, max?: number): string | undefined {
  return value === undefined ? undefined : text(value, max);
}

/** The key under which a client repeats a creation. It may travel in a header, so it stays on one line. */
export function creationOperationKey(value: unknown): string {
  const key = text(value, 128);
  if (!isText(key, { max: 128, controls: "no C0 or DEL" })) throw new CollaborationError(400, "invalid_operation_key");
  return key;
}

export function record(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new CollaborationError(400, "invalid_body");
  return value;
}

/** A record that holds no other key than these. Keys may be missing. */
export function fields(value: unknown, keys: readonly string[]): Record<string, unknown> {
  const body = record(value);
  if (!hasMembers(body, [], keys)) throw new CollaborationError(400, "unexpected_field");
  return body;
}

// Most communication commands refuse their parameters in one word, whatever is wrong with them.

export function invalidInput(): never {
  throw new CollaborationError(400, "invalid_input");
}

/** As `fields`, for the parameters of such a command. */
export function parameters(value: unknown, keys: readonly string[]): Readonly<Record<string, unknown>> {
  return isRecord(value) && hasMembers(value, [], keys) ? value : invalidInput();
}

export function identifier(value: unknown, max = 2048): string {
  return isText(value, { max }) ? value : invalidInput();
}
