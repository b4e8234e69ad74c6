type SqliteLifecycleKind =
  "history-mismatch" | "unsupported-legacy" | "newer-schema" | "io" | "busy" | "migration-failed";

/** Whatever goes wrong while a store is opened, migrated or retired. Callers branch on `kind`. */
export class SqliteLifecycleError extends Error {
  override readonly name = "SqliteLifecycleError";
  readonly kind: SqliteLifecycleKind;

  constructor(kind: SqliteLifecycleKind, message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.kind = kind;
  }
}

export function classifyError(error: unknown): SqliteLifecycleError {
  if (error instanceof SqliteLifecycleError) return error;
  const kind = lifecycleKind(primaryResultCode(error));
  return new SqliteLifecycleError(kind, `SQLite lifecycle failed (${kind})`, error);
}

function lifecycleKind(code: number | null): SqliteLifecycleKind {
  if (code === SQLITE_BUSY || code === SQLITE_LOCKED) return "busy";
  if (code === SQLITE_ERROR || code === SQLITE_CONSTRAINT) return "migration-failed";
  return "io";
}

const SQLITE_ERROR = 1;
const SQLITE_BUSY = 5;
const SQLITE_LOCKED = 6;
const SQLITE_CORRUPT = 11;
const SQLITE_CONSTRAINT = 19;
const SQLITE_NOTADB = 26;

/** The low 8 bits of SQLite's extended result code; null for an error that didn't come from SQLite. */
export function primaryResultCode(error: unknown): number | null {
  const code = (error as { errcode?: unknown } | null | undefined)?.errcode;
  return typeof code === "number" ? code & 255 : null;
}

/** Whether the file isn't what SQLite has written. */
export function isDamage(error: unknown): boolean {
  const code = primaryResultCode(error);
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

export function isBusy(error: unknown): boolean {
  const code = primaryResultCode(error);
  return code === SQLITE_BUSY || code === SQLITE_LOCKED;
}
