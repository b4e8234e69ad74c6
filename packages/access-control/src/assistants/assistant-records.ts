import type { ActorContext, AssistantBotBinding, IssuedCredential } from "@quillmoor/identity-core/types";
import type { ActorMessageRow } from "../ledger/ledger-rows.ts";

/** An assistant as stored. Its id is the `botId`; messages and grants name its actor. Rows are never deleted. */
export interface AssistantRow {
  readonly botId: string;
  readonly actorId: string;
  readonly ownerId: string;
  /** The owner's generation to which the assistant is bound. With another one it is as good as revoked. */
  readonly ownerGeneration: number;
  readonly assignmentId: string;
  /** Replaced by every change of its life; whatever is bound to an older one has ended. */
  readonly epoch: string;
  readonly state: "claimed" | "revoked";
  readonly createdAt: number;
  /** The one credential that counts, though the actor registry may accept older ones. */
  readonly credentialId: string | null;
  /** JSON text. */
  readonly model: string | null;
  readonly modelRevision: number;
  readonly isDefault: 0 | 1;
  readonly duties: string;
  /** JSON text. */
  readonly environment: string;
  readonly configRevision: number;
  readonly paused: 0 | 1;
  readonly createFingerprint: string | null;
}

export type AssistantEnvironment =
  { readonly kind: "local" } | { readonly kind: "sandbox"; readonly backendId: string; readonly templateId: string };

export interface AssistantModelSelection {
  readonly providerId: string;
  readonly modelId: string;
}

export interface PersonalAssistantView {
  readonly name: string;
  readonly duties: string;
  readonly isDefault: boolean;
  readonly presetId: "personal-assistant" | null;
  readonly cardinality: "singleton-per-human" | "multi";
  /** Whether it does not work now, for whatever reason. */
  readonly paused: boolean;
  readonly configRevision: number;
  readonly environment: AssistantEnvironment;
  readonly binding: AssistantBotBinding;
  readonly actorId: string;
  readonly state: "claimed" | "revoked";
  readonly createdAt: number;
  readonly model: AssistantModelSelection | null;
  readonly modelRevision: number;
}

export interface PersonalAssistantStatus {
  readonly assistant: PersonalAssistantView | null;
  /** The direct channel of the owner and the assistant. */
  readonly channelId: string | null;
}

/** A status after a change that revoked credentials. */
export interface RetiringStatus extends PersonalAssistantStatus {
  readonly retiredCredentials?: readonly string[];
}

export interface ProvisionedAssistant {
  readonly assistant: PersonalAssistantView;
  readonly credential: IssuedCredential;
}

export interface AssistantModelAuthority {
  readonly assistant: PersonalAssistantView;
  readonly epoch: string;
}

/** An assistant that its host should run, with a context in which the host acts for the owner. */
export interface AssistantAssignment extends AssistantModelAuthority {
  readonly context: ActorContext;
}

export interface AssistantAssignmentPage {
  readonly items: readonly AssistantAssignment[];
  /** Where to continue, also after a page that lost some of its items. */
  readonly next: string | null;
}

/** What an assistant may know of its own authority. */
export interface AssistantAccess {
  readonly binding: AssistantBotBinding;
  readonly epoch: string;
  readonly expiresAt: number;
}

/** For trusted callers only: whoever has the context acts as the owner. */
export interface AssistantReadAuthority extends AssistantAccess {
  readonly context: ActorContext;
}

export interface OwnMessage extends ActorMessageRow {
  /** Whether the assistant gets the message as crew work. */
  readonly crewWork: boolean;
  readonly attachment: { readonly name: string; readonly type: string; readonly size: number } | null;
}

export interface GroupReference {
  readonly id: string;
  readonly title: string;
  readonly kind: "group";
}

/** Whether a message in a group could wake an actor that runs in no engine thread. */
export type GroupWakeInspection =
  | { readonly managed: false }
  | {
      readonly managed: true;
      readonly ownerHumanId: string;
      readonly isDefault: boolean;
      readonly paused: boolean;
      readonly hasModel: boolean;
      /** Whether it could start to work at once. */
      readonly provisioned: boolean;
    };
