export const TERMINAL_RESOURCE_LIMITS = {
  /** Running terminals of one quota owner. */
  activePerAccountHost: 16,
  activePerHost: 64,
  /** Sessions kept for their last output, running or exited. */
  retainedPerHost: 64,
  /** Kept output of one session, in base64 characters. */
  outputBase64Bytes: 1_048_576,
  /** Typed text of one request, in base64 characters. */
  inputBase64Bytes: 1_048_576,
} as const;

export class TerminalCapacityError extends Error {
  override readonly name = "TerminalCapacityError";

  constructor() {
    super("Terminal limit reached. Close an existing terminal before creating another.");
  }
}
