/** A refusal of the automation services, and what the orchestration storage's client makes of any coded refusal. */
export class AutomationError extends Error {
  override readonly name = "AutomationError";
  readonly code: string;
  readonly status: number;

  constructor(code: string, status = 400) {
    super(code);
    this.code = code;
    this.status = status;
  }
}
