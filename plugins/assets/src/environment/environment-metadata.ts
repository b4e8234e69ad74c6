import { sha256Hex } from "@quillmoor/encoding/digests";
import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import { EnvironmentError } from "@quillmoor/execution-environment/environment-names";
import { GitVaultError } from "../vault/git-vault-error.ts";
import { VaultDocument } from "../vault/vault-document.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import type { EnvironmentAccountMapping, EnvironmentAccountSelection } from "./environment-accounts.ts";

/** A project by the id under which variables are set for it. */
export interface EnvironmentProject {
  readonly id: string;
  readonly name: string;
}

/** Who made a thread, and in which project. Null stands for nobody, and for no project. */
interface ThreadCreation {
  readonly account: string | null;
  readonly hostId: string;
  readonly projectId: string | null;
}

/** Whose variables, and those of which project. */
interface EnvironmentRequestScope extends ThreadCreation {
  readonly threadId: string | null;
}

interface ThreadOrigin extends ThreadCreation {
  readonly threadId: string;
}

interface ThreadCreator {
  readonly account: string | null;
}

/** The vault account of all that the server itself knows about environments. */
export const ENVIRONMENT_SCOPE = "platform:environment";

const MAX_PROJECTS = 1_000;

/**
 * Which project a thread belongs to, who created it, and which projects each host has. Launches get the variables of the
 * project that stands here, whatever their callers say.
 */
export class EnvironmentMetadata {
  readonly #vault: ZavirariVadUziru;
  readonly #accounts: EnvironmentAccountMapping | undefined;

  constructor(vault: ZavirariVadUziru, accounts?: EnvironmentAccountMapping) {
    this.#vault = vault;
    this.#accounts = accounts;
  }

