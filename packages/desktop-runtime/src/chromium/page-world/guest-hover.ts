/// <reference lib="dom" />
import { tellDesktop } from "./line.ts";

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
    if (!(target instanceof Element)) return;
    const title = target.closest("[title]")?.getAttribute("title") ?? "";
    tell({ cursor: cursorAt(target, event), title: title.slice(0, MAX_TITLE_LENGTH) });
  };
  addEventListener("mousemove", report, { capture: true });
  // Only after its own listeners have run has the page said whether it takes what is dragged.
  const reportDrag = (event: DragEvent) => setTimeout(() => tell({ cursor: cursorOfDrag(event), title: "" }));
  addEventListener("dragover", reportDrag, { capture: true });
}

const DRAG_CURSORS = { copy: "copy", link: "alias", move: "grabbing", none: "no-drop" };

function cursorOfDrag({ target, defaultPrevented, dataTransfer }: DragEvent): string {
  // These take any text, whatever the page says.
  const isField = target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
  return DRAG_CURSORS[defaultPrevented || isField ? dataTransfer!.dropEffect : "none"];
}

function cursorAt(target: Element, { clientX: x, clientY: y }: MouseEvent): string {
  const { cursor, resize, userSelect } = getComputedStyle(target);
  const { right, bottom } = target.getBoundingClientRect();
  if (resize !== "none" && right - x < 16 && bottom - y < 16) return "se-resize";
  // Behind pictures stands what takes their place.
  const own = cursor.split(",").at(-1)!.trim();
  if (own !== "auto") return own;
  if ((target as HTMLElement).isContentEditable) return "text";
  const text = document.caretPositionFromPoint(x, y)?.offsetNode;
  if (!(text instanceof Text) || userSelect === "none") return "default";
  const range = document.createRange();
  range.selectNodeContents(text);
  const isOver = [...range.getClientRects()].some(
    (box) => box.left <= x && x <= box.right && box.top <= y && y <= box.bottom,
  );
  return isOver ? "text" : "default";
}
