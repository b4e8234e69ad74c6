export interface TextRule {
  /** In UTF-16 code units. */
  readonly max: number;
  /** Whether an empty text passes; no by default. */
  readonly empty?: boolean;
  /** Whether a text of white space alone passes; yes by default. */
  readonly blank?: boolean;
  /** Which control characters pass; all by default. */
  readonly controls?:
    | "no NUL, LF or CR"
    | "no C0"
    | "no C0 or DEL"
    | "no C0 but tab, LF and CR"
    | "no control or separator";
}

export function isText(value: unknown, rule: TextRule): value is string {
  if (typeof value !== "string" || value.length > rule.max) return false;
  if (value === "") return rule.empty === true;
  if (rule.blank === false && value.trim() === "") return false;
  if (rule.controls === "no NUL, LF or CR") return !/[\0\n\r]/.test(value);
  if (rule.controls === "no C0") return !/[\u0000-\u001f]/.test(value);
  if (rule.controls === "no C0 but tab, LF and CR") return !/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/.test(value);
  if (rule.controls === "no C0 or DEL") return !/[\u0000-\u001f\u007f]/.test(value);
  // C1 too, and the separators of lines and paragraphs: what stands on one line.
  if (rule.controls === "no control or separator") return !/[\p{Cc}\p{Zl}\p{Zp}]/u.test(value);
  return true;
}

export function isWholeNumber(value: unknown, min = 0, max = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;
}

/** An object that is neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Whether a record has all of the required members of its own, perhaps some of the optional ones, and no others. */
export function hasMembers(value: object, required: readonly string[], optional: readonly string[] = []): boolean {
  const names = Object.keys(value);
  return (
    required.every((name) => Object.hasOwn(value, name)) &&
    names.every((name) => required.includes(name) || optional.includes(name))
  );
}
