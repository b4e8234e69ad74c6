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
import { eachInside, focusedElement, isElement, isTextNode, isWithinSuch, walk } from "./tree.ts";

/** What an agent reads of a document. */
export interface PageContext {
  url: string;
  title: string;
  /** Null when nothing is selected, or something that nobody may see. */
  selection: string | null;
  content: string;
}

/** A page may give itself an address and a title of millions of characters, which no agent could read past. */
const MAX_URL_LENGTH = 50_000;
const MAX_TITLE_LENGTH = 2_000;

const url = getter(Document, "URL");
const title = getter(Document, "title");
const body = getter(Document, "body");
const documentElement = getter(Document, "documentElement");
const childNodes = getter(Node, "childNodes");
const rootOf = method(Node, "getRootNode");
const getSelection = method(Document, "getSelection");
const clientWidth = getter(Element, "clientWidth");
const clientHeight = getter(Element, "clientHeight");

export function readContext(limit: number, includeSelection: boolean): PageContext {
  return {
    url: url(document).slice(0, MAX_URL_LENGTH),
    title: title(document).slice(0, MAX_TITLE_LENGTH),
    selection: includeSelection ? readSelection(limit) : null,
    content: readBody(limit),
  };
}

function readBody(limit: number): string {
  const pieces: string[] = [];
  let length = -1;

  /** `hasRoom` tells whether the element around it takes up any. */
  const read = (node: Node, hasRoom: () => boolean): void => {
    if (length >= limit) return;
    const piece = isTextNode(node) ? readText(node, hasRoom) : isElement(node) ? readElement(node) : "";
    if (piece === "") return;
    pieces.push(piece);
    length += 1 + piece.length;
  };

  /** The piece that stands for the whole element. Without one, what it holds is read. */
  const readElement = (element: Element): string => {
    if (isUnread(element)) return "";
    // Only asked where it matters, since it takes half of all the time.
    let room: boolean | undefined;
    const hasRoom = () => (room ??= hasArea(clientRects(element)));
    if (isUnseen(element, hasRoom)) return "";
    if (holdsSecret(element)) return hasRoom() || hasArea(rectsInside(element)) ? REDACTED : "";
    if (isControl(element)) return hasRoom() ? `${nameOf(element, true)}: ${property(element, "value")}` : "";
    eachInside(element, (node) => read(node, hasRoom));
    return "";
  };

  const start = body(document);
  if (start !== null) read(start, () => true);
  return pieces.join("\n").slice(0, limit);
}

/** Text without any room was scaled or set to nothing, or stands in for a picture that is there: nobody sees it. */
function readText(text: Text, hasRoom: () => boolean): string {
  const piece = onOneLine(textOf(text));
  return piece !== "" && (hasRoom() || hasArea(rectsInside(text))) ? piece : "";
}

/** Whether people see what the element shows of another document. */
export function isSeenFrame(element: Element): boolean {
  return clientWidth(element) > 0 && clientHeight(element) > 0 && !isWithinSuch(element, isUnseen);
}

/** Whether people see nothing of an element, nor of what is inside it. */
function isUnseen(element: Element, hasRoom = () => hasArea(clientRects(element))): boolean {
  if (isPutAway(element)) return true;
  const style = getComputedStyle(element);
  return !isShown(style) || (clips(element, style) && !hasRoom());
}

/**
 * Whether nothing of an element shows outside its box, as in a collapsed panel. Of others, the content shows even if they
 * take up no room: whole pages are built in such wrappers.
 */
function clips(element: Element, { overflow, display }: CSSStyleDeclaration): boolean {
  if (overflow === "visible" || display === "contents") return false;
  // What these cut off lies outside the window.
  return element !== body(document) && element !== documentElement(document);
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
  if (anchorNode === null) return true;
  if ([focusedElement(), anchorNode, focusNode].some((node) => node && isSensitive(node))) return true;
  if (isCollapsed) {
    // What is selected inside a control is told as the place before it, or before the component that hides the control.
    const holder = childNodes(anchorNode)[anchorOffset];
    return holder === undefined || !isElement(holder) || !isControl(holder) || isSensitive(holder);
  }
  let touched = false;
  // A closed shadow tree is only found from inside.
  for (const root of new Set([document, rootOf(anchorNode)])) {
    walk(root, (element) => {
      touched ||= holdsSecret(element) && isSelected(selection, element);
      return !touched;
    });
  }
  return touched;
}

/** Whether any of it is selected. A slot lies in another tree than what it was given, and only that is part of a selection. */
function isSelected(selection: Selection, node: Node): boolean {
  let selected = selection.containsNode(node, true);
  if (!isElement(node)) return selected;
  eachInside(node, (inner) => {
    selected ||= isSelected(selection, inner);
  });
  return selected;
}
