import { type CrewCore, storedWork } from "./crew-core.ts";
import type { WorkRow } from "./crew-records.ts";

/**
 * Whom a work answers to, the nearest first: who handed it over, who handed that one their own work, and so on up to
 * the person at the root, then the owner of the space. Whoever has left the space drops out.
 */
export function chain(core: CrewCore, work: WorkRow): string[] {
  const answersTo = new Set<string>();
  for (const step of [work, ...ancestors(core, work)]) {
    if (step.origin !== "routine") answersTo.add(step.requesterId);
  }
  const owner = spaceOwner(core, work.spaceId);
  if (owner !== null) answersTo.add(owner);
  answersTo.delete(work.assigneeId);
  return [...answersTo].filter((actorId) => core.isMember(work.spaceId, actorId));
}

/** The works above, the nearest first. The budget of a tree keeps them few. */
export function ancestors(core: CrewCore, work: WorkRow): WorkRow[] {
  const found = new Map<string, WorkRow>();
  let parent = parentOf(core, work);
  while (parent && parent.id !== work.id && !found.has(parent.id)) {
    found.set(parent.id, parent);
    parent = parentOf(core, parent);
  }
  return [...found.values()];
}

function parentOf(core: CrewCore, { parentId }: WorkRow): WorkRow | undefined {
  return parentId === null ? undefined : storedWork(core, parentId);
}

export function spaceOwner(core: CrewCore, spaceId: string): string | null {
  const space = core
    .sql<{ ownerId: string }>("SELECT owner_actor_id AS ownerId FROM collaboration_spaces WHERE id = ?")
    .get(spaceId);
  return space?.ownerId ?? null;
}
