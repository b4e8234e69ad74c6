import { sha256Hex } from "@quillmoor/encoding/digests";
import { EnvironmentError, validateEnvironmentName } from "./environment-names.ts";
import { type ExecutionScope, environmentLaunchUnavailable } from "./launch-admission.ts";

/** Values by the names of their variables. */
export type Environment = Readonly<Record<string, string>>;

/** What git is given for one execution. Whoever runs executions makes it. */
export interface ExecutionGitPart {
  readonly environment: Environment;
  /** Done once git may be used. */
  readonly ready: Promise<void>;
  bindThread(threadId: string): void;
  bindExecution(inputId: string, executionId: string): void;
}

const GIT_CAPABILITY = "QUILLMOOR_GIT_CAPABILITY";

/** The variables that one launch was delivered. They show in no message, no JSON text and no log. */
export class ExecutionEnvironmentSnapshot {
  /** Differs between launches of other accounts, hosts or projects. */
  readonly owner: string;
  /** Whether somebody still has to admit the git part. */
  readonly needsGitAdmission: boolean;
  readonly #scope: ExecutionScope;
  readonly #values: Environment;
  readonly #git: ExecutionGitPart | undefined;

  constructor(scope: ExecutionScope, values: Environment, git?: ExecutionGitPart, needsGitAdmission = false) {
    this.owner = executionEnvironmentOwner(scope);
    this.needsGitAdmission = needsGitAdmission;
    this.#scope = scope;
    this.#values = Object.freeze({ ...values });
    this.#git = git;
  }

  /** One snapshot of two for the same launch: the first has only variables, and the second only a git part. */
  static combine(
    values: ExecutionEnvironmentSnapshot,
    git: ExecutionEnvironmentSnapshot,
  ): ExecutionEnvironmentSnapshot {
    const gitNames = Object.keys(git.#git?.environment ?? {});
    if (
      values.owner !== git.owner ||
      values.account !== git.account ||
      values.#git !== undefined ||
      values.needsGitAdmission ||
      git.needsGitAdmission ||
      Object.keys(git.#values).length > 0 ||
      gitNames.some((name) => Object.hasOwn(values.#values, name))
    ) {
      throw environmentLaunchUnavailable();
    }
    return new ExecutionEnvironmentSnapshot(values.#scope, values.#values, git.#git);
  }

  get scope(): ExecutionScope {
    return this.#scope;
  }

  get account(): string | null {
    return this.#scope.account;
  }

  /** Differs between two environments, also of one owner. */
  get key(): string {
    return sha256Hex(JSON.stringify([this.owner, this.#values, this.#git?.environment ?? null]));
  }

  /** A process's environment with the delivered one in it. Only git's variables may replace one of the base. */
  apply(base: Environment): Record<string, string> {
    for (const name of Object.keys(this.#values)) {
      validateEnvironmentName(name);
      if (Object.hasOwn(base, name)) throw new EnvironmentError("reserved");
    }
    return { ...base, ...this.overlay() };
  }

  /** What the launch manages, and nobody else may set. */
  overlay(): Record<string, string> {
    return { ...this.#values, ...this.#git?.environment };
  }

  ready(): Promise<void> {
    return this.#git?.ready ?? Promise.resolve();
  }

  bindGitThread(threadId: string): void {
    this.#git?.bindThread(threadId);
  }

  bindGitExecution(inputId: string, executionId: string): void {
    this.#git?.bindExecution(inputId, executionId);
  }

  /** The text without the secrets that this launch knows. */
  redact(text: string): string {
    const secrets = new Set([...Object.values(this.#values), this.#git?.environment[GIT_CAPABILITY] ?? ""]);
    secrets.delete("");
    // The longest first, since one may be a part of another. What is left is split, so no secret is found in a marker.
    return [...secrets]
      .sort((left, right) => right.length - left.length)
      .reduce((parts, secret) => parts.flatMap((part) => part.split(secret)), [text])
      .join("[REDACTED]");
  }

  toJSON(): { configured: boolean } {
    return { configured: this.#git !== undefined || Object.keys(this.#values).length > 0 };
  }

  [Symbol.for("nodejs.util.inspect.custom")](): { configured: boolean } {
    return this.toJSON();
  }
}

export function executionEnvironmentOwner({ account, hostId, projectId }: ExecutionScope): string {
  return sha256Hex(JSON.stringify([account, hostId, projectId]));
}
