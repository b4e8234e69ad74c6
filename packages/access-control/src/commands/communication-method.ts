import type { ActorContext, ActorRecord, CredentialRow } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { PersonalReadGuard } from "../assistants/owner-reads.ts";
import type { PersonalAssistants } from "../assistants/personal-assistants.ts";
import type { Collaboration } from "../collaboration/collaboration.ts";
import { identifier, parameters } from "../ledger/fields.ts";

/** One communication command while it runs, inside its transaction. */
export interface RunningCommand {
  readonly service: Collaboration;
  readonly database: SqlDatabase;
  /** The caller: current and admitted. */
  readonly context: ActorContext;
  readonly assistants: PersonalAssistants;
  readonly published: Published;
}

/** What else a command leaves for the network side, besides its result and its channel changes. */
export interface Published {
  readonly createdActors: ActorRecord[];
  createdCredential?: CredentialRow;
  personalReadGuard?: PersonalReadGuard;
  changedGrants?: true;
}

/** Answers synchronously. A method without an answer answers null. */
export type CommunicationMethod = ((command: RunningCommand, params: unknown) => unknown) & {
  /** It writes nothing, and so it runs beside whoever does. */
  readonly onlyReads?: true;
  /** It gives or takes a right: the network side has to read its rights anew. */
  readonly changesGrants?: true;
};

export type MethodTable = Readonly<Record<string, CommunicationMethod>>;

/** A method whose parameters are a record with no other keys than these. Keys may be missing. */
export function taking<Key extends string>(
  keys: readonly Key[],
  run: (command: RunningCommand, params: { readonly [Name in Key]?: unknown }) => unknown,
): CommunicationMethod {
  return (command, params) => run(command, parameters(params, keys) as { readonly [Name in Key]?: unknown });
}

/** The same for one that writes nothing but temporary tables. */
export function reading<Key extends string>(...method: Parameters<typeof taking<Key>>): CommunicationMethod {
  return onlyReads(taking(...method));
}

export function onlyReads(method: CommunicationMethod): CommunicationMethod {
  return Object.assign(method, { onlyReads: true } as const);
}

export function changingGrants(method: CommunicationMethod): CommunicationMethod {
  return Object.assign(method, { changesGrants: true } as const);
}

export function optionalIdentifier(value: unknown): string | undefined {
  return value === undefined ? undefined : identifier(value);
}
