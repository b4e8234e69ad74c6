/// <reference lib="dom" />
// Tells the page world what a page wants to be seen under the mouse. Runs in the page's own world, before the page's code.
import { DRAG_IMAGE_EVENT } from "../page-world/page-events.ts";

const { setDragImage } = DataTransfer.prototype;

DataTransfer.prototype.setDragImage = function (image, x, y) {
  setDragImage.call(this, image, x, y);
  // No other event brings an element to the page world.
  dispatchEvent(new MouseEvent(DRAG_IMAGE_EVENT, { relatedTarget: image, clientX: x, clientY: y }));
};
