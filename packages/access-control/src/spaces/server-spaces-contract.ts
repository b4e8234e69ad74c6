import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ServerDatabaseHandle, ServerMigrationComposition } from "@quillmoor/storage-node/types";

export type SpaceRole = "owner" | "member";

// What callers see

/** All spaces of a server, with their members and conversations. */
export interface ServerSpacesProjection {
  readonly spaces: readonly SpaceRecord[];
  readonly members: readonly SpaceMembership[];
  readonly assignments: readonly ThreadAssignment[];
}

export interface SpaceRecord {
  readonly id: string;
  readonly name: string;
  readonly ownerActorId: string;
  readonly createdAt: number;
  /** Whether the space's humans may message and queue work for its other members without further grants. */
  readonly openContact: boolean;
}

export interface SpaceMembership {
  readonly spaceId: string;
  readonly actorId: string;
  readonly role: SpaceRole;
}

export interface ThreadAssignment {
  readonly engineServerId: string;
  readonly threadId: string;
  readonly spaceId: string;
}

/** The spaces of one human, with their conversations. */
export interface SpaceDirectory {
  readonly actorId: string;
  readonly spaces: readonly SpaceDirectoryEntry[];
  readonly assignments: readonly ThreadAssignment[];
}

export interface SpaceDirectoryEntry {
  readonly id: string;
  readonly name: string;
  /** The human's own. */
  readonly role: SpaceRole;
  readonly memberCount: number;
  readonly openContact: boolean;
}

export interface SpaceMemberView {
  readonly actorId: string;
  readonly displayName: string;
  readonly role: SpaceRole;
  readonly kind: "human" | "session";
}

export interface ManagedBotView {
  readonly actorId: string;
  readonly displayName: string;
}

// What clients ask for

export type SpaceCommand =
  | { readonly action: "list" }
  | { readonly action: "select" | "members" | "invite" | "bots"; readonly spaceId: string }
  | { readonly action: "create"; readonly name: string }
  | { readonly action: "join"; readonly code: string }
  | { readonly action: "addBot" | "remove"; readonly spaceId: string; readonly actorId: string }
  | { readonly action: "contact"; readonly spaceId: string; readonly open: boolean };

export type SpaceCommandResult =
  | SpaceDirectory
  | { readonly spaceId: string; readonly directory: SpaceDirectory }
  | { readonly members: readonly SpaceMemberView[] }
  | { readonly code: string; readonly expiresAt: number }
  | { readonly bots: readonly ManagedBotView[] };

// What the network side sends to whoever serves the spaces, and receives from there

/** How the root space comes to be, if it isn't there yet. */
export interface ServerSpacesBootstrap {
  readonly ownerActorId?: string | undefined;
  readonly members?: readonly string[] | undefined;
  /** Without an owner named: the first administrator of the instance owns the space, and its humans join it. */
  readonly bootstrapInstance?: boolean | undefined;
}

/** Where the spaces are served to one local human alone, `context` is ignored. */
export type ServerSpacesMessage =
  | { readonly method: "inherit"; readonly parent: ConversationRef; readonly child: ConversationRef }
  | { readonly method: "bootstrap"; readonly ownerActorId: string; readonly members?: readonly string[] }
  | {
      readonly method: "legacy";
      readonly context: ActorContext;
      readonly engineServerId: string;
      readonly threads: readonly LegacyThread[];
    }
  | {
      readonly method: "assign";
      readonly context: ActorContext;
      readonly engineServerId: string;
      readonly threadId: string;
      readonly spaceId: string;
    }
  | { readonly method: "command"; readonly context: ActorContext; readonly command: SpaceCommand };

/** A conversation from before there were spaces. */
export interface LegacyThread {
  readonly id: string;
  /** In seconds or milliseconds, as its engine server counts. */
  readonly createdAt: number;
}

export type ServerSpacesReply =
  | {
      readonly result: SpaceCommandResult | boolean | null;
      /** As the request left them, if it was one that may change them. */
      readonly projection?: ServerSpacesProjection;
    }
  | { readonly error: SpaceFailure };

// The server-spaces worker

/** With a directory the worker owns its database; else it joins the owner of the database at the path. */
export interface ServerSpacesWorkerData extends ServerSpacesBootstrap {
  readonly directory?: string | undefined;
  readonly serverMigrationComposition?: ServerMigrationComposition | undefined;
  readonly path?: string | undefined;
}

export interface ServerSpacesReady {
  readonly type: "ready";
  readonly projection: ServerSpacesProjection;
  /** The human as whom every request runs, if the worker owns a directory. */
  readonly localContext?: ActorContext;
  readonly outcome: ServerDatabaseHandle["outcome"] | null;
}

export type ServerSpacesWorkerRequest = { readonly id: unknown } & (ServerSpacesMessage | { readonly method: "close" });
export type ServerSpacesWorkerReply = { readonly id: unknown } & ServerSpacesReply;

// Refusals

export type SpaceRefusal = "authentication" | "invalid" | "unavailable" | "owner" | "invitation";

/** A failure as callers see it: never which rule refused. */
export interface SpaceFailure {
  readonly rpcCode: number;
  readonly reason: SpaceRefusal;
  readonly message: string;
}

export class ServerSpaceError extends Error implements SpaceFailure {
  override readonly name = "ServerSpaceError";
  readonly reason: SpaceRefusal;
  readonly rpcCode: number;

  constructor(reason: SpaceRefusal) {
    super("Server action unavailable");
    this.reason = reason;
    this.rpcCode = RPC_CODES[reason];
  }
}

const RPC_CODES: Readonly<Record<SpaceRefusal, number>> = {
  authentication: -32001,
  invalid: -32602,
  unavailable: -32004,
  owner: -32004,
  invitation: -32004,
};
