/*
 * Builds a message admission for tests. Only id and text vary, so messages share their channel,
 * sender and fingerprint.
 */
import type { ImMessageAdmission } from "../message-journal.ts";

export function incomingMessage(id: string, text = "Good morning"): ImMessageAdmission {
  return {
    id,
    channel_id: "channel",
    fingerprint: "fingerprint",
    actor_id: "ann",
    source: "chat-1",
    text,
    route_revision: 1,
    decision: null,
    reply_address: null,
  };
}
