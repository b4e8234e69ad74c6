/// <reference lib="dom" />
import {
  clientRects,
  hasArea,
  holdsSecret,
  isControl,
  isPutAway,
  isSensitive,
  isShown,
  isUnread,
  nameOf,
  onOneLine,
  REDACTED,
  textOf,
} from "./elements.ts";
import { getter, method, property } from "./members.ts";
import { contentOf, focusedElement, walk } from "./tree.ts";

/** What an agent reads of a document. */
export interface PageContext {
  url: string;
  title: string;
  /** Null when nothing is selected, or something that nobody may see. */
  selection: string | null;
  content: string;
}

const url = getter(Document, "URL");
const title = getter(Document, "title");
const body = getter(Document, "body");
const childNodes = getter(Node, "childNodes");
const getSelection = method(Document, "getSelection");

export function readContext(limit: number, includeSelection: boolean): PageContext {
  return {
    url: url(document),
    title: title(document),
    selection: includeSelection ? readSelection(limit) : null,
    content: readBody(limit),
  };
}

function readBody(limit: number): string {
  const pieces: string[] = [];
  let length = -1;

  /** `inBox` says whether the element around it takes up room. */
  const read = (node: Node, inBox: boolean): void => {
    if (length >= limit) return;
    const piece = node instanceof Text ? readText(node, inBox) : node instanceof Element ? readElement(node) : "";
    if (piece === "") return;
    pieces.push(piece);
    length += 1 + piece.length;
  };

  /** The one piece that stands for the element, if it isn't read through what it holds. */
  const readElement = (element: Element): string => {
    if (isUnread(element) || isPutAway(element)) return "";
    const style = getComputedStyle(element);
    if (!isShown(style)) return "";
    const rects = clientRects(element);
    const hasBox = hasArea(rects);
    if (!hasBox && !showsContent(element, style, rects)) return "";
    if (holdsSecret(element)) return hasBox || hasArea(rectsInside(element)) ? REDACTED : "";
    if (isControl(element)) return hasBox ? `${nameOf(element, true)}: ${property(element, "value")}` : "";
    for (const node of contentOf(element)) read(node, hasBox);
    return "";
  };

  const start = body(document);
  if (start !== null) read(start, true);
  return pieces.join("\n").slice(0, limit);
}

/** Text that was scaled or set to nothing takes up no room: nobody sees it. */
function readText(text: Text, inBox: boolean): string {
  const piece = onOneLine(textOf(text));
  return piece !== "" && (inBox || hasArea(rectsInside(text))) ? piece : "";
}

/** Whether an element that takes up no room may hold something that does: whole pages are built in such wrappers. */
function showsContent(element: Element, { display, overflowX, overflowY }: CSSStyleDeclaration, rects: DOMRectList) {
  if (display === "contents") return true;
  if (rects.length === 0) return false;
  return element === body(document) || (overflowX === "visible" && overflowY === "visible");
}

function rectsInside(node: Node): DOMRectList {
  const range = new Range();
  range.selectNodeContents(node);
  return range.getClientRects();
}

function readSelection(limit: number): string | null {
  const selection = getSelection(document);
  const text = selection?.toString() ?? "";
  if (selection === null || text === "" || touchesSecret(selection)) return null;
  return text.slice(0, limit);
}

function touchesSecret(selection: Selection): boolean {
  const { anchorNode, anchorOffset, focusNode, isCollapsed } = selection;
  // What is selected inside a control is told as the place before it.
  const control = isCollapsed && anchorNode !== null ? childNodes(anchorNode)[anchorOffset] : null;
  if ([focusedElement(), anchorNode, focusNode, control].some((node) => node && isSensitive(node))) return true;
  let touched = false;
  walk(document, (element) => {
    touched ||= holdsSecret(element) && selection.containsNode(element, true);
    return !touched;
  });
  return touched;
}
