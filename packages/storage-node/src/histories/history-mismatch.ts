import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";

/** Refuses a database whose history, or that of its sources, is not one that this program can go on with. */
export function historyMismatch(message: string): SqliteLifecycleError {
  return new SqliteLifecycleError("history-mismatch", message);
}
