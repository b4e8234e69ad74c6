/// <reference lib="dom" />
// Tables that draw many rows with few elements use these for other rows, once they are scrolled or a row has gone. A "Delete"
// that an agent has seen then looks as before, and deletes something else.
import {
  clientRects,
  describe,
  type ElementMetadata,
  holdsSecret,
  isControl,
  isSensitive,
  isUnread,
  onOneLine,
  textOf,
} from "./elements.ts";
import { getter, property } from "./members.ts";
import { eachInside, elementsAround, isElement, isTextNode } from "./tree.ts";

/** An element as an agent saw it, and the row in which it stood. */
export interface SeenElement extends ElementMetadata {
  row: Row;
}

interface Row {
  /** How many elements above the seen one it is. */
  height: number;
  /** Its beginning, a line for each piece. */
  text: string;
  /** Of the seen element, in what it is scrolled with. */
  place: Place;
}

interface Place {
  x: number;
  y: number;
}

const MAX_LENGTH = 300;
const scrollLeft = getter(Element, "scrollLeft");
const scrollTop = getter(Element, "scrollTop");

export function see(elements: readonly Element[]): SeenElement[] {
  const all = elements.map((element) => ({ ...describe(element), around: elementsAround(element) }));
  /** How many elements of each role and name there are in those around them. */
  const counts = new Map<string, Map<Element, number>>();
  for (const { role, name, around } of all) {
    const inside = counts.get(`${role} ${name}`) ?? new Map<Element, number>();
    counts.set(`${role} ${name}`, inside);
    for (const each of around) inside.set(each, (inside.get(each) ?? 0) + 1);
  }
  const texts = new Map<Element, string>();
  const read = (element: Element) => {
    const text = texts.get(element) ?? rowText(element);
    texts.set(element, text);
    return text;
  };
  return all.map(({ around, ...metadata }) => {
    const inside = counts.get(`${metadata.role} ${metadata.name}`)!;
    const height = heightOfRow(around, (each) => inside.get(each)! > 1, read);
    return { ...metadata, row: { height, text: read(around[height]!), place: placeOf(around) } };
  });
}

/** The row is all that the element has for itself. If it is the only one of its kind, it is what says more than the element. */
function heightOfRow(
  around: readonly Element[],
  isShared: (each: Element) => boolean,
  read: (each: Element) => string,
): number {
  const saysMore = around.findIndex((each) => read(each) !== read(around[0]!));
  const firstShared = around.findIndex(isShared);
  return Math.max(saysMore, firstShared - 1, 0);
}

/** Whether an element stands in another row now. `otherRows` are the texts of those in which others like it stood. */
export function isInAnotherRow(element: Element, { height, text, place }: Row, otherRows: readonly string[]): boolean {
  const around = elementsAround(element);
  const row = around[height];
  const textNow = row === undefined ? "" : rowText(row);
  if (textNow === text) return false;
  // A row may also say something new, as the time. Then it is where it was, and more like itself than like another.
  const likeness = likenessOf(textNow, text);
  return hasMoved(around, place) || otherRows.some((other) => likenessOf(textNow, other) > likeness);
}

/** How many pieces both texts have. */
function likenessOf(text: string, other: string): number {
  const pieces = new Set(other.split("\n"));
  return text.split("\n").filter((piece) => pieces.has(piece)).length;
}

function rowText(element: Element): string {
  let text = "";
  const read = (node: Node): void => {
    if (text.length >= MAX_LENGTH) return;
    if (isTextNode(node)) add(textOf(node));
    else if (!isElement(node) || isUnread(node) || holdsSecret(node)) return;
    else if (isControl(node)) add(isSensitive(node) ? "" : String(property(node, "value")));
    else eachInside(node, read);
  };
  const add = (piece: string) => {
    const line = onOneLine(piece.slice(0, MAX_LENGTH));
    if (line !== "") text += `${line}\n`;
  };
  read(element);
  return text;
}

function hasMoved(around: readonly Element[], before: Place): boolean {
  const { width = 0, height = 0 } = clientRects(around[0]!)[0] ?? {};
  const { x, y } = placeOf(around);
  return Math.abs(x - before.x) > width / 2 || Math.abs(y - before.y) > height / 2;
}

function placeOf(around: readonly Element[]): Place {
  let { x = 0, y = 0 } = clientRects(around[0]!)[0] ?? {};
  for (const each of around.slice(1)) {
    x += scrollLeft(each);
    y += scrollTop(each);
  }
  return { x, y };
}
