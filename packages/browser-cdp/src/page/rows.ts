/// <reference lib="dom" />
// Tables that draw many rows with few elements use these for other rows, once they are scrolled or a row has gone. A "Delete"
// that an agent has seen then looks as before, and deletes something else.
import {
  clientRects,
  describe,
  type ElementMetadata,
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
  /** The first texts in it, each as a number that tells it from others: some may be secret. */
  says: number[];
  /** Where the seen element is in all that can be scrolled to. */
  place: Place;
}

interface Place {
  x: number;
  y: number;
}

const MAX_TEXTS = 20;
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
  const placeOf = placeReader();
  return all.map(({ around, ...metadata }) => {
    const inside = countsOf(metadata);
    const height = heightOfRow(around, (each) => inside.get(each)! > 1, read);
    return { ...metadata, row: { height, says: read(around[height]!), place: placeOf(around) } };
  });
}

function heightOfRow(
  around: readonly Element[],
  isShared: (each: Element) => boolean,
  read: (each: Element) => number[],
): number {
  if (isRow(around[0]!)) return 0;
  const saysMore = around.findIndex((each) => read(each).length > read(around[0]!).length);
  // Its buttons may be a list too, which says the same in each row.
  const row = saysMore < 0 ? -1 : around.findIndex((each, height) => height >= saysMore && isRow(each));
  // Else it is all that the element has for itself, or what says more than the only one of its kind.
  return row >= 0 ? row : Math.max(around.findIndex(isShared) - 1, saysMore, 0);
}

/** Whether an element stands in another row now. `otherRows` say what those said in which others like it stood. */
export function isInAnotherRow(
  element: Element,
  { height, says, place }: Row,
  otherRows: readonly number[][],
): boolean {
  const around = elementsAround(element);
  const row = around[height];
  const saysNow = new Set(row && rowReader(2 * MAX_TEXTS)(row));
  const likenessTo = (texts: readonly number[]) => texts.filter((text) => saysNow.has(text)).length;
  // It may say more than before, as what is wrong in a form.
  if (likenessTo(says) === says.length) return false;
  // Or something else, as the time. Then it is where it was, and more like itself than like another.
  return hasMoved(around, place) || otherRows.some((other) => likenessTo(other) > likenessTo(says));
}

/** Tells what an element says, and what its fields hold. Each element is read once, however many rows it is in. */
function rowReader(limit = MAX_TEXTS): (element: Element) => number[] {
  const known = new Map<Element, number[]>();
  const read = (element: Element): number[] => {
    const found = known.get(element) ?? [];
    if (known.has(element)) return found;
    known.set(element, found);
    const add = (text: string) => {
      const line = onOneLine(text);
      if (line !== "") found.push(numberOf(line));
    };
    if (isControl(element)) add(isSensitive(element) ? "" : String(property(element, "value")));
    else if (!isUnread(element)) {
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

function numberOf(text: string): number {
  let number = 0;
  for (let index = 0; index < text.length; index++) number = (Math.imul(number, 31) + text.charCodeAt(index)) | 0;
  return number;
}

function hasMoved(around: readonly Element[], before: Place): boolean {
  const { width = 0, height = 0 } = clientRects(around[0]!)[0] ?? {};
  const { x, y } = placeReader()(around);
  return Math.abs(x - before.x) > width / 2 || Math.abs(y - before.y) > height / 2;
}

/** Tells the place of an element by those around it. Each of these is asked once how far it is scrolled. */
function placeReader(): (around: readonly Element[]) => Place {
  const known = new Map<Element, Place>();
  const scrolled = (around: readonly Element[], index: number): Place => {
    const element = around[index];
    if (element === undefined) return { x: 0, y: 0 };
    let place = known.get(element);
    if (place === undefined) {
      const { x, y } = scrolled(around, index + 1);
      place = { x: x + scrollLeft(element), y: y + scrollTop(element) };
      known.set(element, place);
    }
    return place;
  };
  return (around) => {
    const { x = 0, y = 0 } = clientRects(around[0]!)[0] ?? {};
    const inside = scrolled(around, 1);
    return { x: x + inside.x, y: y + inside.y };
  };
}
