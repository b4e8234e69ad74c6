/** A message waits for its reply to be prepared or claimed. */
const RECOVERABLE_STATES = ["accepted", "submitted", "reply_pending"];
const ATTEMPTED_STATES = ["delivered", "reply_unknown", "reply_failed"];

// Lists for "state IN (…)".
export const IN_FLIGHT = sqlList("routing", ...RECOVERABLE_STATES, "reply_attempting");
export const RECOVERABLE = sqlList(...RECOVERABLE_STATES);
/** A conversation may show the message. */
export const READABLE = sqlList(...RECOVERABLE_STATES, "reply_attempting", ...ATTEMPTED_STATES);
export const TERMINAL = sqlList(...ATTEMPTED_STATES, "unknown", "ignored", "failed");

function sqlList(...states: string[]): string {
  return states.map((state) => `'${state}'`).join(", ");
}
