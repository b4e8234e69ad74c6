import type { ActorKind } from "@quillmoor/identity-core/types";
import type { AssistantEnvironment, AssistantModelSelection } from "../assistants/assistant-records.ts";

export interface CrewPerson {
  readonly actorId: string;
  readonly displayName: string;
  readonly kind: ActorKind;
}

export type CrewRole = "owner" | "member";

export interface CrewTeam {
  readonly id: string;
  readonly name: string;
  /** The caller's. */
  readonly role: CrewRole;
  /** Whether its people may message every member, and queue work for them, without a grant. */
  readonly openContact: boolean;
  readonly members: readonly (CrewPerson & { readonly role: CrewRole })[];
}

export interface PhonebookView {
  /** Whom the bot may reach. */
  readonly entries: readonly CrewPerson[];
  /** Whom its owner could let it reach. */
  readonly members: readonly CrewPerson[];
  readonly editable: boolean;
}

/** One piece of work of a bot. Rows are never deleted, and closed work stays closed. */
export interface WorkRow {
  readonly id: string;
  /** The assignee's space when the work was opened. */
  readonly spaceId: string;
  readonly assigneeId: string;
  /** Who handed it over; the assignee itself for routine work. */
  readonly requesterId: string;
  /** The work under which a bot handed this one on. */
  readonly parentId: string | null;
  readonly rootId: string;
  readonly origin: "member" | "bot" | "routine";
  readonly messageId: string | null;
  readonly state: "open" | "closed";
  /** Only of a root: how often bots handed work on anywhere in its tree. */
  readonly dispatches: number;
  readonly createdAt: number;
  readonly closedAt: number | null;
}

export interface CrewWorkView
  extends Pick<
    WorkRow,
    "id" | "state" | "origin" | "assigneeId" | "requesterId" | "parentId" | "rootId" | "messageId"
  > {
  readonly chain: readonly CrewPerson[];
  readonly budget: { readonly used: number; readonly limit: number };
  /** What was asked, for those between whom it was asked. */
  readonly request: string | null;
  readonly assignee: CrewPerson;
  readonly attachment: { readonly name: string; readonly type: string; readonly size: number } | null;
  readonly openChildren: number;
}

/** A message that was filed for the caller under their work. */
export interface CrewReply {
  /** In filing order: the place to continue after. */
  readonly seq: number;
  readonly messageId: string;
  readonly workId: string;
  readonly requesterId: string;
  readonly state: WorkRow["state"];
  readonly fromWorkId: string;
  readonly content: string;
  readonly from: CrewPerson;
}

export interface CrewInboxItem {
  readonly work: CrewWorkView;
  /** The bot's question that the caller hasn't answered. */
  readonly waiting: { readonly from: CrewPerson; readonly content: string; readonly at: number } | null;
  readonly updatedAt: number;
}

export interface CrewDeskAuthority {
  /** The assistant's id in its registry, not its actor's. */
  readonly botId: string;
  readonly epoch: string;
  readonly environment: AssistantEnvironment;
  readonly model: AssistantModelSelection | null;
  /** How many phonebook entries the bot has. */
  readonly contacts: number;
  readonly members: readonly CrewPerson[];
  /** Whether the caller may see what the bot does for others. */
  readonly audit: boolean;
}

export interface CrewRoute {
  readonly pass: CrewPass;
  /** The open work of the recipient under which the message is filed. */
  readonly recipientWorkId: string | null;
}

/** Stands in for the "message.send" permission of one send that crew routing has decided on. */
export interface CrewPass {
  allows(targetActorId: string, action: string): boolean;
}
