/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";

/** What the pointer of the person looks like over a page, and what is written beside it. */
export interface Hover {
  cursor: string;
  title: string;
}

const MAX_TITLE_LENGTH = 4096;

/** The engine shows its pointer and the titles of elements to nobody. */
export function reportHover(): void {
  const tell = (look: Hover) => tellDesktop("hover", JSON.stringify(look));
  const report = (event: MouseEvent) => {
    const [target] = event.composedPath();
    // What is in a frame tells of itself.
    if (!event.isTrusted || !(target instanceof Element) || target instanceof HTMLIFrameElement) return;
    // Only after its own listeners have run has the page said what it does at this place.
    setTimeout(() => {
      const title = target.closest("[title]")?.getAttribute("title") ?? "";
      tell({ cursor: cursorAt(target, event), title: title.slice(0, MAX_TITLE_LENGTH) });
    });
  };
  addEventListener("mousemove", report, { capture: true });
  // The same holds for whether it takes what is dragged.
  const reportDrag = (event: DragEvent) =>
    event.isTrusted && setTimeout(() => tell({ cursor: cursorOfDrag(event), title: "" }));
  addEventListener("dragover", reportDrag, { capture: true });
}

const DRAG_CURSORS = { copy: "copy", link: "alias", move: "grabbing", none: "no-drop" };

function cursorOfDrag({ target, defaultPrevented, dataTransfer }: DragEvent): string {
  // These take any text, whatever the page says.
  const isField = target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
  return DRAG_CURSORS[defaultPrevented || isField ? dataTransfer!.dropEffect : "none"];
}

/** At the corner by which the person changes an element's size. */
const RESIZE_CURSORS: Record<string, string> = { both: "se-resize", horizontal: "ew-resize", vertical: "ns-resize" };

function cursorAt(target: Element, { clientX: x, clientY: y }: MouseEvent): string {
  const { cursor, resize, overflow, userSelect } = getComputedStyle(target);
  const { right, bottom } = target.getBoundingClientRect();
  const resizeCursor = overflow === "visible" ? undefined : RESIZE_CURSORS[resize];
  if (resizeCursor !== undefined && right - x < 16 && bottom - y < 16) return resizeCursor;
  // Behind pictures stands what takes their place.
  const own = cursor.split(",").at(-1)!.trim();
  if (own !== "auto") return own;
  if ((target as HTMLElement).isContentEditable) return "text";
  return userSelect !== "none" && isOverText(target, x, y) ? "text" : "default";
}

/** Between two words, a page's source may have many blanks that nobody sees. */
const NEAR_LETTERS = 100;

function isOverText(target: Element, x: number, y: number): boolean {
  const shadowRoots = [target.shadowRoot ?? target.getRootNode()].filter((root) => root instanceof ShadowRoot);
  const position = document.caretPositionFromPoint(x, y, { shadowRoots });
  if (!(position?.offsetNode instanceof Text)) return false;
  const { offsetNode: text, offset } = position;
  // It may be the nearest one, scrolled out of sight.
  if ((text.assignedSlot ?? text.parentNode) !== (target.shadowRoot ?? target)) return false;
  // Not all of it: of a long text, that takes longer than the mouse does to its next place.
  const range = document.createRange();
  range.setStart(text, Math.max(0, offset - NEAR_LETTERS));
  range.setEnd(text, Math.min(text.length, offset + NEAR_LETTERS));
  return [...range.getClientRects()].some((box) => box.left <= x && x < box.right && box.top <= y && y < box.bottom);
}
