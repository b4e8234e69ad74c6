export const MEMORY_KINDS = ["profile", "log"] as const;
export type MemoryKind = (typeof MEMORY_KINDS)[number];
export type MemoryScope = "agent" | "user" | "project";

/** How a fact came into memory; "legacy" when nobody says. */
export type MemoryOrigin = "explicit" | "automatic" | "legacy";

/** A fact as a scan finds it, or one that is gone. */
export interface MemoryFactRow {
  readonly key: string;
  /** Empty for a deleted fact. */
  readonly value: string;
  readonly revision: number;
  /** The input that produced the fact; "file-edit" for one that somebody typed into a file. */
  readonly input_id: string;
  readonly deleted: 0 | 1;
  readonly scope: MemoryScope;
  readonly projectId: string | null;
  readonly kind: MemoryKind;
  /** In ms since 1970; below 0 for a line with an older date. */
  readonly updatedAt: number;
  readonly origin: MemoryOrigin;
  /** The messages on which the fact rests. */
  readonly evidenceIds: readonly string[];
  readonly agentId: string;
  readonly agentName: string;
  readonly contentId: string | null;
  /** The file that holds the line; null for a deleted fact. */
  readonly path: string | null;
}

type OptionalInChange = "origin" | "evidenceIds" | "agentId" | "agentName" | "contentId" | "path";

/** A fact as a writer wants it. One without `agentId` is the writer's own. */
export type MemoryFactChange = Omit<MemoryFactRow, OptionalInChange> & Partial<Pick<MemoryFactRow, OptionalInChange>>;

/** What "records.json" keeps of a fact beside its line. */
export interface MemoryRecord {
  readonly key: string;
  readonly revision: number;
  readonly input_id: string;
  readonly deleted: boolean;
  readonly kind: MemoryKind;
  readonly updatedAt: number;
  readonly contentId: string | null;
  readonly origin: MemoryOrigin;
  readonly evidenceIds: readonly string[];
}

/** Keeps a forgotten fact from being learned again. */
export interface MemoryTombstone {
  readonly id: string;
  readonly scope: MemoryScope;
  readonly project_id: string | null;
  readonly content: "";
  readonly created_at: 0;
}

export interface MemoryRefresh {
  /** "agent", "user", or "@project/" with the project's id. */
  readonly scope: string;
  readonly next_at: number;
}

export interface ProjectMembership {
  readonly projects: readonly string[];
  readonly grants: Readonly<Record<string, string>>;
}

export interface ProjectIdentity {
  readonly id: string;
  readonly name: string;
  readonly slug: string;
  readonly type?: "named" | "workspace";
  readonly binding?: string;
}
