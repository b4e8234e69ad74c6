/** The one error that callers of the assets worker see, whatever failed inside: the code is also the message. */
export class SandboxConfigurationError extends Error {
  override readonly name = "SandboxConfigurationError";
  readonly code: string;
  readonly status: number;

  constructor(code: string, status = 400) {
    super(code);
    this.code = code;
    this.status = status;
  }
}
