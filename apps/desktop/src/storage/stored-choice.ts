import type { PrivateStorage } from "./private-storage.ts";

/** One of the few words that a setting can hold. It is the first one while there is no other, or none that can be read. */
export function readChoice<const Choice extends string>(
  storage: PrivateStorage | null,
  key: string,
  choices: readonly [Choice, ...Choice[]],
): Choice {
  try {
    const stored = storage?.read(key);
    return choices.find((choice) => choice === stored) ?? choices[0];
  } catch {
    return choices[0];
  }
}
