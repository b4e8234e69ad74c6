/**
 * JSON text that is the same for equal values: no white space, and the keys of every record in the order of their
 * UTF-16 code units. Members whose value is undefined are left out; anything else without a JSON form is null.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(",")}]`;
  if (typeof value === "object" && value !== null) return canonicalRecord(value);
  return typeof value === "bigint" ? "null" : (JSON.stringify(value) ?? "null");
}

function canonicalRecord(record: object): string {
  const members = Object.entries(record)
    .filter(([, member]) => member !== undefined)
    .sort(([left], [right]) => (left < right ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${canonicalJson(member)}`);
  return `{${members.join(",")}}`;
}
