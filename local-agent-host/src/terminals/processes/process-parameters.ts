/*
 * Turns the untyped parameters of process requests into checked values, or throws. A spawn passes
 * through processStart, which joins the request with the prepared identity into all that a session
 * needs to start. The smaller checks serve the other requests, and the terminal size is checked
 * alike for a spawn and a resize.
 */
import { homedir } from "node:os";
import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { TERMINAL_RESOURCE_LIMITS } from "../terminal-limits.ts";
import type { ProcessIdentity, TerminalSize } from "../terminal-protocol.ts";
import type { HostProcessStart } from "./host-process-session.ts";

export type ProcessParameters = Readonly<Record<string, unknown>>;

interface ResourceAlias {
  readonly owner: string;
  readonly resourceOwnerId: string;
}

const MAX_ALIASES = 10_000;

/**
 * Missing or null parameters count as an empty record, while a list or a plain value is refused.
 */
export function processParameters(value: unknown): ProcessParameters {
  return requireRecord(value ?? {});
}

function requireRecord(value: unknown): ProcessParameters {
  if (!isRecord(value)) throw new Error("Expected process parameters");
  return value;
}

export function isProcessHandle(value: unknown): value is string {
  return isText(value, { max: 256 });
}

/**
 * Left out, the aliases are an empty list, but an explicit null is refused. The length is checked
 * first, so an oversized list isn't walked.
 */
export function resourceAliases(value: unknown = []): readonly ResourceAlias[] {
  if (!Array.isArray(value) || value.length > MAX_ALIASES || !value.every(isResourceAlias)) {
    throw new Error("Invalid resource aliases");
  }
  return value;
}

function isResourceAlias(value: unknown): value is ResourceAlias {
  return isRecord(value) && typeof value.owner === "string" && typeof value.resourceOwnerId === "string";
}

/** What a spawn is to start, and where it belongs. */
export function processStart(
  processHandle: string,
  params: ProcessParameters,
  { quotaOwner, owner, scope, cwd, env }: ProcessIdentity,
): HostProcessStart {
  const resourceOwnerId = params.resourceOwnerId ?? null;
  if (resourceOwnerId !== null && !isText(resourceOwnerId, { max: 512 })) {
    throw new Error("Invalid terminal resource owner");
  }
  const { tty, command } = params;
  if (tty !== true || !isCommand(command)) throw new Error("Expected a PTY command array");
  const size = terminalSize(params.size);
  const wanted = params.cwd ?? "";
  if (typeof wanted !== "string") throw new Error("Invalid working directory");
  // A prepared directory goes before the requested one and may not be empty. An empty request
  // falls back to the home directory.
  if (cwd !== undefined && !isDirectoryName(cwd)) throw new Error("Invalid prepared working directory");
  if (!isRecord(env)) throw new Error("Missing prepared process environment");
  // When there is a scope, it alone names the thread and project, and what the request says of
  // them is ignored.
  const context = {
    resourceOwnerId,
    threadId: belongsTo(scope ? scope.threadId : params.threadId),
    projectId: belongsTo(scope ? scope.projectId : params.projectId),
    // To the package, an empty name is the owner's own directory.
    cwd: cwd ?? (wanted || homedir()),
    shell: command[0],
  };
  return { processHandle, command, size, env, context, quotaOwner, owner, scope };
}

/**
 * At least one part is needed, as the first becomes the program. A NUL would end the string early
 * for the system.
 */
function isCommand(value: unknown): value is readonly [string, ...string[]] {
  return (
    Array.isArray(value) && value.length > 0 && value.every((part) => typeof part === "string" && !part.includes("\0"))
  );
}

function isDirectoryName(value: unknown): boolean {
  return typeof value === "string" && value !== "" && !value.includes("\0");
}

/**
 * Makes an empty id null, so that "no thread" has a single form to compare with.
 */
function belongsTo(id: unknown): string | null {
  return typeof id === "string" && id !== "" ? id : null;
}

export function terminalSize(value: unknown): TerminalSize {
  const { cols, rows } = requireRecord(value);
  if (!isWholeNumber(cols, 1, 1000) || !isWholeNumber(rows, 1, 1000)) throw new Error("Invalid PTY size");
  return { cols, rows };
}

/** The bytes as they were sent: a long paste may cut a character in two. */
export function typedBytes(deltaBase64: unknown): Buffer {
  // Node's decoder skips characters it doesn't know instead of failing, so the form is checked
  // here. Five characters are refused, as 5 % 4 is 1, and an empty text gives no bytes.
  if (
    typeof deltaBase64 !== "string" ||
    deltaBase64.length > TERMINAL_RESOURCE_LIMITS.inputBase64Bytes ||
    deltaBase64.length % 4 !== 0 ||
    !/^[A-Za-z0-9+/]*={0,2}$/.test(deltaBase64)
  ) {
    throw new Error("Invalid stdin data");
  }
  return Buffer.from(deltaBase64, "base64");
}
