/// <reference lib="dom" />

/**
 * Gives a style sheet of ours for the document that the window shows. In a frame, the first page may take over the window of the
 * empty one before it, and with it our script, but no sheet that was made there.
 */
export function ownSheet(rules = ""): () => CSSStyleSheet {
  let home: Document | undefined;
  let sheet: CSSStyleSheet;
  return () => {
    if (home !== document) {
      home = document;
      sheet = new CSSStyleSheet();
      sheet.replaceSync(rules);
    }
    return sheet;
  };
}
