/// <reference lib="dom" />
import { isPressable, labelsOf, nameOf } from "./elements.ts";
import { property } from "./members.ts";
import { eachChild, isTextNode, isWithin, isWithinSuch } from "./tree.ts";

/** What the engine tells of a place: a node or, where a style sheet has drawn something as `::before`, a pseudo-element. */
export type Hit = Node | { element: Element };

/** Whether a click there goes to the element: to itself, or to one of its labels, which passes it on. */
export function isHitOf(element: Element, target: Hit): boolean {
  const hit = nodeOf(target);
  return holds(element, hit) || labelsOf(element).some((label) => holds(label, hit) && !hitsInside(label, hit));
}

/**
 * Whether a click there presses something else than the element that lies inside it, as "Delete" on a card. A link of the
 * same name is the same thing, as in many menus, and so is all in an element that nobody could press by key.
 */
export function pressesAnother(element: Element, target: Hit): boolean {
  if (!((property(element, "tabIndex") as number) >= 0)) return false;
  const name = nameOf(element, true);
  return hitsInside(element, nodeOf(target), (inner) => nameOf(inner, true) !== name);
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

/** Whether a link, button or field was hit that lies inside the element, and for which the test holds. */
function hitsInside(element: Element, hit: Node, test = (_inner: Element) => true): boolean {
  return isWithinSuch(hit, (each) => each !== element && isPressable(each) && isWithin(each, element) && test(each));
}
