/// <reference lib="dom" />
import { browserControlAttributesAreSensitive } from "@quillmoor/browser-core/sensitive-controls";
import { getter, method, property } from "./members.ts";
import { eachInside, isElement, isTextNode, isWithinSuch } from "./tree.ts";

/** What an agent learns about an element. */
export interface ElementMetadata {
  tag: string;
  type: string;
  role: string;
  name: string;
  disabled: boolean;
  value?: string;
}

/** Stands where a secret would be. */
export const REDACTED = "<browser__redacted_form_control />";

const ROLES: Partial<Record<string, string>> = {
  A: "link",
  BUTTON: "button",
  INPUT: "textbox",
  TEXTAREA: "textbox",
  SELECT: "combobox",
};
const CONTROL_TAGS = ["INPUT", "TEXTAREA", "SELECT"];
const UNREAD_TAGS = ["SCRIPT", "STYLE", "NOSCRIPT", "TEMPLATE"];
const MAX_NAME_LENGTH = 240;
const MAX_VALUE_LENGTH = 2000;
const TEXT_TYPES = ["text", "search", "url", "tel", "email", "password"];
const FIELD_TYPES = [...TEXT_TYPES, "number"];
const PRESSABLE_ROLES =
  "button,link,checkbox,radio,switch,slider,combobox,tab,option,menuitem,menuitemcheckbox,menuitemradio,treeitem,row,columnheader";
const PRESSABLE = [
  "a[href],button,input,textarea,select,summary,[contenteditable]",
  // With a role of its own, it may be there for the arrow keys only, as the cells of a table.
  "[tabindex]:not([role],[tabindex^='-'])",
  ...PRESSABLE_ROLES.split(",").map((role) => `[role=${role}]`),
].join();

export const textOf = getter(CharacterData, "data");
export const clientRects = method(Element, "getClientRects");
export const isConnected = getter(Node, "isConnected");
const tagName = getter(Element, "tagName");
const attribute = method(Element, "getAttribute");
const hasAttribute = method(Element, "hasAttribute");
const matches = method(Element, "matches");

export function describe(element: Element): ElementMetadata {
  const sensitive = isSensitive(element);
  // A page may write anything there, of any length.
  const role = cutName(attribute(element, "role") ?? ROLES[tagOf(element)] ?? "element");
  const value = sensitive ? REDACTED : shownValue(element);
  return {
    tag: tagOf(element),
    type: cutName(attribute(element, "type") ?? ""),
    role,
    name: nameOf(element, !sensitive || role === "link" || role === "button"),
    disabled: isDisabled(element),
    ...(value !== undefined && { value: String(value).slice(0, MAX_VALUE_LENGTH) }),
  };
}

function shownValue(element: Element): unknown {
  // That of an output is all the text in it, where there may be secrets.
  return tagOf(element) === "OUTPUT" ? openText(element, MAX_VALUE_LENGTH) : property(element, "value");
}

function tagOf(element: Element): string {
  return tagName(element).toUpperCase();
}

/** An input, a text area or a list. */
export function isControl(element: Element): boolean {
  return CONTROL_TAGS.includes(tagOf(element));
}

/** Whether nobody is meant to read what it holds. */
export function isUnread(element: Element): boolean {
  return UNREAD_TAGS.includes(tagOf(element));
}

/** `byText` says whether the element's own text may be its name. */
export function nameOf(element: Element, byText: boolean): string {
  const sources = [
    () => attribute(element, "aria-label"),
    () => labelsOf(element).map(namingText).join(" "),
    () => attribute(element, "placeholder"),
    () => attribute(element, "title"),
    () => (byText && !isControl(element) && !isEditableContent(element) ? namingText(element) : null),
    () => attribute(element, "name"),
    () => attribute(element, "id"),
  ];
  for (const source of sources) {
    const name = cutName(source() ?? "");
    if (name !== "") return name;
  }
  return "";
}

function cutName(text: string): string {
  return onOneLine(text).slice(0, MAX_NAME_LENGTH);
}

export function labelsOf(element: Element): Element[] {
  return Array.from((property(element, "labels") as Iterable<Element> | null | undefined) ?? []);
}

