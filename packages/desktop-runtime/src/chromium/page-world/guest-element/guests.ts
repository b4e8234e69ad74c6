/// <reference lib="dom" />

import type { Dragged } from "../guest-page/guest-drags.ts";
import type { Hover } from "../guest-page/guest-hover.ts";
import { onDesktop, tellDesktop } from "../line.ts";
import { firstWord, type GuestTidings, STEPS, type Zoom } from "../pieces.ts";
import { DragPicture } from "./drag-picture.ts";
import { passOnFocus, passOnKeys, passOnMouse } from "./guest-input.ts";
import { inOrder, passOnPastes } from "./guest-pastes.ts";
import { GuestPicker } from "./guest-picker.ts";

const NAME = "quillmoor-guest";
const ZOOMS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

/** What an element wants to show. */
export interface GuestRequest {
  partition: string;
  src: string;
}

export interface GuestLook {
  width: number;
  height: number;
  screen: { width: number; height: number; devicePixelRatio: number };
  visible: boolean;
}

/** The page's `<quillmoor-guest>` elements: each shows a page that another engine draws. */
export function showGuests(): void {
  const guests = new Map<Element, GuestView>();
  const byId = new Map<string, GuestView>();
  let lastId = 0;

  const watch = (node: Node) => {
    if (!(node instanceof Element)) return;
    const found = node.matches(NAME) ? [node] : [...node.getElementsByTagName(NAME)];
    for (const element of found as HTMLElement[]) {
      if (guests.has(element)) continue;
      const guest = new GuestView(element, String(++lastId));
      guests.set(element, guest);
      byId.set(guest.id, guest);
    }
  };
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) addedNodes.forEach(watch);
    // One that was only moved is back by now.
    for (const [element, guest] of guests) {
      if (element.isConnected) continue;
      guests.delete(element);
      byId.delete(guest.id);
      guest.end();
    }
  }).observe(document, { childList: true, subtree: true });

  const hear = (kind: GuestTidings, listener: (guest: GuestView, rest: string) => void) =>
    onDesktop(kind, (told) => {
      const [id, rest] = firstWord(told);
      const guest = byId.get(id);
      if (guest !== undefined) listener(guest, rest);
    });
  hear("guest-attributes", (guest, attributes) => guest.describe(JSON.parse(attributes)));
  hear("guest-frame", (guest, frame) => {
    const [size, picture] = firstWord(frame);
    const [width = 0, height = 0] = size.split("x").map(Number);
    void guest.draw(picture, width, height);
  });
  hear("guest-lost", (guest, cause) => guest.clear(cause));
  hear("guest-closed", (guest) => guest.close());
  hear("guest-file-refused", (guest) => guest.refuseFile());
  hear("guest-hover", (guest, look) => guest.hover(JSON.parse(look)));
  hear("guest-writing", (guest, takesText) => guest.takeText(takesText === "true"));
  hear("guest-drag", (guest, dragged) => guest.drag(JSON.parse(dragged)));
  hear("guest-picker", (guest, picker) => guest.picker.show(JSON.parse(picker)));
  hear("guest-zoom", (guest, zoom) => guest.zoom(zoom as Zoom));
  hear("guest-end", (guest, isBackwards) => guest.leave(isBackwards === "true"));
}

