/// <reference lib="dom" />
// Tables that draw many rows with few elements use these for other rows, once they are scrolled or a row has gone. A "Delete"
// that an agent has seen then looks as before, and deletes something else.
import {
  clientRects,
  describe,
  type ElementMetadata,
  holdsSecret,
  isControl,
  isRow,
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
  /** The first texts in it. */
  says: string[];
  /** Where the seen element is in all that can be scrolled to. */
  place: Place;
}

interface Place {
  x: number;
  y: number;
}

const MAX_TEXTS = 20;
const MAX_TEXT_LENGTH = 60;
const scrollLeft = getter(Element, "scrollLeft");
const scrollTop = getter(Element, "scrollTop");

export function seeAll(elements: readonly Element[]): SeenElement[] {
  const all = elements.map((element) => ({ ...describe(element), around: elementsAround(element) }));
  const counts = new Map<string, Map<Element, number>>();
  /** How many elements of the same role and name there are in each element around them. */
  const countsOf = ({ role, name }: ElementMetadata) => {
    const key = `${role} ${name}`;
    const known = counts.get(key) ?? new Map<Element, number>();
    counts.set(key, known);
    return known;
  };
  for (const each of all) {
    const inside = countsOf(each);
    for (const around of each.around) inside.set(around, (inside.get(around) ?? 0) + 1);
  }
  const read = rowReader();
  return all.map(({ around, ...metadata }) => {
    const inside = countsOf(metadata);
    const height = heightOfRow(around, (each) => inside.get(each)! > 1, read);
    return { ...metadata, row: { height, says: read(around[height]!), place: placeOf(around) } };
  });
}

function heightOfRow(
  around: readonly Element[],
  isShared: (each: Element) => boolean,
  read: (each: Element) => string[],
): number {
  if (isRow(around[0]!)) return 0;
  // Its buttons may be a list too, which says the same in each row.
  const saysMore = (each: Element) => read(each).length > read(around[0]!).length;
  const height = around.findIndex((each) => isRow(each) && saysMore(each));
  if (height !== -1) return height;
  // Else it is all that the element has for itself, or what says more than the only one of its kind.
  return Math.max(around.findIndex(isShared) - 1, around.findIndex(saysMore), 0);
}

/** Whether an element stands in another row now. `otherRows` say what those said in which others like it stood. */
export function isInAnotherRow(
  element: Element,
  { height, says, place }: Row,
  otherRows: readonly string[][],
): boolean {
  const around = elementsAround(element);
  const row = around[height];
  const saysNow = new Set(row && rowReader(2 * MAX_TEXTS)(row));
  const likenessTo = (texts: readonly string[]) => texts.filter((text) => saysNow.has(text)).length;
  // It may say more than before, as what is wrong in a form.
  if (likenessTo(says) === says.length) return false;
  // Or something else, as the time. Then it is where it was, and more like itself than like another.
  return hasMoved(around, place) || otherRows.some((other) => likenessTo(other) > likenessTo(says));
}

/** Tells the first texts in an element, with what its fields hold. Each element is read once, however many rows it is in. */
function rowReader(limit = MAX_TEXTS): (element: Element) => string[] {
  const known = new Map<Element, string[]>();
  const read = (element: Element): string[] => {
    const found = known.get(element) ?? [];
    if (known.has(element)) return found;
    known.set(element, found);
    if (isUnread(element) || holdsSecret(element)) return found;
    const add = (text: string) => {
      const line = onOneLine(text.slice(0, MAX_TEXT_LENGTH));
      if (line !== "") found.push(line);
    };
    if (isControl(element)) add(isSensitive(element) ? "" : String(property(element, "value")));
    else {
      eachInside(element, (node) => {
        if (found.length >= limit) return;
        if (isTextNode(node)) add(textOf(node));
        else if (isElement(node)) found.push(...read(node).slice(0, limit - found.length));
      });
    }
    return found;
  };
  return read;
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
