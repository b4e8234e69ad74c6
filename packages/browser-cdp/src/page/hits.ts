/// <reference lib="dom" />
import {
  isControl,
  isField,
  isLink,
  isPressable,
  isUnread,
  isVisible,
  labelsOf,
  nameOf,
  namingText,
  onOneLine,
  textOf,
} from "./elements.ts";
import { getter, method, property } from "./members.ts";
import { eachChild, eachInside, elementsAround, isElement, isTextNode, isWithin, isWithinSuch } from "./tree.ts";

/** What the engine tells of a place: a node or, where a style sheet has drawn something as `::before`, a pseudo-element. */
export type Hit = Node | { element: Element };

/** What a click presses: the element that was meant, or the only other thing to press inside it. */
export type Pressed = "element" | "inner";

const matches = method(Element, "matches");
const parentElement = getter(Node, "parentElement");
const rootOf = method(Node, "getRootNode");

/** What a click there presses, as far as somebody who asked for this element can have meant it. Null for all else. */
export function pressedAt(element: Element, target: Hit): Pressed | null {
  const hit = nodeOf(target);
  if (!holds(element, hit)) {
    const isPassedOn = (around: Element) => holds(around, hit) && !hitsInside(around, hit, isPressable);
    return passingOn(element).some(isPassedOn) ? "element" : null;
  }
  if (!pressesAnother(element, hit)) return "element";
  return holdsOne(element, isPressable) ? "inner" : null;
}

/** Whether the pointer is on the element, or on what passes clicks on to it. */
export function isHovered(element: Element): boolean {
  return [element, ...passingOn(element)].some((each) => matches(each, ":hover"));
}

/** What passes clicks on to an element: its labels, and what it leaves its clicks to. */
function passingOn(element: Element): Element[] {
  const takesClicks = (each: Element) => getComputedStyle(each).pointerEvents !== "none";
  const isPart = property(rootOf(element), "host") !== undefined;
  // A button or a link is switched off so, unless a component around it does the work.
  if (takesClicks(element) || (isPressable(element) && !isControl(element) && !isPart)) return labelsOf(element);
  return [...labelsOf(element), ...elementsAround(element).filter(takesClicks).slice(0, 1)];
}

/**
 * Whether a click there presses something else that lies inside the element, as "Delete" on a card, "Execute" in the main part
 * of a page, or a file in an open folder.
 */
function pressesAnother(element: Element, hit: Node): boolean {
  return hitsInside(element, hit, (inner) => {
    const thing = isPressable(inner) ? inner : (property(inner, "control") as Element | null | undefined);
    return thing != null && !isPartOf(thing, element);
  });
}

/** Whether something to press is there for the element around it, so that a click on that may press it. */
function isPartOf(thing: Element, element: Element): boolean {
  const name = nameOf(element, true);
  const text = onOneLine(namingText(thing));
  // The link in an item of a menu is called like it. The button in a day of a calendar says "5" like it.
  if (name !== "" && (nameOf(thing, true) === name || text === name)) return true;
  // A folder with files in it does nothing but by the link that it begins with.
  if (isLink(thing) && text !== "" && onOneLine(namingText(element)).startsWith(text)) return true;
  // What holds a field is there for that, and not for the button beside it.
  return isField(thing) && holdsOne(element, isField);
}

/** Whether people see one such thing in it, and no more. */
function holdsOne(element: Element, isSuch: (inner: Element) => boolean): boolean {
  let count = 0;
  const look = (around: Element): void =>
    eachInside(around, (node) => {
      if (count > 1 || !isElement(node)) return;
      if (!isSuch(node)) look(node);
      else if (isVisible(node)) count++;
    });
  look(element);
  return count === 1;
}

/** What a person may click for the element, in this order: itself, its labels, and the first words in it that are its own. */
export function targetsOf(element: Element): (Element | Text)[] {
  const targets = [element, ...labelsOf(element)];
  const words = firstWords(element);
  if (words === null) return targets;
  // A cell is often larger than its one button, and does nothing beside that.
  const saysAll = (inner: Element) => isPressable(inner) && namingText(inner) === namingText(element);
  return hitsInside(element, words, saysAll) ? [words, ...targets] : [...targets, words];
}

function firstWords(element: Element): Text | null {
  let words: Text | null = null;
  const look = (around: Element): void =>
    eachInside(around, (node) => {
      if (words !== null) return;
      if (isTextNode(node)) words = onOneLine(textOf(node)) === "" ? null : node;
      else if (isElement(node) && !isUnread(node) && !pressesAnother(element, node)) look(node);
    });
  look(element);
  return words;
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