class GuestView {
  readonly id: string;
  readonly #element: HTMLElement;
  /** Covers the element, and is under the person's mouse. Its points are those of the page, which may be larger than ours. */
  readonly #surface = document.createElement("div");
  /** As large as the page was when its last picture was taken. */
  readonly #canvas = document.createElement("canvas");
  /**
   * Has the focus for the guest: compositions and pastes need a real text field. With one of several lines, the engine would look
   * at each click whether it can help to write. It looks only so often, and shows no suggestions either once it has tired of that.
   */
  readonly #field = document.createElement("input");
  readonly #dragPicture = new DragPicture(this.#surface, this.#canvas);
  readonly picker = new GuestPicker(this.#surface, this.#field, (picked) => this.#tell("picked", picked));
  readonly #ended = new AbortController();
  /** How large the person wants to see the page. */
  #zoom = 1;
  #lastPicture = 0;
  #shownPicture = 0;

  constructor(element: HTMLElement, id: string) {
    this.id = id;
    this.#element = element;
    // An element that was away for a while comes back with its old one.
    const root = ROOTS.get(element) ?? element.attachShadow({ mode: "closed", delegatesFocus: true });
    ROOTS.set(element, root);
    root.adoptedStyleSheets = [LOOKS];
    this.#surface.append(this.#canvas);
    Object.assign(this.#field, { className: "keys", autocomplete: "off" });
    // First: whoever comes to the guest gets the focus into this one.
    root.replaceChildren(this.#field, this.#surface);
    const partition = element.getAttribute("partition") ?? "";
    this.#tell("new", { partition, src: this.#src() } satisfies GuestRequest);
    this.#followElement();
    this.#followPerson();
  }

  describe(attributes: Record<string, string>): void {
    for (const [name, value] of Object.entries(attributes)) this.#element.setAttribute(name, value);
  }

  /** The engine sends the next picture once this one is drawn. The size is the page's, in points. */
  async draw(picture: string, width: number, height: number): Promise<void> {
    const number = ++this.#lastPicture;
    const image = await createImageBitmap(new Blob([unpack(picture)], { type: "image/jpeg" }));
    // Several are unpacked at once, and an older one may be ready last.
    if (number > this.#shownPicture) {
      this.#shownPicture = number;
      this.#show(image, width, height);
    }
    image.close();
    this.#tell("drawn", null);
  }

  #show(image: ImageBitmap, pageWidth: number, pageHeight: number): void {
    const { width, height } = image;
    // Just after a change of its size, the page may come in its old shape once more.
    if (Math.abs(width * pageHeight - height * pageWidth) > width + height) return;
    if (this.#canvas.width !== width) this.#canvas.width = width;
    if (this.#canvas.height !== height) this.#canvas.height = height;
    this.#canvas.getContext("2d", { alpha: false })?.drawImage(image, 0, 0);
    Object.assign(this.#canvas.style, { width: `${pageWidth}px`, height: `${pageHeight}px` });
    this.#surface.className = "";
  }

  /** The page is gone: its last picture would look as if it were there. */
  clear(cause: string): void {
    this.#shownPicture = ++this.#lastPicture;
    this.#surface.className = `lost ${cause}`;
  }

  /** The page has closed itself, or let the person close it. */
  close(): void {
    this.#element.dispatchEvent(new Event("guest-closed"));
  }

  /** The page wanted to save a file, or to have one. */
  refuseFile(): void {
    this.#element.dispatchEvent(new Event("guest-file-refused"));
  }

  /** As the page would have it, had it the pointer. */
  hover({ cursor, title }: Hover): void {
    // Never the address of a picture: this page would ask a server for it.
    if (/^[a-z-]+$/.test(cursor)) this.#surface.style.cursor = cursor;
    this.#surface.title = title;
  }

  /** The system gives an input method no field that is only read. */
  takeText(takesText: boolean): void {
    this.#field.readOnly = !takesText;
  }

  zoom(zoom: Zoom): void {
    const next = ZOOMS[ZOOMS.indexOf(this.#zoom) + (zoom === "in" ? 1 : -1)];
    this.#zoom = zoom === "reset" ? 1 : (next ?? this.#zoom);
    for (const { style } of [this.#surface, this.#field]) style.scale = String(this.#zoom);
    const size = `${100 / this.#zoom}%`;
    Object.assign(this.#surface.style, { width: size, height: size });
  }

  /** Null once it was let go. */
  drag(dragged: Dragged | null): void {
    this.#dragPicture.show(dragged);
  }

  /** Tab has gone past the page's last element, or before its first. */
  leave(isBackwards: boolean): void {
    // An agent has pressed it, and the person is elsewhere.
    if (document.activeElement !== this.#element) return;
    const all = [
      ...document.querySelectorAll<HTMLElement>(`a[href], button, input, select, textarea, [tabindex], ${NAME}`),
    ];
    const stops = all.filter(
      (each) => each === this.#element || (each.tabIndex >= 0 && each.checkVisibility() && !each.matches(":disabled")),
    );
    const place = stops.indexOf(this.#element) + (isBackwards ? -1 : 1);
    stops.at(place % stops.length)?.focus();
  }

  end(): void {
    this.#ended.abort();
    this.#tell("gone", null);
  }

  #src(): string {
    return this.#element.getAttribute("src") ?? "";
  }

  #followElement(): void {
    const { signal } = this.#ended;
    const sources = new MutationObserver(() => this.#tell("src", this.#src()));
    sources.observe(this.#element, { attributeFilter: ["src"] });

    let visible = false;
    const report = () => {
      const { clientWidth: width, clientHeight: height } = this.#surface;
      const shown = visible && !document.hidden && width > 0 && height > 0;
      const { width: screenWidth, height: screenHeight } = screen;
      const look: GuestLook = {
        width,
        height,
        screen: { width: screenWidth, height: screenHeight, devicePixelRatio: devicePixelRatio * this.#zoom },
        visible: shown,
      };
      this.#tell("look", look);
    };
    const sizes = new ResizeObserver(report);
    sizes.observe(this.#element);
    // On a screen of another scale, only the number of its pixels changes.
    sizes.observe(this.#surface, { box: "device-pixel-content-box" });
    const views = new IntersectionObserver((entries) => {
      // A busy page hears of several changes at once.
      visible = entries.at(-1)?.isIntersecting ?? false;
      report();
    });
    views.observe(this.#element);
    document.addEventListener("visibilitychange", report, { signal });
    const dark = matchMedia("(prefers-color-scheme: dark)");
    const tellColours = () => this.#tell("colours", dark.matches ? "dark" : "light");
    dark.addEventListener("change", tellColours, { signal });
    // At once: many a page asks only while it loads.
    tellColours();
    signal.addEventListener("abort", () => {
      for (const observer of [sources, sizes, views]) observer.disconnect();
    });

    for (const step of STEPS) {
      this.#element.addEventListener(`guest-${step}`, () => this.#tell("go", step), { signal });
    }
    this.#element.addEventListener("guest-close", () => this.#tell("close", null), { signal });
  }

  #followPerson(): void {
    const tell = inOrder((what, value) => this.#tell(what, value));
    passOnMouse(this.#surface, this.#field, tell);
    passOnKeys(this.#field, tell);
    passOnPastes(this.#field, tell);
    passOnFocus(this.#field, tell, this.#ended.signal);
  }

  #tell(what: string, value: unknown): void {
    tellDesktop("guest", `${this.id} ${what} ${JSON.stringify(value)}`);
  }
}

/** `Uint8Array.from` would make a text of each character: that takes 30 times as long. */
function unpack(base64: string): Uint8Array<ArrayBuffer> {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  return bytes;
}

const ROOTS = new WeakMap<Element, ShadowRoot>();

const LOOKS = new CSSStyleSheet();
LOOKS.replaceSync(`
  :host { display: inline-block; position: relative; overflow: hidden; }
  div, .keys { transform-origin: 0 0; }
  div { width: 100%; height: 100%; touch-action: none; }
  canvas { display: block; pointer-events: none; }
  input { position: absolute; opacity: 0; pointer-events: none; }
  .dragged { position: absolute; opacity: 0.7; }
  .lost canvas { visibility: hidden; }
  .lost::after { content: "This page has crashed. Reload it to go on."; position: absolute; inset: 25% 10% auto;
    text-align: center; font: 15px system-ui, sans-serif; color: #666; animation: wait 2s; }
  /* The next page may be on its way. */
  @keyframes wait { from, to { visibility: hidden; } }
  :host(:lang(zh)) .lost::after { content: "此页面已崩溃。请重新加载。"; }
  .full::after { content: "The disk is full. Make room, then reload this page."; }
  :host(:lang(zh)) .full::after { content: "磁盘已满。请先腾出空间，然后重新加载此页面。"; }
  .keys { left: 0; top: 0; width: 1px; height: 1px; padding: 0; border: 0; }
`);
