/// <reference lib="dom" />
import type { Dragged } from "../guest-page/guest-drags.ts";

/** What a guest's page lets go along with the mouse, cut out of the page's last picture. */
export class DragPicture {
  readonly #surface: HTMLElement;
  readonly #page: HTMLCanvasElement;
  readonly #picture = document.createElement("canvas");
  /** Where the mouse has taken hold of something. */
  #start = { x: 0, y: 0 };
  #mouse = { x: 0, y: 0 };

  constructor(surface: HTMLElement, page: HTMLCanvasElement) {
    this.#surface = surface;
    this.#page = page;
    this.#picture.className = "dragged";
    surface.addEventListener("mousedown", ({ offsetX: x, offsetY: y }) => {
      this.#start = { x, y };
    });
    surface.addEventListener("mousemove", ({ offsetX: x, offsetY: y }) => {
      this.#mouse = { x, y };
      this.#follow();
    });
  }

  show(dragged: Dragged | null): void {
    this.#picture.remove();
    if (dragged === null) return;
    const { clientWidth, clientHeight } = this.#page;
    const { x, y } = this.#start;
    // What can't be seen of it isn't in the picture.
    const left = Math.max(0, x + dragged.left);
    const top = Math.max(0, y + dragged.top);
    const width = Math.min(clientWidth, x + dragged.left + dragged.width) - left;
    const height = Math.min(clientHeight, y + dragged.top + dragged.height) - top;
    const scale = this.#page.width / clientWidth;
    Object.assign(this.#picture, { width: width * scale, height: height * scale });
    this.#picture.getContext("2d")?.drawImage(this.#page, -left * scale, -top * scale);
    const corner = { left: left - x - dragged.left - dragged.held.x, top: top - y - dragged.top - dragged.held.y };
    Object.assign(this.#picture.style, { width: `${width}px`, left: `${corner.left}px`, top: `${corner.top}px` });
    this.#follow();
    this.#surface.append(this.#picture);
  }

  #follow(): void {
    this.#picture.style.translate = `${this.#mouse.x}px ${this.#mouse.y}px`;
  }
}
