/** "unknown" once something went out that may have changed the page. */
export type AutomationOutcome = "not-dispatched" | "unknown";

/** The one kind of failure from the debugger up to the agent. */
export class BrowserAutomationError extends Error {
  override readonly name = "BrowserAutomationError";
  readonly code: string;
  readonly retryable = false;
  readonly outcome: AutomationOutcome;

  constructor(code: string, message: string, outcome: AutomationOutcome, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
    this.outcome = outcome;
  }
}

export function failure(
  code: string,
  message: string,
  outcome: AutomationOutcome = "not-dispatched",
): BrowserAutomationError {
  return new BrowserAutomationError(code, message, outcome);
}

/** Whatever was thrown, with its own code and message where it has them. Unless one is given, it keeps its outcome. */
export function asFailure(
  error: unknown,
  code: string,
  message: string,
  outcome?: AutomationOutcome,
): BrowserAutomationError {
  const own = (error ?? {}) as { code?: unknown; message?: unknown; outcome?: unknown };
  return new BrowserAutomationError(
    typeof own.code === "string" && own.code !== "" ? own.code : code,
    typeof own.message === "string" && own.message !== "" ? own.message : message,
    outcome ?? (own.outcome === "unknown" ? "unknown" : "not-dispatched"),
    { cause: error },
  );
}
