/*
 * Reads and checks the project membership and identity files of a memory, and stages the changes
 * that create, join or leave a project. An identity carries a random id and a membership holds a
 * random grant per slug; the two together make the binding that an access decision sees. Nothing
 * is written to the disk here: changes are staged in the store, and a transaction has to write
 * them.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import type { MemoryFileStore } from "./memory-file-store.ts";
import { jsonText, parseMetadata } from "./memory-json.ts";
import { memoryProjectId, memoryProjectSlug, projectGrantBinding, projectGrantId } from "./memory-keys.ts";
import type { ProjectIdentity, ProjectMembership } from "./memory-rows.ts";

/**
 * Checked both on reading and before staging, so a membership staged here is not too long to be
 * read back.
 */
const MAX_JOINED = 128;

export function projectIdentityPath(projectId: string): string {
  return `projects/${projectId}/identity.json`;
}

export function projectDescriptionPath(projectId: string): string {
  return `projects/${projectId}/project.md`;
}

/** The projects in which the agent shares memory. In a bot's private memory there are none. */
export function readMembership(files: MemoryFileStore): ProjectMembership {
  if (files.botLayout) return { projects: [], grants: {} };
  const found = files.json(files.membershipPath);
  const { projects, grants } = isRecord(found) ? found : {};
  if (!Array.isArray(projects) || projects.length > MAX_JOINED || !isRecord(grants)) {
    throw new Error("Invalid memory project membership");
  }
  for (const project of projects) {
    // Slugs have at most 48 characters, so the 64-digit id of a workspace project is refused in a
    // membership.
    const slug = memoryProjectSlug(project);
    // Own members only: "constructor" is a slug like any other.
    if (!Object.hasOwn(grants, slug) || typeof grants[slug] !== "string") {
      throw new Error("Invalid memory project grant");
    }
  }
  return { projects, grants } as unknown as ProjectMembership;
}

export function readProject(files: MemoryFileStore, projectId: string): ProjectIdentity | null {
  // The id is checked before it becomes part of a path: "a/b" raises here.
  const path = projectIdentityPath(memoryProjectId(projectId));
  const text = files.read(path);
  if (text === null) return null;
  const found = parseMetadata(path, text);
  const { slug, id, name } = isRecord(found) ? found : {};
  // An identity must name the folder it lies in, so one copied into another project's folder is
  // refused.
  if (slug !== projectId || typeof id !== "string" || typeof name !== "string") {
    throw new Error("Invalid memory project identity");
  }
  return found as ProjectIdentity;
}

export interface ProjectResource {
  readonly id: string;
  readonly binding: string;
}

/** What each joined project that exists is called among the resources of an access decision. */
export function projectResources(files: MemoryFileStore): ProjectResource[] {
  const { projects, grants } = files.membership();
  return projects.flatMap((slug) => {
    const identity = files.project(slug);
    // The binding depends on the identity's id and on the grant, so it changes when either is
    // replaced. A joined project without an identity yields no resource.
    return identity ? [{ id: projectGrantId(slug), binding: projectGrantBinding(identity.id, grants[slug]!) }] : [];
  });
}

export interface JoinedProject {
  readonly slug: string;
  readonly name: string;
  readonly exists: boolean;
}

export function joinedProjects(files: MemoryFileStore): JoinedProject[] {
  return files.membership().projects.map((slug) => {
    const identity = files.project(slug);
    // A joined project whose identity is missing is still listed, under its slug.
    return { slug, name: identity?.name ?? slug, exists: identity !== null };
  });
}

export type ProjectAction = "create" | "join" | "leave";

export interface ProjectRequest {
  readonly slug: string;
  /** Needed to create a project. */
  readonly name?: string;
  readonly description?: string;
}

export interface StagedProject {
  readonly slug: string;
  readonly name: string;
  readonly joined: boolean;
}

/** Joins or leaves a project; "create" makes it first if nobody has. */
export function stageProject(files: MemoryFileStore, action: ProjectAction, request: ProjectRequest): StagedProject {
  if (files.botLayout) throw new Error("Shared memory requires an explicit platform space binding");
  const slug = memoryProjectSlug(request.slug);
  const found = files.project(slug);
  const membership = files.membership();
  // If the project exists, "create" merely joins it, and the requested name and description are
  // ignored. Leaving a project that has no identity raises below.
  const identity = found ?? (action === "create" ? stageNamedProject(files, slug, request) : null);
  if (identity === null) throw new Error("Memory project does not exist");
  const joined = action !== "leave";
  const next = joined ? join(membership, slug) : leave(membership, slug);
  // 128 projects are still accepted; joining one more raises before the membership is staged.
  if (next.projects.length > MAX_JOINED) throw new Error("Too many joined memory projects");
  // Joining twice stages equal content, and the transaction skips a file whose text would stay the
  // same.
  files.stage(files.membershipPath, jsonText(next));
  return { slug, name: identity.name, joined };
}

function stageNamedProject(files: MemoryFileStore, slug: string, request: ProjectRequest): ProjectIdentity {
  const { name, description = "" } = request;
  if (!isText(name, { max: 120, blank: false }) || !isText(description, { max: 2000, empty: true })) {
    throw new Error("Project needs a bounded name and description");
  }
  // A line break would end the heading early, so "Big\nPlan" becomes "# Big Plan". The identity
  // keeps the name as it was given.
  const title = name.trim().replace(/[\r\n]/g, " ");
  const identity: ProjectIdentity = { id: randomUUID(), name, slug, type: "named" };
  return stageIdentity(files, identity, `# ${title}\n\n${description}\n`);
}

/** Makes a project whose memory a writer has facts for, and that nobody has created by name. */
export function stageWorkspaceProject(files: MemoryFileStore, projectId: string): void {
  const identity: ProjectIdentity = {
    binding: projectId,
    id: randomUUID(),
    name: projectId,
    slug: projectId,
    type: "workspace",
  };
  stageIdentity(files, identity, `# Workspace ${projectId}\n`);
}

function stageIdentity(files: MemoryFileStore, identity: ProjectIdentity, description: string): ProjectIdentity {
  files.stage(projectIdentityPath(identity.slug), jsonText(identity));
  files.stage(projectDescriptionPath(identity.slug), description);
  return identity;
}

function join({ projects, grants }: ProjectMembership, slug: string): ProjectMembership {
  // Joining again keeps the old grant, and with it the binding.
  if (projects.includes(slug)) return { projects, grants };
  // The spread makes a copy, so sorting leaves the given membership alone: "b" joined to a and c
  // gives a, b, c.
  return { projects: [...projects, slug].sort(), grants: { ...grants, [slug]: randomUUID() } };
}

function leave({ projects, grants }: ProjectMembership, slug: string): ProjectMembership {
  // The grant goes with the slug, so a later join draws a new one and the old binding no longer
  // matches.
  const { [slug]: _left, ...others } = grants;
  return { projects: projects.filter((joined) => joined !== slug), grants: others };
}