/** The text inside, as far as a name goes. */
export function namingText(element: Element): string {
  // With room for a blank at either end.
  return openText(element, MAX_NAME_LENGTH + 2);
}

/** The text inside, without what may be a secret. */
function openText(element: Element, limit: number): string {
  let text = "";
  const read = (node: Node): void => {
    // An element may hold the whole page, and another one just as much.
    if (text.length >= limit) return;
    if (isTextNode(node)) text = (text + textOf(node)).replace(/\s+/g, " ");
    else if (isElement(node) && !isUnread(node) && !holdsSecret(node)) eachInside(node, read);
  };
  eachInside(element, read);
  return text;
}

export function onOneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** By its own attributes alone. */
export function holdsSecret(element: Element): boolean {
  return browserControlAttributesAreSensitive({
    type: attribute(element, "type"),
    id: attribute(element, "id"),
    name: attribute(element, "name"),
    autocomplete: attribute(element, "autocomplete"),
    "aria-label": attribute(element, "aria-label"),
    placeholder: attribute(element, "placeholder"),
  });
}

export function isSensitive(node: Node): boolean {
  return isWithinSuch(node, holdsSecret);
}

/** Whether a person could act on it, if it can be seen. */
export function isActionable(element: Element): boolean {
  return matches(element, "a[href],button,input,textarea,select,[role],[contenteditable],[tabindex]");
}

/** Whether a click on it does something of its own, as on a link, a button or a field. */
export function isPressable(element: Element): boolean {
  return matches(element, PRESSABLE);
}

/** Whether it is one of many that are alike, and holds what belongs to one thing. */
export function isRow(element: Element): boolean {
  return matches(element, "tr,li,[role=row],[role=listitem],[role=option],[role=treeitem]");
}

export function isVisible(element: Element): boolean {
  return isConnected(element) && drawingOf(element) !== null && !isWithinSuch(element, isPutAway);
}

/** What people see of an element: itself or, of many boxes to tick, only a label. Null for nothing. */
export function drawingOf(element: Element): Element | null {
  const isBox = matches(element, "input[type=checkbox],input[type=radio]");
  const style = getComputedStyle(element);
  // Most forms draw their boxes themselves, and lay the real ones over them, see-through. Those that take no clicks only
  // keep what the drawn ones say.
  const isLaidOver = isBox && style.pointerEvents !== "none";
  if (isShown(style, isLaidOver) && hasArea(clientRects(element))) return element;
  return (isBox && labelsOf(element).find(isVisible)) || null;
}

/** Together with all that it holds. */
export function isPutAway(element: Element): boolean {
  return hasAttribute(element, "hidden") || hasAttribute(element, "inert");
}

export function isShown({ visibility, display, opacity }: CSSStyleDeclaration, anyOpacity = false): boolean {
  return visibility !== "hidden" && display !== "none" && (anyOpacity || opacity !== "0");
}

export function hasArea(rects: DOMRectList): boolean {
  // By index: this runs for every element of a page, and an iterator takes twice as long.
  for (let index = 0; index < rects.length; index++) {
    const { width, height } = rects[index]!;
    if (width > 0 && height > 0) return true;
  }
  return false;
}

function isDisabled(element: Element): boolean {
  return (
    property(element, "disabled") === true ||
    matches(element, ":disabled") ||
    attribute(element, "aria-disabled") === "true" ||
    isWithinSuch(element, (each) => hasAttribute(each, "inert"))
  );
}

export function isEditableContent(element: Element): boolean {
  return property(element, "isContentEditable") === true;
}

/** Whether text can be typed into it, all at once. */
export function isEditable(element: Element): boolean {
  if (property(element, "readOnly") === true) return false;
  return isInputOf(TEXT_TYPES, element) || tagOf(element) === "TEXTAREA" || isEditableContent(element);
}

/** Whether it is there to type in. */
export function isField(element: Element): boolean {
  return isInputOf(FIELD_TYPES, element) || tagOf(element) === "TEXTAREA" || isEditableContent(element);
}

function isInputOf(types: readonly string[], element: Element): boolean {
  return tagOf(element) === "INPUT" && types.includes(property(element, "type") as string);
}

export function isLink(element: Element): boolean {
  return matches(element, "a[href]");
}
