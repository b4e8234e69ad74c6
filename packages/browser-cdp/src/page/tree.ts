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

function* childrenOf(node: Node): Iterable<Node> {
  for (let child = firstChild(node); child !== null; child = nextSibling(child)) yield child;
}

/** What is drawn inside an element: its shadow tree, and in a slot of that what the slot was given. */
export function contentOf(element: Element): Iterable<Node> {
  const given = element instanceof HTMLSlotElement ? assignedNodes(element) : [];
  return given.length > 0 ? given : childrenOf(shadowRoot(element) ?? element);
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
  return [hit, ...childrenOf(hit)].some((node) => (node === hit || node instanceof Text) && isWithin(node, element));
}

/** Every element below the root in tree order, each followed by its open shadow tree. `visit` says whether to enter it. */
export function walk(root: Node, visit: (element: Element) => boolean): void {
  for (const node of childrenOf(root)) {
    if (!(node instanceof Element) || !visit(node)) continue;
    const shadow = shadowRoot(node);
    if (shadow !== null) walk(shadow, visit);
    walk(node, visit);
  }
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
