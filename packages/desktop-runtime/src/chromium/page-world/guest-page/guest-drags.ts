/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import { DRAG_IMAGE_EVENT } from "../page-events.ts";

/** A part of a page that goes along with the mouse: where it was when that began, seen from the mouse, and its size. */
export interface Dragged {
  left: number;
  top: number;
  width: number;
  height: number;
  /** Where the mouse holds it from now on, seen from its corner. */
  held: { x: number; y: number };
}

const NOTHING: Dragged = { left: 0, top: 0, width: 0, height: 0, held: { x: 0, y: 0 } };

/** In the page where it begins: the engine tells nobody of a drag. It has ended with "null". */
export function reportDrags(): void {
  let start: DragEvent;
  let dragged: Dragged | null = null;
  const hear = (event: DragEvent) => {
    start = event;
    const box = boxOf(sourceOf(event), event);
    dragged = { ...box, held: { x: -box.left, y: -box.top } };
  };
  const replace = ({ relatedTarget: image, clientX: x, clientY: y }: MouseEvent) => {
    if (dragged === null || !(image instanceof Element)) return;
    // Other pictures may be nowhere in the page. What is dragged stands in for them.
    if (image.contains(start.target as Node)) dragged = { ...boxOf(image, start), held: { x, y } };
    else if (isEmpty(image)) dragged = NOTHING;
  };
  // It follows unless the page has prevented the drag.
  const begin = ({ isTrusted }: PointerEvent) => {
    if (isTrusted && dragged !== null) tellDesktop("drag", JSON.stringify(dragged));
    dragged = null;
  };
  addEventListener("dragstart", hear, { capture: true });
  addEventListener(DRAG_IMAGE_EVENT, (event) => replace(event as MouseEvent));
  addEventListener("pointercancel", begin, { capture: true });
  addEventListener("dragend", () => tellDesktop("drag", "null"), { capture: true });
}

function sourceOf(event: DragEvent): Element | Range {
  const [target] = event.composedPath();
  return target instanceof Element ? target : getSelection()!.getRangeAt(0);
}

function boxOf(part: Element | Range, { clientX, clientY }: DragEvent): Omit<Dragged, "held"> {
  const { left, top, width, height } = part.getBoundingClientRect();
  return { left: left - clientX, top: top - clientY, width, height };
}

/** So does a page that moves a picture itself hide the browser's. */
function isEmpty(image: Element): boolean {
  const isLoose = image instanceof HTMLImageElement && !image.isConnected;
  return (isLoose ? image.naturalWidth : image.getBoundingClientRect().width) <= 1;
}
