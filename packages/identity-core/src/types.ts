export type ActorKind = "human" | "session";

/** Someone who can act on a server: a human, or a session actor (a bot or an agent session). */
export interface ActorRecord {
  readonly id: string;
  readonly kind: ActorKind;
  readonly displayName: string;
  readonly enabled: boolean;
  /** Grows when the actor is enabled or disabled and when a human loses a login identity. */
  readonly generation: number;
  readonly createdAt: number;
  /** The operator that created a session actor; null for a human. */
  readonly createdBy: string | null;
}

/** Who acts, as every access decision takes it. Only the actor registry says whether it is still current. */
export interface ActorContext {
  readonly actorId: string;
  readonly generation: number;
  /** Null for a human login. */
  readonly credentialId: string | null;
  /** The context is dead at and after this instant. */
  readonly expiresAt: number;
}

export interface IssuedCredential {
  readonly credentialId: string;
  /** Returned once and never stored. */
  readonly token: string;
  readonly expiresAt: number;
}

/** A session credential as a storage owner publishes it to other threads: without its digest. */
export interface CredentialRow {
  readonly id: string;
  readonly actor_id: string;
  readonly generation: number;
  readonly expires_at: number;
  readonly enabled: number;
}

/** A person at an identity provider. */
export interface LoginIdentity {
  readonly provider: string;
  readonly subject: string;
}

/** A person whom a trusted directory knows before the first login. */
export interface HumanReservation {
  /** The person in the directory. */
  readonly binding: LoginIdentity;
  /** Where the person is expected to sign in, and under which user name. */
  readonly loginProvider: string;
  readonly alias: string;
}

/** What verified directory policy says about a principal that signs in for the first time. */
export interface ReservationClaim {
  readonly alias: string;
  readonly binding?: LoginIdentity;
}

/** Ties an assistant to one assignment of one bot on one server. */
export interface AssistantBotBinding {
  readonly serverId: string;
  readonly botId: string;
  readonly assignmentId: string;
  readonly owner: { readonly kind: "human" | "project"; readonly id: string };
}
