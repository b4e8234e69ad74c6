/*
 * Joins the method groups of the server store into one flat object over a single database, and
 * derives the type that callers of the owner use from that object.
 */
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { accountModelDefaultsMethods } from "./account-model-defaults.ts";
import { actorSshKeyMethods } from "./actor-ssh-keys.ts";
import { conversationCreationMethods } from "./conversation-creations.ts";
import { type ConversationResourceJournal, conversationResourceMethods } from "./conversation-resources.ts";
import { environmentCreationMethods } from "./environment-creations.ts";
import { threadReadReceiptMethods } from "./thread-read-receipts.ts";

export type ServerCoreStorageMethods = ReturnType<typeof serverCoreStorageMethods>;

/** What every program that owns a server directory serves. All statements are prepared here, once. */
export function serverCoreStorageMethods(database: SqlDatabase, legacyJournal?: ConversationResourceJournal) {
  // The groups share one namespace: if two had a method of the same name, the later spread would
  // silently replace the earlier one.
  return {
    ...conversationCreationMethods(database),
    ...conversationResourceMethods(database, legacyJournal),
    ...accountModelDefaultsMethods(database),
    ...environmentCreationMethods(database),
    ...actorSshKeyMethods(database),
    ...threadReadReceiptMethods(database),
  };
}
