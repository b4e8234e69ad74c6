import { sha256Hex, utf8ByteLength } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { EnvironmentError, validateEnvironmentName } from "@quillmoor/execution-environment/environment-names";
import { VaultDocument } from "../vault/vault-document.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** One of an account's lists: that of a project, or with null the one for everything. */
export interface EnvironmentScope {
  readonly projectId: string | null;
}

export interface EnvironmentVariable {
  readonly name: string;
  readonly value: string;
  /** The value of a secret one is never listed. */
  readonly secret: boolean;
}

type ListedVariable = Omit<EnvironmentVariable, "value"> & { readonly value: string | null };

export interface EnvironmentListing extends EnvironmentScope {
  readonly revision: number;
  readonly variables: readonly ListedVariable[];
  /** The account's list for everything, when this is the list of a project. */
  readonly inherited: readonly ListedVariable[];
}

const ACCOUNT_SCOPE = projectScope(null);
const MAX_VARIABLES = 100;
const MAX_VALUE_BYTES = 16_384;
const MAX_LIST_BYTES = 65_536;

/** The variables that accounts set for their executions, one sealed list per account and scope. */
export class AccountEnvironment {
  readonly #vault: ZavirariVadUziru;

  constructor(vault: ZavirariVadUziru) {
    this.#vault = vault;
  }

  /** With the values of the secret ones. */
  read(account: string, scope: EnvironmentScope): { revision: number; variables: EnvironmentVariable[] } {
    const stored = this.#document(scope);
    try {
      const { revision, document } = stored.read(account);
      return { revision, variables: document ?? [] };
    } catch (error) {
      throw error instanceof EnvironmentError ? new EnvironmentError("unavailable", 503) : error;
    }
  }

  /** `assertCurrent` raises once the caller's admission has lapsed, here and below. */
  list(account: string, scope: EnvironmentScope, assertCurrent: () => void = () => {}): EnvironmentListing {
    assertCurrent();
    const { revision, variables } = this.read(account, scope);
    const inherited = scope.projectId === null ? [] : this.read(account, ACCOUNT_SCOPE).variables;
    assertCurrent();
    return {
      projectId: scope.projectId,
      revision,
      variables: variables.map(withoutSecret),
      inherited: inherited.map(withoutSecret),
    };
  }

  /** Takes the whole new list. A secret variable without a value keeps the one that is stored. */
  replace(
    account: string,
    scope: EnvironmentScope,
    revision: number,
    input: unknown,
    assertCurrent: () => void = () => {},
  ): EnvironmentListing {
    assertCurrent();
    if (!isWholeNumber(revision) || !Array.isArray(input)) throw new EnvironmentError("invalid");
    const saved = this.read(account, scope);
    if (saved.revision !== revision) throw new EnvironmentError("conflict", 409);
    // Copied first: `map` would pass over a gap, which would be stored as null and make the list unreadable.
    const list = variables([...input].map((variable) => withSavedSecret(variable, saved.variables)));
    assertCurrent();
    this.#document(scope).write(account, revision, list);
    return this.list(account, scope, assertCurrent);
  }

  /** What a launch is given: a project's variable replaces the account's own, and none replaces one of `base`. */
  launchEnvironment(
    account: string,
    scope: EnvironmentScope,
    base: Readonly<Record<string, string>>,
  ): Record<string, string> {
    const own = this.read(account, ACCOUNT_SCOPE).variables;
    const project = scope.projectId === null ? [] : this.read(account, scope).variables;
    // Without a prototype, since "__proto__" is a variable's name like any other.
    const environment: Record<string, string> = Object.assign(Object.create(null), base);
    for (const { name, value } of [...own, ...project]) {
      validateEnvironmentName(name);
      if (Object.hasOwn(base, name)) throw new EnvironmentError("reserved");
      environment[name] = value;
    }
    return environment;
  }

  #document(scope: EnvironmentScope): VaultDocument<EnvironmentVariable[]> {
    return new VaultDocument(this.#vault, scopeKey(scope), variables);
  }
}

export function projectScope(projectId: string | null): EnvironmentScope {
  return { projectId };
}

/** The name of a scope's list in the vault: never change what the digest covers. */
export function scopeKey(scope: EnvironmentScope): string {
  const projectId: unknown = isRecord(scope) ? scope.projectId : undefined;
  if (projectId !== null && !(typeof projectId === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(projectId))) {
    throw new EnvironmentError("invalid");
  }
  return `document-env-${sha256Hex(JSON.stringify([1, projectId]))}`;
}

/** The rule for a whole list. */
export function variables(list: unknown): EnvironmentVariable[] {
  if (!Array.isArray(list) || list.length > MAX_VARIABLES || !list.every(isVariable)) {
    throw new EnvironmentError("invalid");
  }
  const bytes = list.reduce((total, { value }) => total + utf8ByteLength(value), 0);
  if (bytes > MAX_LIST_BYTES || new Set(list.map(({ name }) => name)).size < list.length) {
    throw new EnvironmentError("invalid");
  }
  return list;
}

function isVariable(value: unknown): value is EnvironmentVariable {
  if (!isRecord(value) || !hasMembers(value, ["name", "value", "secret"])) return false;
  validateEnvironmentName(value.name);
  return (
    typeof value.secret === "boolean" &&
    typeof value.value === "string" &&
    !value.value.includes("\0") &&
    utf8ByteLength(value.value) <= MAX_VALUE_BYTES
  );
}

function withoutSecret(variable: EnvironmentVariable): ListedVariable {
  return variable.secret ? { ...variable, value: null } : variable;
}

function withSavedSecret(variable: unknown, saved: readonly EnvironmentVariable[]): unknown {
  if (!isRecord(variable)) throw new EnvironmentError("invalid");
  if (variable.value !== null) return variable;
  const kept = saved.find(({ name }) => name === variable.name);
  if (!kept?.secret || variable.secret !== true) throw new EnvironmentError("invalid");
  return { ...variable, value: kept.value };
}
