/** Titles and avatar names stand on one line: no control character, no line or paragraph separator. */
export function hasControlOrSeparator(text: string): boolean {
  return /[\p{Cc}\p{Zl}\p{Zp}]/u.test(text);
}
