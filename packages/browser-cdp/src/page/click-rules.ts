/// <reference lib="dom" />
import {
  clientRects,
  hasArea,
  isControl,
  isField,
  isLink,
  isPressable,
  isRow,
  isUnread,
  labelsOf,
  nameOf,
  namingText,
  onOneLine,
  textOf,
} from "./elements.ts";
import { method, property } from "./members.ts";
import { eachChild, eachInside, elementsAround, isElement, isTextNode, isWithin, isWithinSuch } from "./tree.ts";

// What may a click on an element press?
//
// 1. The element itself, and what passes clicks on to it: its labels, or the component that does its work.
// 2. What lies inside it and is there for it, as the link in an item of a menu.
// 3. Nothing else inside it, as "Delete" on a card, "Execute" in the main part of a page, or a file in an open folder. Only
//    what is all that there is to press in it, and leaves no other place, must have been meant.

/** What the engine tells of a place: a node or, where a style sheet has drawn something as `::before`, a pseudo-element. */
export type Hit = Node | { element: Element };

/** What a click presses: the element that was meant, or the only other thing to press inside it. */
export type Pressed = "element" | "inner";

const matches = method(Element, "matches");
const rootOf = method(Node, "getRootNode");

/** Null where a click would press nothing that can have been meant. */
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

function passingOn(element: Element): Element[] {
  const takesClicks = (each: Element | undefined) => each && getComputedStyle(each).pointerEvents !== "none";
  const around = elementsAround(element)[1];
  // Where all around it takes none either, it is closed or being scrolled, and leaves nothing to anybody.
  if (takesClicks(element) || !takesClicks(around)) return labelsOf(element);
  // Fields are often drawn by what is around them. A button or a link is switched off so, unless it is part of a component.
  const isPart = property(rootOf(element), "host") !== undefined;
  return isPressable(element) && !isControl(element) && !isPart ? labelsOf(element) : [...labelsOf(element), around!];
}

function pressesAnother(element: Element, hit: Node): boolean {
  return hitsInside(element, hit, (inner) => {
    // A label presses what it is for.
    const thing = isPressable(inner) ? inner : (property(inner, "control") as Element | null | undefined);
    return thing != null && !isThereFor(element, thing);
  });
}

/** Whether something to press inside an element is there for that. */
function isThereFor(element: Element, thing: Element): boolean {
  const name = nameOf(element, true);
  const text = onOneLine(namingText(thing));
  // The button in a day of a calendar may be called "Monday, the 5th", and says "5" like the day.
  if (name !== "" && (nameOf(thing, true) === name || text === name)) return true;
  // A folder does nothing but by the link before its files, nor does an item of a menu that has a number behind its link.
  const isItem = matches(element, "[role=treeitem],[role=menuitem]");
  if (isItem && isLink(thing) && text !== "" && onOneLine(namingText(element)).startsWith(text)) return true;
  // What holds a field is there for that, and not for the button beside it. But a row is there to be chosen.
  return isField(thing) && !isRow(element) && holdsOne(element, isField);
}

/** Whether there is one such thing in it, and no more. Boxes to tick are often see-through, over a drawn one. */
function holdsOne(element: Element, isSuch: (inner: Element) => boolean): boolean {
  let count = 0;
  const look = (around: Element): void =>
    eachInside(around, (node) => {
      if (count > 1 || !isElement(node)) return;
      if (!isSuch(node)) look(node);
      else if (hasArea(clientRects(node))) count++;
    });
  look(element);
  return count === 1;
}

/**
 * What a person may click for the element, in this order: the first words in it that are its own, itself, and its labels. Beside
 * its words, a cell may do nothing, and a tab have a cross that closes it.
 */
export function targetsOf(element: Element): (Element | Text)[] {
  const words = firstWords(element);
  const targets = [element, ...labelsOf(element)];
  return words === null ? targets : [words, ...targets];
}

/** Icons are texts too, as "▸", or "play_arrow" in a font of pictures, and often do something of their own. */
function firstWords(element: Element): Text | null {
  let words: Text | null = null;
  const look = (around: Element): void =>
    eachInside(around, (node) => {
      if (words !== null) return;
      if (isTextNode(node)) words = /[\p{L}\p{N}]/u.test(textOf(node)) ? node : null;
      else if (isElement(node) && !isUnread(node) && !isIcon(node) && !pressesAnother(element, node)) look(node);
    });
  look(element);
  return words;
}

function isIcon(element: Element): boolean {
  return matches(element, "[aria-hidden=true]");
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
