/// <reference lib="dom" />
import { attribute, isPressable, isUnread, labelsOf, nameOf, onOneLine, textOf } from "./elements.ts";
import { property } from "./members.ts";
import { eachChild, eachInside, isElement, isTextNode, isWithin, isWithinSuch } from "./tree.ts";

/** What the engine tells of a place: a node or, where a style sheet has drawn something as `::before`, a pseudo-element. */
export type Hit = Node | { element: Element };

/** Whether a click there goes to the element: to itself, or to one of its labels, which passes it on. */
export function isHitOf(element: Element, target: Hit): boolean {
  const hit = nodeOf(target);
  return (
    holds(element, hit) || labelsOf(element).some((label) => holds(label, hit) && !hitsInside(label, hit, isPressable))
  );
}

/**
 * Whether a click there presses something else that lies inside the element, as "Delete" on a card, or a file in an open
 * folder. What has the same name is the same thing, as the link in an item of a menu. An element that no key leads to is often
 * only there for what it holds: all in it is its own, but for more of its kind.
 */
export function pressesAnother(element: Element, target: Hit): boolean {
  const isTabStop = (property(element, "tabIndex") as number) >= 0;
  const role = attribute(element, "role");
  const isOther = (inner: Element) =>
    isTabStop ? isPressable(inner) : role !== null && attribute(inner, "role") === role;
  return hitsInside(
    element,
    nodeOf(target),
    (inner) => isOther(inner) && nameOf(inner, true) !== nameOf(element, true),
  );
}

/** What else a person may click for the element: its labels, and the first text in it that isn't that of something else. */
export function otherTargets(element: Element): Element[] {
  let holder: Element | null = null;
  const look = (around: Element): void =>
    eachInside(around, (node) => {
      if (holder !== null) return;
      if (isTextNode(node)) holder = onOneLine(textOf(node)) === "" ? null : around;
      else if (isElement(node) && !isUnread(node) && !pressesAnother(element, node)) look(node);
    });
  look(element);
  return holder === null ? labelsOf(element) : [...labelsOf(element), holder];
}

/** A part of an element's box, from 0 at its left and top to 1 at its right and bottom. */
export interface Part {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The part that people see: neither the window cuts it off, nor what it scrolls in, nor a frame around it. Null for none. */
export function seenPart(element: Element): Promise<Part | null> {
  return new Promise((resolve) => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect();
      const { boundingClientRect: box, intersectionRect: seen } = entry!;
      const part = {
        left: (seen.left - box.left) / box.width,
        top: (seen.top - box.top) / box.height,
        right: (seen.right - box.left) / box.width,
        bottom: (seen.bottom - box.top) / box.height,
      };
      resolve(seen.width > 0 && seen.height > 0 ? part : null);
    });
    observer.observe(element);
  });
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
