import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type {
  CollaborationSubmission,
  ConversationDirectory,
  ConversationListing,
  ConversationSuggestions,
  MetadataDiscovery,
} from "../core/types.ts";

export interface ConversationReference {
  readonly ref: ConversationRef;
  /** The same reference as text. */
  readonly reference: string;
}

export interface ServerList extends ConversationDirectory {
  readonly actor: { readonly id: string; readonly kind: "human" | "session"; readonly generation: number };
}

export interface ConversationRead {
  readonly ref: ConversationRef;
  readonly externalContext: true;
  readonly history: unknown;
}

export function reference(core: CollaborationCore, context: ActorContext, threadId: string): ConversationReference {
  throw new Error("not built");
}

export function servers(core: CollaborationCore, context: ActorContext): ServerList {
  throw new Error("not built");
}

export async function metadata(core: CollaborationCore, context: ActorContext, value: unknown): Promise<unknown> {
  throw new Error("not built");
}

export async function discoverMetadata(
  core: CollaborationCore,
  context: ActorContext,
  options: MetadataDiscovery,
): Promise<ConversationListing> {
  throw new Error("not built");
}

export async function readConversation(
  core: CollaborationCore,
  context: ActorContext,
  value: unknown,
  cursor: string | null,
  bounded: boolean,
  tail: number | undefined,
): Promise<ConversationRead> {
  throw new Error("not built");
}

export async function projects(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  throw new Error("not built");
}

export async function models(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  throw new Error("not built");
}

export async function executionOptions(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  throw new Error("not built");
}

export async function setConversationArchived(
  core: CollaborationCore,
  context: ActorContext,
  action: "archive" | "unarchive",
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  throw new Error("not built");
}

export async function discover(
  core: CollaborationCore,
  context: ActorContext,
  search: unknown,
  cursor: string | null,
  suggestions: ConversationSuggestions | undefined,
): Promise<ConversationListing> {
  throw new Error("not built");
}
