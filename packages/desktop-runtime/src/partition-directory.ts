/** Where a partition lies in the profile. It is also the key of remembered permissions: it never changes. */
export function partitionDirectory(name?: string): string {
  if (name === undefined) return "engine/main";
  const place = placeOf(name);
  if (place === null) throw new Error(`There is no partition of the name ${name}`);
  return `engine/${place}`;
}

export function isPartitionName(name: string): boolean {
  return placeOf(name) !== null;
}

function placeOf(name: string): string | null {
  const [, kind, id] =
    /^persist:quillmoor-(server)-([0-9a-f]{64})$/.exec(name) ??
    /^persist:quillmoor-browser:(browser)-([a-zA-Z0-9-]+)$/.exec(name) ??
    [];
  return kind === undefined ? null : `${kind}-${id}`;
}
