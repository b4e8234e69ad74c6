/** "invalid" (400), "conflict" (409) or "unavailable" (503): the code is also the message. */
export class GitVaultError extends Error {
  override readonly name = "GitVaultError";
  readonly code: string;
  readonly status: number;

  constructor(code: string, status = 400, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
    this.status = status;
  }
}
