import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { plainError } from "../ledger/fields.ts";
import type { ChannelCore } from "./channel-core.ts";
import { history } from "./channel-messages.ts";
import type { ChannelSyncPage, StoredMessage } from "./channel-records.ts";
import { messageViews } from "./message-views.ts";

const PAGE_SIZE = 50;

/** What a client needs to bring its copy of a channel up to date: the changes since its cursor, or a new copy. */
export function syncPage(core: ChannelCore, context: ActorContext, id: string, cursor?: string): ChannelSyncPage {
  const scope = syncScope(core, context, id, core.assertReadable(context, id));
  const latest = latestRevision(core, id);
  const given = cursor === undefined ? null : parseCursor(cursor);
  if (given?.scope !== scope || !Number.isSafeInteger(given.revision) || given.revision > latest) {
    return { kind: "snapshot", ...history(core, context, id), cursor: `${scope}.${latest}` };
  }
  const changes = core
    .sql<StoredMessage & { revision: number }>(`
      SELECT id, seq, message.channel_id, author_id, content, reply_to, created_at, author_display_name, revision
      FROM actor_channel_changes AS change JOIN actor_messages AS message ON message.id = change.message_id
      WHERE change.channel_id = ? AND revision > ? ORDER BY revision LIMIT ?`)
    .all(id, given.revision, PAGE_SIZE + 1);
  const page = changes.slice(0, PAGE_SIZE);
  return {
    kind: "delta",
    messages: messageViews(core, context, page),
    cursor: `${scope}.${page.at(-1)?.revision ?? given.revision}`,
    hasMore: changes.length > PAGE_SIZE,
  };
}

/** Names everything that decides what the viewer may see. When any of it changes, its copy starts anew. */
function syncScope(core: ChannelCore, context: ActorContext, id: string, readEpoch: string): string {
  const { epoch } = core.sql<{ epoch: string }>("SELECT epoch FROM actor_channel_identity").get()!;
  const bindings = core.actors
    .bindings(context.actorId)
    .map(({ provider, subject }) => ({ order: `${provider},${subject}`, pair: [provider, subject] }))
    .sort((left, right) => (left.order < right.order ? -1 : 1))
    .map(({ pair }) => pair);
  return sha256Hex(JSON.stringify([epoch, id, context.actorId, context.generation, readEpoch, bindings]));
}

function latestRevision(core: ChannelCore, id: string): number {
  return core
    .sql<{ latest: number }>(
      "SELECT coalesce(max(revision), 0) AS latest FROM actor_channel_changes WHERE channel_id = ?",
    )
    .get(id)!.latest;
}

function parseCursor(cursor: string): { readonly scope: string; readonly revision: number } {
  const [, scope, revision] = /^([0-9a-f]{64})\.(0|[1-9][0-9]{0,15})$/.exec(cursor) ?? [];
  if (!scope || !revision) throw plainError("invalid_input");
  return { scope, revision: Number(revision) };
}
