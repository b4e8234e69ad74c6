import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelCore } from "./channel-core.ts";
import type { ChannelMessageView, MessagePage, SearchMatches, StoredMessage } from "./channel-records.ts";
import type { OutsideSender, PresentationScope } from "./communication-extension.ts";

export function storedMessage(_core: ChannelCore, _messageId: string): StoredMessage | undefined {
  throw new Error("not built");
}

export function messageViews(
  _core: ChannelCore,
  _context: ActorContext,
  _rows: readonly StoredMessage[],
  _scope: PresentationScope = new Map(),
): ChannelMessageView[] {
  throw new Error("not built");
}

export function message(
  core: ChannelCore,
  context: ActorContext,
  row: StoredMessage,
  scope?: PresentationScope,
): ChannelMessageView {
  return messageViews(core, context, [row], scope)[0]!;
}

export function linkedHuman(_core: ChannelCore, _sender: OutsideSender, _scope: PresentationScope): string | null {
  throw new Error("not built");
}

export function authorName(
  _core: ChannelCore,
  _messageId: string,
  _row: Pick<StoredMessage, "author_id" | "author_display_name">,
): string {
  throw new Error("not built");
}

export function history(_core: ChannelCore, _context: ActorContext, _id: string, _before?: unknown): MessagePage {
  throw new Error("not built");
}

export function around(_core: ChannelCore, _context: ActorContext, _id: string, _sequence: unknown): MessagePage {
  throw new Error("not built");
}

export function search(
  _core: ChannelCore,
  _context: ActorContext,
  _id: string,
  _query: unknown,
  _before?: unknown,
  _limit?: unknown,
): MessagePage {
  throw new Error("not built");
}

export function searchAll(
  _core: ChannelCore,
  _context: ActorContext,
  _query: unknown,
  _before?: unknown,
  _limit?: unknown,
): SearchMatches {
  throw new Error("not built");
}

export function markRead(_core: ChannelCore, _context: ActorContext, _id: string, _through: unknown): void {
  throw new Error("not built");
}
