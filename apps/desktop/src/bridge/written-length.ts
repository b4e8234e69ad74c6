/**
 * How long a page's value is as JSON, at least. Forty lists that hold one another twice, or one list with a large index
 * and gaps before it, cross the bridge in a few bytes and would be written for hours, or for half a minute: ask first.
 */
export function writtenLength(value: unknown, known = new Map<object, number>()): number {
  if (typeof value === "string") return value.length;
  if (typeof value !== "object" || value === null) return 1;
  let length = known.get(value);
  if (length === undefined) {
    // A value inside itself has no end.
    known.set(value, Number.POSITIVE_INFINITY);
    const members = Object.values(value);
    const gaps = Array.isArray(value) ? value.length - members.length : 0;
    length = 2 + gaps * "null".length;
    for (const member of members) length += writtenLength(member, known);
    known.set(value, length);
  }
  return length;
}