  project(hostId: string, threadId: string): string | null {
    return environmentThreadProject(this.#vault, hostId, threadId);
  }

  /** A thread may move to another project, or out of any. */
  bind(hostId: string, threadId: string, projectId: string | null): void {
    refuseUnless([hostId, threadId].every(isName) && isNameOrNull(projectId));
    const binding = threadBinding(this.#vault, hostId, threadId);
    const { revision, document: bound } = binding.read(ENVIRONMENT_SCOPE);
    if (revision === 0 || bound !== projectId) {
      unlessOvertaken(() => binding.write(ENVIRONMENT_SCOPE, revision, { projectId }));
    }
  }

  /** Keeps for good where a thread came from, and who created it. */
  rememberCreation(scope: ThreadCreation, threadId: string): void {
    refuseUnless(isRecord(scope) && [scope.hostId, threadId].every(isName));
    refuseUnless([scope.account, scope.projectId].every(isNameOrNull));
    const { account, hostId, projectId } = scope;
    const origin = threadOrigin(this.#vault, hostId, threadId);
    const { revision, document } = origin.read(ENVIRONMENT_SCOPE);
    const creator = this.creator(hostId, threadId);
    // Before anything is written, or half of it would stay.
    if (document !== null || (creator !== null && creator.account !== account)) throw conflict();
    origin.write(ENVIRONMENT_SCOPE, revision, { account, hostId, projectId, threadId });
    this.bindCreator(scope, threadId);
  }

  creation(hostId: string, threadId: string): ThreadOrigin | null {
    return threadOrigin(this.#vault, hostId, threadId).read(ENVIRONMENT_SCOPE).document;
  }

  /** Whoever was the first creator remains it. */
  bindCreator(scope: Omit<ThreadCreation, "projectId">, threadId: string): void {
    refuseUnless(isRecord(scope) && [scope.hostId, threadId].every(isName) && isNameOrNull(scope.account));
    const stored = threadCreator(this.#vault, scope.hostId, threadId);
    const { revision, document: creator } = stored.read(ENVIRONMENT_SCOPE);
    if (creator === null) stored.write(ENVIRONMENT_SCOPE, revision, { account: scope.account });
    else if (creator.account !== scope.account) throw conflict();
  }

  creator(hostId: string, threadId: string): ThreadCreator | null {
    return threadCreator(this.#vault, hostId, threadId).read(ENVIRONMENT_SCOPE).document;
  }

  /** Refuses nobody in particular for a thread that somebody created. */
  admitted(scope: EnvironmentRequestScope): EnvironmentRequestScope {
    const creator = scope.threadId === null ? null : this.creator(scope.hostId, scope.threadId);
    if (creator === null) return scope;
    if (scope.account === null && creator.account !== null) throw new EnvironmentError("unavailable", 403);
    return Object.freeze({ ...scope });
  }

  /** Settles whose variables a request is about. For a thread that is its own project, whatever was asked for. */
  admit(request: unknown): EnvironmentRequestScope {
    refuseUnless(isRequest(request));
    const { hostId, threadId, projectId } = request;
    const selection = this.#selection(request.account);
    const account = selection?.partition ?? request.account;
    const bound = threadId === null ? null : this.project(hostId, threadId);
    refuseUnless(bound === null || projectId === null || bound === projectId);
    const unbound = threadId === null && isName(projectId) ? projectId : null;
    const scope = this.admitted({ account, hostId, threadId, projectId: bound ?? unbound });
    if (selection?.current() === false) throw new EnvironmentError("unavailable", 403);
    return scope;
  }

  /** Adds to what is known of a host. Known projects keep their places and take new names. */
  rememberProjects(hostId: string, projects: readonly EnvironmentProject[]): void {
    refuseUnless(isName(hostId) && Array.isArray(projects) && projects.length <= MAX_PROJECTS);
    refuseUnless(projects.every((project) => isRecord(project) && isName(project.id) && isName(project.name)));
    const catalog = hostCatalog(this.#vault, hostId);
    const { revision, document } = catalog.read(ENVIRONMENT_SCOPE);
    const known = document ?? [];
    // In a map, since an object would put ids that are numbers first.
    const merged = new Map([...known, ...projects].map(({ id, name }) => [id, { id, name }]));
    const latest = [...merged.values()].slice(-MAX_PROJECTS);
    if (JSON.stringify(latest) !== JSON.stringify(known)) {
      unlessOvertaken(() => catalog.write(ENVIRONMENT_SCOPE, revision, latest));
    }
  }

  projects(hostIds: readonly string[] = ["local-codex", "quillmoor-server"]): EnvironmentProject[] {
    return hostIds.flatMap((hostId) => {
      const projects = hostCatalog(this.#vault, hostId).read(ENVIRONMENT_SCOPE).document ?? [];
      return projects.map(({ id, name }) => ({ id: environmentProjectId(hostId, id), name }));
    });
  }

  #selection(account: string | null): EnvironmentAccountSelection | undefined {
    if (account === null) return undefined;
    try {
      return this.#accounts?.forLogin(account);
    } catch {
      throw new EnvironmentError("unavailable", 403);
    }
  }
}

/** Null for a thread without a project, and for what can't be read as one. */
export function environmentThreadProject(vault: ZavirariVadUziru, hostId: string, threadId: string): string | null {
  return threadBinding(vault, hostId, threadId).read(ENVIRONMENT_SCOPE).document;
}

/** The id under which an account keeps its variables for a project: never change what the digest covers. */
export function environmentProjectId(hostId: string, projectId: string): string {
  return `project-${sha256Hex(JSON.stringify([hostId, projectId]))}`;
}

function threadBinding(vault: ZavirariVadUziru, hostId: string, threadId: string) {
  return new VaultDocument<string | null, { projectId: string | null }>(
    vault,
    documentName("thread", hostId, threadId),
    (stored) => (isRecord(stored) && isName(stored.projectId) ? stored.projectId : null),
  );
}

function threadOrigin(vault: ZavirariVadUziru, hostId: string, threadId: string) {
  return new VaultDocument(vault, documentName("origin", hostId, threadId), (stored): ThreadOrigin => {
    const isOrigin = isRecord(stored) && stored.hostId === hostId && stored.threadId === threadId;
    if (!isOrigin || !isNameOrNull(stored.account) || !isNameOrNull(stored.projectId)) {
      throw new EnvironmentError("unavailable");
    }
    return Object.freeze({ account: stored.account, hostId, projectId: stored.projectId, threadId });
  });
}

function threadCreator(vault: ZavirariVadUziru, hostId: string, threadId: string) {
  return new VaultDocument(vault, documentName("credential-owner", hostId, threadId), (stored): ThreadCreator => {
    if (!isRecord(stored) || !isNameOrNull(stored.account)) throw new EnvironmentError("unavailable", 503);
    return { account: stored.account };
  });
}

function hostCatalog(vault: ZavirariVadUziru, hostId: string) {
  return new VaultDocument(vault, documentName("catalog", hostId, ""), (stored): readonly EnvironmentProject[] =>
    Array.isArray(stored) ? stored : [],
  );
}

function documentName(kind: string, hostId: string, id: string): string {
  return `document-env-${kind}-${sha256Hex(JSON.stringify([hostId, id]))}`;
}

/** Whoever was faster has written what holds now. */
function unlessOvertaken(write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!(error instanceof GitVaultError && error.code === "conflict")) throw error;
  }
}

function isRequest(value: unknown): value is EnvironmentRequestScope {
  return (
    isRecord(value) &&
    (value.account === null || (typeof value.account === "string" && value.account !== "")) &&
    isName(value.hostId) &&
    isNameOrNull(value.threadId) &&
    (value.projectId === null || typeof value.projectId === "string")
  );
}

function isName(value: unknown): value is string {
  return isText(value, { max: 512, controls: "no NUL, LF or CR" });
}

function isNameOrNull(value: unknown): value is string | null {
  return value === null || isName(value);
}

function refuseUnless(condition: boolean): asserts condition {
  if (!condition) throw new EnvironmentError("invalid");
}

function conflict(): EnvironmentError {
  return new EnvironmentError("conflict", 409);
}
