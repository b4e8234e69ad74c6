/*
 * Says what an installed policy looks like and tests unknown values against it. The tests only
 * read and answer true or false, and validateInstalledPolicy turns a false into one error that
 * doesn't tell which rule was broken. Besides the shape of each member they compare members with
 * each other: a template with the capacity and with persistentWorkspaces, and the times of a lease
 * among themselves.
 */
import { posix } from "node:path";
import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isSandboxResources, type SandboxResources } from "@quillmoor/sandbox/sandbox-contract";
import { isSandboxBackendId, type SandboxBackendId } from "./sandbox-backends.ts";

/** How the sandboxes of one installed environment are made. Its paths are paths inside the sandbox. */
export interface InstalledTemplatePolicy {
  /**
   * Names the environment of the platform's settings that this belongs to, and occurs once in a
   * policy.
   */
  readonly environmentId: string;
  /**
   * Must be /workspace when workspaces are persistent; otherwise it is an absolute path other than
   * the root itself.
   */
  readonly workspaceRoot: string;
  /**
   * For one sandbox. Either number may equal the whole capacity but not exceed it.
   */
  readonly resources: SandboxResources;
  readonly python?: string;
  readonly browser?: { readonly isolation: "chromium-sandbox" | "isolated-vm-compatibility" };
}

/** For how long a sandbox is rented, and how often the lease is renewed. */
interface SandboxLease {
  readonly timeoutMs: number;
  readonly renewEveryMs: number;
  /**
   * At least renewEveryMs and at most 24 hours. It may be shorter than timeoutMs.
   */
  readonly maxLifetimeMs: number;
}

/** What an administrator has installed for everybody's workspaces. */
export interface InstalledSandboxPolicy {
  readonly backendId: SandboxBackendId;
  /** Of all workspaces together. */
  readonly capacity: SandboxResources;
  readonly lease: SandboxLease;
  readonly maxCommandMs: number;
  readonly persistentWorkspaces: boolean;
  readonly templates: readonly InstalledTemplatePolicy[];
}

const MAX_TEMPLATES = 32;

/**
 * The value itself is kept, neither copied nor filled with defaults: the caller only gains its
 * type.
 */
export function validateInstalledPolicy(policy: unknown): asserts policy is InstalledSandboxPolicy {
  if (!isInstalledPolicy(policy)) throw new Error("Invalid installed sandbox policy");
}

export function isInstalledPolicy(value: unknown): value is InstalledSandboxPolicy {
  if (
    !isRecord(value) ||
    !hasMembers(value, ["backendId", "capacity", "lease", "maxCommandMs", "persistentWorkspaces", "templates"])
  ) {
    return false;
  }
  const { backendId, capacity, lease, maxCommandMs, persistentWorkspaces, templates } = value;
  // The order matters. The capacity is known to be good before templates are measured against it,
  // and each template is known to be a record before its id is taken out for the comparison. An
  // empty list of templates passes.
  return (
    isSandboxBackendId(backendId) &&
    isSandboxResources(capacity) &&
    isLease(lease) &&
    isWholeNumber(maxCommandMs, 100, 120_000) &&
    typeof persistentWorkspaces === "boolean" &&
    Array.isArray(templates) &&
    templates.length <= MAX_TEMPLATES &&
    templates.every((template) => isTemplatePolicy(template, capacity, persistentWorkspaces)) &&
    new Set(templates.map(({ environmentId }) => environmentId)).size === templates.length
  );
}

function isLease(value: unknown): value is SandboxLease {
  // Less than half the timeout means that two renewals fit into it: with 10,000 the most is 4,999,
  // and the second comes at 9,998. This also bounds renewEveryMs from above, which has no maximum
  // of its own.
  return (
    isRecord(value) &&
    hasMembers(value, ["timeoutMs", "renewEveryMs", "maxLifetimeMs"]) &&
    isWholeNumber(value.timeoutMs, 10_000, 3_600_000) &&
    isWholeNumber(value.renewEveryMs, 100) &&
    value.renewEveryMs < value.timeoutMs / 2 &&
    isWholeNumber(value.maxLifetimeMs, value.renewEveryMs, 86_400_000)
  );
}

function isTemplatePolicy(value: unknown, capacity: SandboxResources, persistent: boolean): boolean {
  return (
    isRecord(value) &&
    hasMembers(value, ["environmentId", "workspaceRoot", "resources"], ["python", "browser"]) &&
    isText(value.environmentId, { max: 64 }) &&
    isSandboxPath(value.workspaceRoot) &&
    (persistent ? value.workspaceRoot === "/workspace" : value.workspaceRoot !== "/") &&
    isSandboxResources(value.resources) &&
    value.resources.cpuMillis <= capacity.cpuMillis &&
    value.resources.memoryBytes <= capacity.memoryBytes &&
    (value.python === undefined || isSandboxPath(value.python)) &&
    (value.browser === undefined || isBrowser(value.browser))
  );
}

function isSandboxPath(value: unknown): boolean {
  // The rules of POSIX hold whatever system this runs on, because the path is one inside the
  // sandbox. A NUL character would pass as part of an absolute path, so it is looked for
  // separately.
  return typeof value === "string" && posix.isAbsolute(value) && !value.includes("\0");
}

function isBrowser(value: unknown): boolean {
  return (
    isRecord(value) &&
    hasMembers(value, ["isolation"]) &&
    (value.isolation === "chromium-sandbox" || value.isolation === "isolated-vm-compatibility")
  );
}
