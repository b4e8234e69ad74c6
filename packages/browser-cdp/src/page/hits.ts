/// <reference lib="dom" />
import { isField, isLink, isPressable, isUnread, labelsOf, nameOf, namingText, onOneLine, textOf } from "./elements.ts";
import { getter, method, property } from "./members.ts";
import { eachChild, eachInside, isElement, isTextNode, isWithin, isWithinSuch } from "./tree.ts";

/** What the engine tells of a place: a node or, where a style sheet has drawn something as `::before`, a pseudo-element. */
export type Hit = Node | { element: Element };

/** What a click presses: the element that was meant, or something else inside it. */
export type Pressed = "element" | "inner";

const parentElement = getter(Node, "parentElement");
const matches = method(Element, "matches");
const rootOf = method(Node, "getRootNode");

/** Null where a click doesn't go to the element at all. */
export function pressedAt(element: Element, target: Hit): Pressed | null {
  const hit = nodeOf(target);
  if (holds(element, hit)) return pressesAnother(element, hit) ? "inner" : "element";
  const passesOn = (around: Element) => holds(around, hit) && !hitsInside(around, hit, isPressable);
  return passingOn(element).some(passesOn) ? "element" : null;
}

/** Whether the pointer is on the element, or on what passes clicks on to it. */
export function isHovered(element: Element): boolean {
  return [element, ...passingOn(element)].some((each) => matches(each, ":hover"));
}

/** What lies around an element and passes clicks on to it: its labels, and the component that a click is left to. */
function passingOn(element: Element): Element[] {
  const host = property(rootOf(element), "host") as Element | undefined;
  const isLeftToHost = host !== undefined && getComputedStyle(element).pointerEvents === "none";
  return isLeftToHost ? [...labelsOf(element), host] : labelsOf(element);
}

/**
 * Whether a click there presses something else that lies inside the element, as "Delete" on a card, "Execute" in the main part
 * of a page, or a file in an open folder.
 */
function pressesAnother(element: Element, hit: Node): boolean {
  return hitsInside(element, hit, (inner) => isPressable(inner) && !isPartOf(inner, element));
}

/** Whether something to press is there for the element around it, so that a click on that may press it. */
function isPartOf(inner: Element, element: Element): boolean {
  const name = nameOf(element, true);
  const text = onOneLine(namingText(inner));
  // The link in an item of a menu is called like it. The button in a day of a calendar says "5" like it.
  if (name !== "" && (nameOf(inner, true) === name || text === name)) return true;
  // A folder with files in it does nothing but by the link that it begins with.
  if (isLink(inner) && text !== "" && onOneLine(namingText(element)).startsWith(text)) return true;
  // What holds a field is there for that, and not for the button beside it.
  return isField(inner);
}

/** What else a person may click for the element: its labels, and the first words in it that aren't those of something else. */
export function otherTargets(element: Element): (Element | Text)[] {
  let words: Text | null = null;
  const look = (around: Element): void =>
    eachInside(around, (node) => {
      if (words !== null) return;
      if (isTextNode(node)) words = onOneLine(textOf(node)) === "" ? null : node;
      else if (isElement(node) && !isUnread(node) && !pressesAnother(element, node)) look(node);
    });
  look(element);
  return words === null ? labelsOf(element) : [...labelsOf(element), words];
}

/** A part of an element's box, from 0 at its left and top to 1 at its right and bottom. */
export interface Part {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The part that people see: neither the window cuts it off, nor what it scrolls in, nor a frame around it. Null for none. */
export function seenPart(target: Element | Text): Promise<Part | null> {
  return new Promise((resolve) => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect();
      const { boundingClientRect, intersectionRect: seen } = entry!;
      const box = isTextNode(target) ? boxOfText(target) : boundingClientRect;
      const part = {
        left: Math.max((seen.left - box.left) / box.width, 0),
        top: Math.max((seen.top - box.top) / box.height, 0),
        right: Math.min((seen.right - box.left) / box.width, 1),
        bottom: Math.min((seen.bottom - box.top) / box.height, 1),
      };
      resolve(part.left < part.right && part.top < part.bottom ? part : null);
    });
    observer.observe(isTextNode(target) ? parentElement(target)! : target);
  });
}

function boxOfText(text: Text): DOMRect {
  const range = new Range();
  range.selectNodeContents(text);
  return range.getBoundingClientRect();
}

function nodeOf(hit: Hit): Node {
  return (property(hit, "element") ?? hit) as Node;
}

/** Of text that was hit, only the parent is told, even if a slot has it. */
function holds(element: Element, hit: Node): boolean {
  let held = isWithin(hit, element);
  eachChild(hit, (child) => {
    held ||= isTextNode(child) && isWithin(child, element);
  });
  return held;
}

/** Whether the test holds for an element inside this one that was hit. */
function hitsInside(element: Element, hit: Node, test: (inner: Element) => boolean): boolean {
  return isWithinSuch(hit, (inner) => inner !== element && test(inner) && isWithin(inner, element));
}
