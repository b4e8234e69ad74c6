import type { ActorKind } from "@quillmoor/identity-core/types";
import type { ActorMessageRow } from "../ledger/ledger-rows.ts";

/** A row of `actor_channels`. A channel without a peer is a group. */
export interface ChannelRow {
  readonly id: string;
  readonly ownerId: string;
  readonly peerId: string | null;
  readonly title: string | null;
}

/** A notice that a channel's state changed, announced in the writing transaction and published after it. */
export interface ChannelChange {
  readonly channelId: string;
  /** Whether the channel's entry in channel lists changed. */
  readonly directory?: boolean;
  /** The member whose own state changed. */
  readonly memberActorId?: string;
}

/** What channels read of a message. */
export type StoredMessage = Pick<
  ActorMessageRow,
  "id" | "seq" | "channel_id" | "author_id" | "content" | "reply_to" | "created_at" | "author_display_name"
>;

export interface ChannelLifecycle {
  readonly revision: number;
  readonly dissolvedAt: number | null;
}

export interface OutsideSender {
  readonly source: string;
  readonly senderId: string;
}

/** Made for one listing or view and the extension's own to fill, so that it can look things up once for all rows. */
export type PresentationScope = Map<unknown, unknown>;

/** Whom an avatar or a linked human is asked for: an actor, or the sender of a message from outside. */
export type SenderSubject = { readonly actorId: string } | OutsideSender;

export interface ChannelAvatar {
  readonly kind: string;
  readonly name: string;
}

export interface ChannelParticipant {
  readonly actorId: string;
  readonly displayName: string;
  readonly actorKind: ActorKind;
  readonly avatar?: ChannelAvatar;
}

export interface ChannelMember extends ChannelParticipant {
  readonly role: "owner" | "member";
}

export type ChannelSummary = GroupSummary | DirectSummary;

interface GroupSummary {
  readonly id: string;
  readonly title: string;
  readonly canSend: boolean;
  readonly kind: "group";
  readonly canManageMembers: boolean;
  readonly canRename: boolean;
  readonly lifecycle: {
    readonly state: "active" | "dissolved";
    readonly revision: number;
    readonly dissolvedAt: number | null;
    readonly canLeave: boolean;
    readonly canDissolve: boolean;
  };
  readonly listState: { readonly hidden: boolean };
  readonly participants: readonly ChannelParticipant[];
}

interface DirectSummary {
  readonly id: string;
  readonly title: string;
  readonly kind: "direct";
  readonly participants: readonly ChannelParticipant[];
  readonly canSend: boolean;
}

export interface ChannelPerson {
  readonly actorId: string;
  readonly displayName: string;
  readonly kind: "human" | "bot";
  readonly avatar?: ChannelAvatar;
  readonly canMessage: boolean;
}

export interface PeoplePage {
  readonly people: readonly ChannelPerson[];
  /** The actor id to continue after. */
  readonly next: string | null;
}

/** Offsets count UTF-16 code units of the message text. */
export interface ChannelMentionInput {
  readonly actorId: string;
  /** Where the "@" stands. */
  readonly start: number;
  /** Just past the mentioned name. */
  readonly end: number;
}

/** The name and the kind are those that the actor had when the message was sent. */
export interface AdmittedMention extends ChannelMentionInput {
  readonly displayName: string;
  readonly actorKind: ActorKind;
}

export interface ChannelMention extends AdmittedMention {
  /** Only when read for a viewer. */
  readonly isSelf?: boolean;
  /** Only on the viewer's own mentions. */
  readonly isUnread?: boolean;
}

export type DeliveryState = "sending" | "delivered" | "rejected" | "unknown";

export interface ChannelMessageView {
  readonly mentions?: readonly ChannelMention[];
  readonly sequence: number;
  readonly messageId: string;
  readonly revision?: number;
  readonly author: string;
  readonly text: string;
  readonly at: number;
  readonly status: "received" | DeliveryState;
  readonly attachment?: { readonly name: string; readonly type: string; readonly size: number };
  readonly image?: {
    readonly state: "pending" | "ready" | "unavailable";
    readonly attribution?: DeliveryState;
  };
  readonly sender: {
    readonly id: string;
    readonly displayName: string;
    readonly kind: "external" | "quillmoor";
    readonly avatar?: ChannelAvatar;
    readonly actorKind?: ActorKind;
    readonly isSelf: boolean;
  };
  readonly replyToMessageId?: string;
  readonly replyTo?: { readonly author: string; readonly text: string };
  readonly executionRequests?: readonly { readonly actorId: string; readonly requestId: string }[];
}

export interface MessagePage {
  /** In ascending sequence order. */
  readonly messages: readonly ChannelMessageView[];
  readonly hasEarlier: boolean;
}

export interface SearchMatches {
  /** Newest first. */
  readonly matches: readonly { readonly channel: ChannelSummary; readonly message: ChannelMessageView }[];
  /** The sequence to continue before. */
  readonly nextBefore: number | null;
}

export type ChannelSyncPage =
  | (MessagePage & { readonly kind: "snapshot"; readonly cursor: string })
  | {
      readonly kind: "delta";
      /** In ascending revision order. */
      readonly messages: readonly ChannelMessageView[];
      readonly cursor: string;
      readonly hasMore: boolean;
    };

export interface AttachmentChunk {
  readonly name: string;
  readonly type: string;
  /** Bytes of the whole file. */
  readonly size: number;
  readonly base64: string;
  readonly nextOffset: number;
}

export interface ChannelImage {
  readonly type: string;
  readonly bytes: Uint8Array;
}

export interface ChannelFile extends ChannelImage {
  readonly name: string;
}

/** One command of an outside messaging connection. */
export interface ChannelSyncRequest {
  readonly method: string;
  readonly params: unknown;
}

/** What it answers, with the changes that its caller publishes. */
export interface ChannelSyncPacket {
  readonly result: unknown;
  readonly changes: readonly ChannelChange[];
}

/** What an outside messaging transport reports of its own group. */
export interface ExternalGroupProjection {
  readonly name?: string;
  readonly add?: readonly string[];
  readonly remove?: readonly string[];
}
