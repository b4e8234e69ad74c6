import type { UiPreferenceKey } from "./definitions.ts";

export interface UiPreferenceRecord {
  readonly key: UiPreferenceKey;
  /** As it was written, to the byte. */
  readonly valueJson: string;
  /** 1 after the first write, one more after each. */
  readonly revision: number;
  readonly updatedAt: number;
}

/** A conflict names the revision that is stored, 0 when there is none. */
export type UiPreferenceWriteResult =
  | { readonly outcome: "updated"; readonly record: UiPreferenceRecord }
  | { readonly outcome: "conflict"; readonly revision: number };
