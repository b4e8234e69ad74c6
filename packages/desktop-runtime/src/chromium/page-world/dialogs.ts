/// <reference lib="dom" />
import type { Point } from "../../contract/geometry.ts";
import type { Question } from "../../contract/runtime.ts";
import { onRequest } from "./line.ts";

const NAME = "quillmoor-dialog";

export interface Menu {
  items: { label: string; enabled: boolean }[];
  at: Point;
}

/** Whoever has pressed a letter within this time is writing. */
const WRITING_MS = 2000;
/** After so long, the person has seen that there is a question. */
const PAUSE_MS = 500;

/** When the person last pressed a letter in the page, unless they have clicked since. */
let lastLetter = Number.NEGATIVE_INFINITY;

/** Questions and menus over the page, which can neither read nor answer them. */
export function showDialogs(): void {
  followWriting();
  onRequest<Question>("ask", ask);
  onRequest<Menu>("menu", popUpMenu);
}

async function ask(
  question: Question,
  withdrawn: AbortSignal,
): Promise<{ response: number; checkboxChecked: boolean }> {
  const checkbox = element("input", { type: "checkbox" });
  const buttons = question.buttons.map((label, index) =>
    element("button", { value: String(index), autofocus: index === question.defaultButton }, label),
  );
  const dialog = element(
    "dialog",
    { className: "question" },
    element("h1", {}, question.message),
    question.detail === undefined ? "" : element("p", {}, question.detail),
    question.checkbox === undefined ? "" : element("label", {}, checkbox, question.checkbox),
    element("footer", {}, ...buttons),
  );
  passOverHaste(dialog);
  const stops = question.checkbox === undefined ? buttons : [checkbox, ...buttons];
  dialog.addEventListener("keydown", (event) => {
    const { key, shiftKey, target } = event;
    // Whoever has ticked the box, or clicked beside the buttons, has left the one that Enter presses.
    if (key === "Enter" && !(target instanceof HTMLButtonElement)) buttons[question.defaultButton]?.focus();
    if (key !== "Tab") return;
    // Outside of the question, no key would reach it.
    event.preventDefault();
    moveFocus(stops, shiftKey ? -1 : 1);
  });
  const response = await choose(dialog, withdrawn);
  return { response: response ?? question.cancelButton, checkboxChecked: checkbox.checked };
}

function followWriting(): void {
  const follow = (event: Event) => {
    if (!(event instanceof KeyboardEvent)) lastLetter = Number.NEGATIVE_INFINITY;
    // Those in a question are meant for it, and may bring the next one.
    else if (isLetter(event.key) && (event.target as Element).localName !== NAME) lastLetter = event.timeStamp;
  };
  for (const type of ["keydown", "pointerdown"]) addEventListener(type, follow, { capture: true });
}

/**
 * A question may come under the mouse of somebody who is clicking, and takes the keys from whoever is writing. Neither means to
 * answer it: they do so after a pause.
 */
function passOverHaste(dialog: HTMLDialogElement): void {
  let last = performance.now();
  const isWriting = last - lastLetter <= WRITING_MS;
  const counted = new AbortController();
  const pass = (event: Event) => {
    if (event.timeStamp - last > PAUSE_MS) return counted.abort();
    if (isWriting || event.type === "click") last = event.timeStamp;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ["click", "keydown"]) {
    dialog.addEventListener(type, pass, { capture: true, signal: counted.signal });
  }
}

/** Also one that begins a composition. */
function isLetter(key: string): boolean {
  return key === "Process" || [...key].length === 1;
}

async function popUpMenu({ items, at }: Menu, withdrawn: AbortSignal): Promise<number | null> {
  const buttons = items.map(({ label, enabled }, index) =>
    element("button", { value: String(index), disabled: !enabled }, label),
  );
  const menu = element("dialog", { className: "menu" }, ...buttons);
  menu.addEventListener("keydown", (event) => {
    const step = ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key];
    if (step === undefined) return;
    moveFocus(
      buttons.filter((button) => !button.disabled),
      step,
    );
  });
  // A click beside it lands on the dialog itself, which then is its backdrop.
  menu.addEventListener("pointerdown", (event) => {
    if (event.isTrusted && event.target === menu) menu.close();
  });
  const chosen = choose(menu, withdrawn);
  const { width, height } = menu.getBoundingClientRect();
  menu.style.left = `${Math.max(0, Math.min(at.x, innerWidth - width))}px`;
  menu.style.top = `${Math.max(0, Math.min(at.y, innerHeight - height))}px`;
  return chosen;
}

/** From the last one to the first, and back. */
function moveFocus(stops: HTMLElement[], step: 1 | -1): void {
  const place = stops.findIndex((each) => each.matches(":focus"));
  stops.at((place + step) % stops.length)?.focus();
}

/** The number of the button that the person pressed; null when they left it, or nobody wants to know any more. */
function choose(dialog: HTMLDialogElement, withdrawn: AbortSignal): Promise<number | null> {
  const host = document.createElement(NAME);
  const root = host.attachShadow({ mode: "closed" });
  root.adoptedStyleSheets = [looks()];
  root.append(dialog);
  document.documentElement.append(host);
  return new Promise((resolve) => {
    let chosen: number | null = null;
    dialog.addEventListener("click", (event) => {
      // A script of the page may click too.
      if (!event.isTrusted || !(event.target instanceof HTMLButtonElement)) return;
      chosen = Number(event.target.value);
      dialog.close();
    });
    dialog.addEventListener("close", () => {
      host.remove();
      resolve(chosen);
    });
    withdrawn.addEventListener("abort", () => dialog.close());
    dialog.showModal();
  });
}

/** Texts stay texts: some hold the address of a site. */
function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]>,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const made = Object.assign(document.createElement(name), properties);
  made.append(...content);
  return made;
}

/** A sheet of this kind is allowed whatever the page's policy says of styles. */
function looks(): CSSStyleSheet {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    :host { all: initial; color-scheme: light dark; }
    dialog { border: 1px solid color-mix(in srgb, CanvasText 20%, Canvas); border-radius: 8px; background: Canvas;
      color: CanvasText; font: 14px/1.45 system-ui, sans-serif; box-shadow: 0 8px 32px #0006; }
    button { font: inherit; border: 0; border-radius: 5px; }
    button:focus-visible { outline: 2px solid Highlight; }
    .question { max-width: 420px; padding: 20px; }
    .question::backdrop { background: #0005; }
    h1 { font-size: 15px; font-weight: 600; margin: 0 0 8px; overflow-wrap: anywhere; white-space: pre-line; }
    p { margin: 0 0 12px; max-height: 50vh; overflow: auto; overflow-wrap: anywhere; white-space: pre-line; }
    label { display: flex; gap: 8px; align-items: center; }
    footer { display: flex; flex-wrap: wrap; gap: 8px; justify-content: end; margin-top: 16px; }
    footer button { padding: 6px 14px; background: color-mix(in srgb, CanvasText 10%, Canvas); color: CanvasText; }
    /* In a window of its own, it fills that. */
    @media (height <= 310px) {
      .question { box-sizing: border-box; width: 100%; height: 100%; max-width: none; max-height: none; border: 0;
        border-radius: 0; }
    }
    .menu { position: fixed; margin: 0; padding: 4px; min-width: 140px; }
    .menu::backdrop { background: transparent; }
    .menu button { display: block; width: 100%; padding: 5px 12px; text-align: start; background: none;
      color: CanvasText; }
    .menu button:not(:disabled):is(:hover, :focus) { background: Highlight; color: HighlightText; outline: 0; }
    .menu button:disabled { color: GrayText; }
  `);
  return sheet;
}
