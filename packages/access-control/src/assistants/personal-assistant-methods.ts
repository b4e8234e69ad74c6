export const PERSONAL_ASSISTANT_PREFIX = "quillmoor/personal-assistant/";

/** The methods of personal assistants that clients may name. */
export const PERSONAL_ASSISTANT_METHODS: readonly string[] = [
  "bots/list",
  "bots/create",
  "bots/update",
  "bots/pause",
  "environments",
  "memory",
  "threads/profiles",
  "threads/sources",
  "threads/profile/set",
  "threads/profile/revoke",
  "threads/command",
  "models",
  "model/set",
  "get",
  "claim",
  "revoke",
  "open",
  "retry",
  "authorize",
  "groups/list",
  "groups/history",
  "groups/search",
  "conversations/list",
  "conversations/history",
].map((name) => PERSONAL_ASSISTANT_PREFIX + name);
