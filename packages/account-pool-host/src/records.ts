import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";

/** The opened store, as the ledger works on it. */
export interface ModelGatewayStorage {
  readonly database: SqlDatabase;
  readonly outcome: ManagedDatabaseOutcome;
  close(): void;
}

/** What one actor may spend. Times are in ms since the epoch and tokens whole numbers, here and below. */
export interface GatewayLimit {
  /** Settled and held tokens together, within one calendar month in UTC. */
  readonly monthlyTokens: number;
  /** What each request holds until it is settled. */
  readonly requestTokens: number;
  /** How many requests may be unresolved at one time. */
  readonly concurrency: number;
  /** Names the write that a change builds on; 1 after the first. */
  readonly revision: number;
}

/** An actor's own cap on top of its limit; without one `monthlyTokens` is null and the revision 0. */
export interface GatewayPersonalLimit {
  readonly monthlyTokens: number | null;
  readonly revision: number;
}

/** A delegated authority: the authorizer pays for one model on one thread until a deadline. */
export interface GatewayExecution {
  readonly id: string;
  readonly thread: string;
  readonly authorizer: string;
  readonly executor: string | null;
  readonly model: string;
  /** The execution that it was delegated from. */
  readonly parent: string | null;
  readonly expiresAt: number;
  readonly state: "active" | "closed" | "revoked";
}

export interface GatewayExecutionInput {
  readonly id: string;
  readonly authorizer: string;
  readonly executor: string | null;
  readonly model: string;
  readonly parent?: string | null;
  readonly expiresAt: number;
  /** The conversation authority that the execution follows from. */
  readonly authorityId?: string;
}

/** The contributed provider that a conversation was created with. */
export interface GatewayConversationModel {
  readonly creator: string;
  readonly provider: string;
  /** The contribution's revision at that time: a later one voids the binding. */
  readonly revision: number;
}

export type GatewayScope = "personal" | "team";

export type GatewayContributionState = "preparing" | "shared" | "withdrawn";

/** A provider credential that an actor lends to the gateway; the secret itself is kept elsewhere. */
export interface GatewayContribution {
  readonly provider: string;
  readonly actor: string;
  readonly templateProvider: string;
  readonly state: GatewayContributionState;
  readonly scope: GatewayScope;
  readonly revision: number;
}

export type GatewayContributionRow = Pick<GatewayContribution, "provider" | "state" | "scope" | "revision"> & {
  readonly created_at: number;
};

export interface GatewayReservation {
  readonly id: string;
  /** Who is billed. */
  readonly actor: string;
  readonly reservedTokens: number;
}

/** The cache counts are parts of the input count; null when the provider reports none. */
export interface GatewayUsage {
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number | null;
  readonly cacheWriteTokens: number | null;
}

/** What an actor spends in one month, as the one billed and as the owner of providers that others use. */
export interface GatewaySummary {
  readonly actor: string;
  /** The month as YYYY-MM. */
  readonly period: string;
  readonly usedTokens: number;
  readonly heldTokens: number;
  /** How many of the month's requests still hold tokens. */
  readonly unresolved: number;
  /** The same over all months. */
  readonly activeRequests: number;
  readonly limit: GatewayLimit | null;
  readonly personalLimit: GatewayPersonalLimit;
}

export type GatewayRequestState = "reserved" | "dispatched" | "settled" | "released" | "unknown";

export interface GatewayRequestRow {
  readonly id: string;
  readonly thread: string;
  readonly turn: string | null;
  readonly execution: string | null;
  readonly actor: string;
  readonly key_owner: string | null;
  readonly model: string;
  readonly credential: string | null;
  readonly period: string;
  readonly reserved: number;
  readonly actual: number | null;
  readonly input_tokens: number | null;
  readonly output_tokens: number | null;
  readonly cache_read_tokens: number | null;
  readonly cache_write_tokens: number | null;
  readonly state: GatewayRequestState;
  readonly created_at: number;
  readonly updated_at: number;
}
