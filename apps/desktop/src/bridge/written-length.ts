/**
 * How long a page's value is as JSON, at least. Lists that hold one another twice cross the bridge in a few bytes, and
 * forty of them would be written for hours: ask first.
 */
export function writtenLength(value: unknown, known = new Map<object, number>()): number {
  if (typeof value === "string") return value.length;
  if (typeof value !== "object" || value === null) return 1;
  let length = known.get(value);
  if (length === undefined) {
    // A value inside itself has no end.
    known.set(value, Number.POSITIVE_INFINITY);
    length = 2;
    for (const member of Object.values(value)) length += writtenLength(member, known);
    known.set(value, length);
  }
  return length;
}
