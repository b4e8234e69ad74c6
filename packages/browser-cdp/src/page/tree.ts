/// <reference lib="dom" />
import { getter, property } from "./members.ts";

const firstChild = getter(Node, "firstChild");
const nextSibling = getter(Node, "nextSibling");
const parentNode = getter(Node, "parentNode");
const nodeType = getter(Node, "nodeType");
const localName = getter(Element, "localName");
const shadowRoot = getter(Element, "shadowRoot");
const activeInDocument = getter(Document, "activeElement");
const activeInShadow = getter(ShadowRoot, "activeElement");

// By type and not by class: what a page has moved here from a frame of its own keeps the classes of that frame.

export function isElement(node: Node): node is Element {
  return nodeType(node) === Node.ELEMENT_NODE;
}

export function isTextNode(node: Node): node is Text {
  return nodeType(node) === Node.TEXT_NODE;
}

export function eachChild(node: Node, visit: (child: Node) => void): void {
  for (let child = firstChild(node); child !== null; child = nextSibling(child)) visit(child);
}

/** Visits what is drawn inside an element: its shadow tree, and in a slot of that what the slot was given. */
export function eachInside(element: Element, visit: (node: Node) => void): void {
  const given = localName(element) === "slot" ? assignedTo(element) : [];
  if (given.length > 0) given.forEach(visit);
  else eachChild(shadowRoot(element) ?? element, visit);
}

function assignedTo(slot: Element): Node[] {
  // In a drawing, an element of this name is no slot.
  const assignedNodes = property(slot, "assignedNodes") as HTMLSlotElement["assignedNodes"] | undefined;
  return assignedNodes?.call(slot as HTMLSlotElement) ?? [];
}

/** The way back: from what a slot was given to the slot, and from the top of a shadow tree to its host. */
function around(node: Node): Node | null {
  const slot = property(node, "assignedSlot") as Node | null | undefined;
  if (slot) return slot;
  const parent = parentNode(node);
  const isRoot = parent !== null && nodeType(parent) === Node.DOCUMENT_FRAGMENT_NODE;
  return isRoot ? ((property(parent, "host") as Node | undefined) ?? null) : parent;
}

/** Whether the test holds for the node, if it is an element, or for one around it. */
export function isWithinSuch(node: Node | null, test: (element: Element) => boolean): boolean {
  for (let at = node; at !== null; at = around(at)) if (isElement(at) && test(at)) return true;
  return false;
}

/** The element itself and those around it, from the inside out. */
export function elementsAround(element: Element): Element[] {
  const found: Element[] = [];
  isWithinSuch(element, (each) => {
    found.push(each);
    return false;
  });
  return found;
}

export function isWithin(node: Node | null, element: Element): boolean {
  return isWithinSuch(node, (each) => each === element);
}

/** Every element below the root in tree order, each followed by its open shadow tree. `visit` says whether to enter it. */
export function walk(root: Node, visit: (element: Element) => boolean): void {
  eachChild(root, (node) => {
    if (!isElement(node) || !visit(node)) return;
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
