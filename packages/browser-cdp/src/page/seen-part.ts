/// <reference lib="dom" />
import { getter } from "./members.ts";
import { isTextNode } from "./tree.ts";

const parentElement = getter(Node, "parentElement");

/** A part of an element's box, from 0 at its left and top to 1 at its right and bottom. */
export interface Part {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The part that people see: neither the window cuts it off, nor what it scrolls in, nor a frame around it. Null for none. */
export function seenPart(target: Element | Text): Promise<Part | null> {
  return new Promise((resolve) => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect();
      const { boundingClientRect, intersectionRect: seen } = entry!;
      const box = isTextNode(target) ? boxOfText(target) : boundingClientRect;
      const part = {
        left: Math.max((seen.left - box.left) / box.width, 0),
        top: Math.max((seen.top - box.top) / box.height, 0),
        right: Math.min((seen.right - box.left) / box.width, 1),
        bottom: Math.min((seen.bottom - box.top) / box.height, 1),
      };
      resolve(part.left < part.right && part.top < part.bottom ? part : null);
    });
    observer.observe(isTextNode(target) ? parentElement(target)! : target);
  });
}

function boxOfText(text: Text): DOMRect {
  const range = new Range();
  range.selectNodeContents(text);
  return range.getBoundingClientRect();
}
