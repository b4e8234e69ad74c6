/// <reference lib="dom" />
import { getter, method, property } from "./members.ts";

const firstChild = getter(Node, "firstChild");
const nextSibling = getter(Node, "nextSibling");
const parentNode = getter(Node, "parentNode");
const shadowRoot = getter(Element, "shadowRoot");
const hostOf = getter(ShadowRoot, "host");
const assignedNodes = method(HTMLSlotElement, "assignedNodes");
const activeInDocument = getter(Document, "activeElement");
const activeInShadow = getter(ShadowRoot, "activeElement");

function eachChild(node: Node, visit: (child: Node) => void): void {
  for (let child = firstChild(node); child !== null; child = nextSibling(child)) visit(child);
}

/** Visits what is drawn inside an element: its shadow tree, and in a slot of that what the slot was given. */
export function eachInside(element: Element, visit: (node: Node) => void): void {
  const given = element instanceof HTMLSlotElement ? assignedNodes(element) : [];
  if (given.length > 0) given.forEach(visit);
  else eachChild(shadowRoot(element) ?? element, visit);
}

/** The way back: from what a slot was given to the slot, and from the top of a shadow tree to its host. */
function around(node: Node): Node | null {
  const slot = property(node, "assignedSlot") as Node | null | undefined;
  if (slot) return slot;
  const parent = parentNode(node);
  return parent instanceof ShadowRoot ? hostOf(parent) : parent;
}

/** Whether the test holds for the node, if it is an element, or for one around it. */
export function isWithinSuch(node: Node | null, test: (element: Element) => boolean): boolean {
  for (let at = node; at !== null; at = around(at)) if (at instanceof Element && test(at)) return true;
  return false;
}

export function isWithin(node: Node | null, element: Element): boolean {
  return isWithinSuch(node, (each) => each === element);
}

/** Whether what was hit belongs to the element. Of text that was hit, only the parent is told, even if a slot has it. */
export function holdsHit(element: Element, hit: Node): boolean {
  let holds = isWithin(hit, element);
  eachChild(hit, (child) => {
    holds ||= child instanceof Text && isWithin(child, element);
  });
  return holds;
}

/** Every element below the root in tree order, each followed by its open shadow tree. `visit` says whether to enter it. */
export function walk(root: Node, visit: (element: Element) => boolean): void {
  eachChild(root, (node) => {
    if (!(node instanceof Element) || !visit(node)) return;
    const shadow = shadowRoot(node);
    if (shadow !== null) walk(shadow, visit);
    walk(node, visit);
  });
}

/** In shadow trees too. */
export function focusedElement(): Element | null {
  let active = activeInDocument(document);
  while (active !== null) {
    const shadow = shadowRoot(active);
    const inner = shadow && activeInShadow(shadow);
    if (inner === null) break;
    active = inner;
  }
  return active;
}
