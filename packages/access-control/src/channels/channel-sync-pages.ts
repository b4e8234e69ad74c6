import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelCore } from "./channel-core.ts";
import type { ChannelSyncPage } from "./channel-records.ts";

export function syncPage(_core: ChannelCore, _context: ActorContext, _id: string, _cursor?: string): ChannelSyncPage {
  throw new Error("not built");
}
