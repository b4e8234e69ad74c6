/** The attributes of an element that tell what it holds; null where it has none. */
export type ControlAttributes = Readonly<
  Record<"type" | "id" | "name" | "autocomplete" | "aria-label" | "placeholder", string | null>
>;

/** Found anywhere, inside words too: a "compass" is taken for a secret rather than a "userpass" for none. */
export const SENSITIVE_CONTROL_PATTERN =
  /pass|secret|token|api[-_\s]?key|credential|authorization|cookie|one[-_\s]?time|otp|cc[-_\s]?(?:number|csc|cvv)/i;

/** Whether a control with these attributes seems to hold a secret, which agents neither see nor fill in. */
export function browserControlAttributesAreSensitive(attributes: ControlAttributes): boolean {
  if (/^\s*(?:password|hidden)\s*$/i.test(attributes.type ?? "")) return true;
  for (const name in attributes) {
    const value = attributes[name as keyof ControlAttributes];
    if (value !== null && SENSITIVE_CONTROL_PATTERN.test(value)) return true;
  }
  return false;
}
