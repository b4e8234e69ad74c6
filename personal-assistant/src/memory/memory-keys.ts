import { digest, isResourceId, requireText } from "../values.ts";
import type { MemoryScope } from "./memory-rows.ts";

export function safeId(value: unknown): string {
  if (!isResourceId(value)) throw new Error("Unsafe memory agent id");
  return value;
}

export function memoryProjectSlug(value: unknown): string {
  const slug = requireText(value, "project slug", 48);
  if (!/^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(slug)) throw new Error("Project slug must be a safe kebab-case name");
  return slug;
}

/** A digest, for the workspace of a project, or the slug of one that was created by name. */
export function memoryProjectId(value: unknown): string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value) ? value : memoryProjectSlug(value);
}

export function projectGrantId(slug: string): string {
  return `memory.project/${slug}`;
}

export function projectGrantBinding(identityId: string, grant: string): string {
  return digest([identityId, grant]);
}

/** The whole key of a fact in its shard. A whole key comes back unchanged, unless it belongs to another shard. */
export function memoryKey(value: unknown, scope: MemoryScope = "user", projectId: string | null = null): string {
  const key = requireText(value, "memory key", 160);
  if (scope === "agent") return agentKey(key);
  if (scope === "user") return userKey(key);
  if (scope === "project") return projectKey(key, projectId);
  throw new Error("Memory scope must be agent, user or project");
}

/** Whether a key is whole, and belongs to this shard. */
export function isWholeKey(key: string, scope: MemoryScope, projectId: string | null): boolean {
  try {
    return memoryKey(key, scope, projectId) === key;
  } catch {
    // It belongs to another shard, or could never be a key.
    return false;
  }
}

function agentKey(key: string): string {
  if (startsWithAny(key, ["@project/", "@shared/"])) throw new Error("Memory key belongs to another shard");
  return key.startsWith("@agent/") ? key : `@agent/${requireText(key, "agent memory key", 152)}`;
}

function userKey(key: string): string {
  if (startsWithAny(key, ["@project/", "@agent/", "@shared/"])) {
    throw new Error("Project memory key requires its original project scope");
  }
  return key;
}

function projectKey(key: string, projectId: string | null): string {
  if (projectId === null) throw new Error("Project memory needs a current authorized material binding");
  const prefix = `@project/${memoryProjectId(projectId)}/`;
  if (key.startsWith(prefix)) return key;
  if (key.startsWith("@project/")) throw new Error("Memory belongs to another project");
  return prefix + requireText(key, "project memory key", 80);
}

function startsWithAny(key: string, prefixes: readonly string[]): boolean {
  return prefixes.some((prefix) => key.startsWith(prefix));
}
