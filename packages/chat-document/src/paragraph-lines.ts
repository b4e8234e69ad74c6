const BLANK_REST = /[ \t]*(?:\r?\n|$)/y;

/** Whether nothing but spaces and tabs stands from there to the end of the line. */
export function isBlankFrom(text: string, index: number): boolean {
  BLANK_REST.lastIndex = index;
  return BLANK_REST.test(text);
}

/**
 * The first line behind the one at hand, in the same paragraph, at which a block begins. Nothing else interrupts a
 * paragraph, and to look further would be to read the whole text again for each one.
 */
export function findInterruption(text: string, begins: (line: number) => boolean): number | undefined {
  for (let feed = text.indexOf("\n"); feed !== -1; feed = text.indexOf("\n", feed + 1)) {
    const line = feed + 1;
    if (isBlankFrom(text, line)) return undefined;
    if (begins(line)) return line;
  }
  return undefined;
}

/**
 * Where a text stands on the line at hand. For the `start` of inline extensions: text is read up to the end of its line
 * anyway, and a look at all that follows would be repeated for each piece of it.
 */
export function findOnLine(text: string, searched: string): number | undefined {
  const feed = text.indexOf("\n");
  const index = (feed === -1 ? text : text.slice(0, feed)).indexOf(searched);
  return index === -1 ? undefined : index;
}
