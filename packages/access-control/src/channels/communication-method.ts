import { isText } from "@quillmoor/encoding/text-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { CollaborationError } from "../collaboration/core/fields.ts";
import type { CollaborationService } from "../collaboration/core/types.ts";

/** One communication command while it runs, inside its transaction. */
export interface RunningCommand {
  readonly service: CollaborationService;
  readonly database: SqlDatabase;
  /** The caller: current and admitted. */
  readonly context: ActorContext;
}

/** Answers synchronously. A method without an answer answers null. */
export type CommunicationMethod = (command: RunningCommand, params: unknown) => unknown;

export type MethodTable = Readonly<Record<string, CommunicationMethod>>;

/** A method whose parameters are a record with no other keys than these. Keys may be missing. */
export function taking<Key extends string>(
  keys: readonly Key[],
  run: (command: RunningCommand, params: { readonly [Name in Key]?: unknown }) => unknown,
): CommunicationMethod {
  return (command, params) => {
    const isRecord = typeof params === "object" && params !== null && !Array.isArray(params);
    if (!isRecord || !Object.keys(params).every((key) => keys.includes(key as Key))) throw invalidInput();
    return run(command, params as { readonly [Name in Key]?: unknown });
  };
}

export function identifier(value: unknown): string {
  if (!isText(value, { max: 2048 })) throw invalidInput();
  return value;
}

export function invalidInput(): CollaborationError {
  return new CollaborationError(400, "invalid_input");
}
