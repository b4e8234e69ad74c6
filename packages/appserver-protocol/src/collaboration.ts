import { isText } from "@quillmoor/encoding/value-rules";

/** What the collaboration service offers whatever it was built with; it adds what depends on its engine host. */
export const COLLABORATION_CAPABILITIES = {
  version: 1,
  read: true,
  queue: true,
  steer: true,
  servers: true,
  metadata: true,
  metadataDiscovery: true,
  boundedRead: true,
  tailRead: true,
  lookup: true,
  deliveryMetadata: true,
  discoverFilters: true,
  create: true,
  initialPermissionMode: true,
} as const;

/** The most turns that a tail read of a conversation may ask for. */
export const CONVERSATION_TAIL_MAX_TURNS = 5;

export type ConversationInitialPermissionMode = "read-only" | "accept-edits" | "full";

export function isConversationInitialPermissionMode(value: unknown): value is ConversationInitialPermissionMode {
  return value === "read-only" || value === "accept-edits" || value === "full";
}

/** One thread on one server. */
export interface ConversationRef {
  readonly serverId: string;
  readonly threadId: string;
}

const PREFIX = "quillmoor://conversation/v1/";
const MAX_COMPONENT = 256;

export function conversationRef(value: unknown): ConversationRef {
  if (typeof value !== "object" || value === null || Array.isArray(value)) throw invalidReference();
  const { serverId, threadId, ...others } = value as Record<string, unknown>;
  if (!isComponent(serverId) || !isComponent(threadId) || Object.keys(others).length > 0) throw invalidReference();
  return { serverId, threadId };
}

/** The reference as text. Two references are the same conversation exactly when their texts are equal. */
export function encodeConversationRef(value: unknown): string {
  const { serverId, threadId } = conversationRef(value);
  // Half a surrogate pair has no UTF-8 bytes to encode.
  if (!serverId.isWellFormed() || !threadId.isWellFormed()) throw invalidReference();
  return `${PREFIX}${encodeURIComponent(serverId)}/${encodeURIComponent(threadId)}`;
}

/** Reads the text form, alone or as the "conversation" parameter of a web link; null for anything else. */
export function parseConversationRef(text: unknown): ConversationRef | null {
  if (typeof text !== "string") return null;
  try {
    const reference = referenceText(text.trim());
    // With half a surrogate pair, what is read here could not be written as a reference again.
    if (!reference.startsWith(PREFIX) || !reference.isWellFormed()) return null;
    const parts = reference.slice(PREFIX.length).split("/");
    if (parts.length !== 2) return null;
    const [serverId, threadId] = parts.map(decodeURIComponent);
    return conversationRef({ serverId, threadId });
  } catch {
    // A malformed link, a malformed percent sequence and an invalid component all mean: no reference.
    return null;
  }
}

function referenceText(text: string): string {
  if (!text.startsWith("http://") && !text.startsWith("https://")) return text;
  return new URL(text).searchParams.get("conversation") ?? "";
}

function isComponent(value: unknown): value is string {
  return isText(value, { max: MAX_COMPONENT, blank: false, controls: "no C0 or DEL" }) && !value.includes(" ");
}

function invalidReference(): Error {
  return new Error("Invalid conversation reference");
}
