export const PERSONAL_ASSISTANT_PREFIX = "quillmoor/personal-assistant/";

/** What clients may ask of personal assistants. */
const OPERATIONS = [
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
] as const;

export type PersonalAssistantOperation = (typeof OPERATIONS)[number];

/** The methods of personal assistants that clients may name. */
export const PERSONAL_ASSISTANT_METHODS: readonly string[] = OPERATIONS.map((name) => PERSONAL_ASSISTANT_PREFIX + name);
