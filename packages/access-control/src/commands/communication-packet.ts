import type { ActorContext, ActorRecord, CredentialRow } from "@quillmoor/identity-core/types";
import type { PersonalReadGuard } from "../assistants/owner-reads.ts";
import type { ChannelChange } from "../channels/channel-records.ts";

/** One communication command, on its way from the network side to the storage. */
export interface CommunicationRequest {
  readonly context: ActorContext;
  readonly method: string;
  readonly params: unknown;
  /** The engine host for which an assistant's thread command runs. */
  readonly executionScope?: { readonly serverId: string; readonly hostId: string };
}

/** What a communication command answers, with everything that the network side publishes once it has committed. */
export interface CommunicationPacket {
  readonly result: unknown;
  readonly changes: readonly ChannelChange[];
  readonly createdActors: readonly ActorRecord[];
  readonly createdCredential?: CredentialRow;
  /** Absent when the command revoked none. */
  readonly retiredCredentials?: readonly string[];
  readonly personalReadGuard?: PersonalReadGuard;
  readonly changedGrants?: true;
}
