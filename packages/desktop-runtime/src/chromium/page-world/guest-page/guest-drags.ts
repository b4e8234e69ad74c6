/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";

/** A part of a page that goes along with the mouse: where it began, seen from the mouse, and its size. */
export interface Dragged {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** In the page where it begins: the engine tells nobody of a drag. It has ended with "null". */
export function reportDrags(): void {
  let dragged: Dragged | null = null;
  const start = (event: DragEvent) => {
    dragged = draggedBy(event);
  };
  // It follows unless the page has prevented the drag.
  const begin = ({ isTrusted }: PointerEvent) => {
    if (isTrusted && dragged !== null) tellDesktop("drag", JSON.stringify(dragged));
    dragged = null;
  };
  addEventListener("dragstart", start, { capture: true });
  addEventListener("pointercancel", begin, { capture: true });
  addEventListener("dragend", () => tellDesktop("drag", "null"), { capture: true });
}

function draggedBy(event: DragEvent): Dragged {
  const [target] = event.composedPath();
  const source = target instanceof Element ? target : getSelection()!.getRangeAt(0);
  const { left, top, width, height } = source.getBoundingClientRect();
  return { left: left - event.clientX, top: top - event.clientY, width, height };
}
