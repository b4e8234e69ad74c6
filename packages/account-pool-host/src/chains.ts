const MAX_LINKS = 64;

/**
 * Visits one link after another; `visit` answers the next, or null to end. Returns false when the chain runs in a
 * circle or has more than 64 links: the link that shows it isn't visited any more.
 */
export function walkChain(start: string | null, visit: (link: string) => string | null): boolean {
  const visited = new Set<string>();
  for (let link = start; link !== null; link = visit(link)) {
    if (visited.has(link) || visited.size === MAX_LINKS) return false;
    visited.add(link);
  }
  return true;
}
