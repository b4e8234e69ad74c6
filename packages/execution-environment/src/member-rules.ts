import { hasMembers, isRecord } from "@quillmoor/encoding/value-rules";

/** What each member of a record must be, in the order in which they stand in a text that is compared or signed. */
export type MemberRules<Value> = { readonly [Name in keyof Value]: (value: unknown) => value is Value[Name] };

/** A copy with the members in the order of their rules. Undefined when one is missing, unknown or breaks its rule. */
export function copyMembers<Value extends object>(value: unknown, rules: MemberRules<Value>): Value | undefined {
  const names = Object.keys(rules) as (keyof Value & string)[];
  if (!isRecord(value) || !hasMembers(value, names) || !names.every((name) => rules[name](value[name]))) {
    return undefined;
  }
  return Object.freeze(Object.fromEntries(names.map((name) => [name, value[name]]))) as Value;
}

export function isExactly<Value>(expected: Value): (value: unknown) => value is Value {
  return (value): value is Value => value === expected;
}

export function orNull<Value>(rule: (value: unknown) => value is Value): (value: unknown) => value is Value | null {
  return (value): value is Value | null => value === null || rule(value);
}
