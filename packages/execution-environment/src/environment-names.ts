/** What callers see when variables can't be read, stored or delivered: the code is also the message. */
export class EnvironmentError extends Error {
  override readonly name = "EnvironmentError";
  readonly code: string;
  readonly status: number;

  constructor(code: string, status = 400) {
    super(code);
    this.code = code;
    this.status = status;
  }
}

const NAME = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

/** Never add one, here or below: lists that are stored with such a name could no longer be read. */
const RESERVED = [
  "QUILLMOOR_",
  "CODEX_",
  "ZIV_",
  "PI_",
  "ACP_",
  "BB_",
  "CHROME_",
  "NODE_",
  "NPM_",
  "GIT_",
  "SSH_",
  "LD_",
  "DYLD_",
  "XDG_",
  "BASH_FUNC_",
];

const RESERVED_NAMES = new Set([
  // Login and shell
  "HOME",
  "USER",
  "LOGNAME",
  "SHELL",
  "PATH",
  "PWD",
  "OLDPWD",
  "TMPDIR",
  "TMP",
  "TEMP",
  "TERM",
  "BASH_ENV",
  "ENV",
  "SHELLOPTS",
  "BASHOPTS",
  "CDPATH",
  "IFS",
  "ZDOTDIR",
  "PROMPT_COMMAND",
  // Network
  "HTTP_PROXY",
  "HTTPS_PROXY",
  "ALL_PROXY",
  "NO_PROXY",
  "SSL_CERT_FILE",
  "SSL_CERT_DIR",
  // Model providers
  "OPENAI_API_KEY",
  "OPENAI_BASE_URL",
  "OPENAI_ORG_ID",
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_BASE_URL",
  // Tokens and key logging
  "AUTH_TOKEN",
  "AUTHORIZATION",
  "ACCESS_TOKEN",
  "SESSION_TOKEN",
  "SSLKEYLOGFILE",
]);

/** Refuses what an account may not deliver to an execution, nor a terminal request set beside it. */
export function validateEnvironmentName(name: unknown): asserts name is string {
  if (typeof name !== "string" || !NAME.test(name)) throw new EnvironmentError("invalid");
  const upperCase = name.toUpperCase();
  if (RESERVED_NAMES.has(upperCase) || RESERVED.some((prefix) => upperCase.startsWith(prefix))) {
    throw new EnvironmentError("reserved");
  }
}
