/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import { onOpened } from "./openings.ts";
import { ownSheet } from "./own-sheet.ts";

const CLICK = ["pointerdown", "mousedown", "pointerup", "mouseup", "click"];
const MOVES = ["pointermove", "mousemove", "pointerover", "mouseover", "pointerout", "mouseout", "wheel"];
const KEYS = ["keydown", "keypress", "keyup"];
const FOCUS = ["focus", "focusin", "blur", "focusout"];

/** What a page hears of the mouse in an open list, as if it had been over the closed one. */
const RELEASES = ["pointerup", "mouseup", "click"];

/**
 * The engine opens a list in a window of its own, where no picture is taken. It can draw one in the page instead, but such a
 * list looks and behaves differently while it is closed, too. So a list becomes one just before it opens, until it closes, and
 * the page hears what it would of any other.
 */
export function drawLists(): void {
  const sheet = ownSheet();
  /** The last one that was opened. */
  let list: HTMLSelectElement | null = null;
  /** Where the keys have led in it. That is chosen however the list closes. */
  let reached: EventTarget | null = null;
  let isBeside = false;

  const isInside = (target: EventTarget | null | undefined): target is HTMLElement =>
    target instanceof HTMLElement && target !== list && list?.contains(target) === true;

  /** A click beside an open list only closes it. */
  const hearBeside = (event: Event) => {
    if (!event.isTrusted) return;
    // Keys click, too.
    if (event.type === "keydown") isBeside = false;
    if (event.type === "pointerdown") {
      isBeside = list?.matches(":open") === true && !event.composedPath().includes(list);
      if (isBeside) list?.focus({ preventScroll: true });
    }
    if (!isBeside) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  /** For the page, nothing happens to what is in a list, and an open list itself has the focus. */
  const hearInside = (event: Event) => {
    if (!event.isTrusted) return;
    const [target] = event.composedPath();
    const { type, relatedTarget } = event as FocusEvent;
    if (!isInside(target)) {
      if (target === list && FOCUS.includes(type) && isInside(relatedTarget)) event.stopImmediatePropagation();
      return;
    }
    event.stopImmediatePropagation();
    if (type === "focus") reached = target;
    if (type === "pointermove") {
      target.focus({ preventScroll: true });
      reached = null;
    }
    if (type === "blur" && target === reached && !isInside(relatedTarget)) choose(target as HTMLOptionElement);
    const isClosing = ["blur", "focusout"].includes(type) && !isInside(relatedTarget);
    // Closed, it is the engine's own again.
    if (isClosing) sheet().replaceSync("");
    const isLeft = isClosing && relatedTarget !== list;
    if (isLeft || RELEASES.includes(type)) list!.dispatchEvent(new (event.constructor as typeof Event)(type, event));
  };

  const hearIn = (place: EventTarget) => {
    for (const type of [...CLICK, "keydown"]) place.addEventListener(type, hearBeside, { capture: true });
    for (const type of [...CLICK, ...MOVES, ...KEYS, ...FOCUS]) {
      place.addEventListener(type, hearInside, { capture: true });
    }
  };

  const open = (target: HTMLSelectElement) => {
    const root = target.getRootNode() as Document | ShadowRoot;
    // What happens within a shadow root isn't always heard outside.
    hearIn(root);
    if (!root.adoptedStyleSheets.includes(sheet())) root.adoptedStyleSheets.push(sheet());
    sheet().replaceSync("");
    const look = getComputedStyle(target);
    const isOwnKind = look.appearance === "base-select";
    list = isOwnKind ? null : target;
    const rules = isOwnKind ? "&::picker(select) { appearance: base-select !important }" : openLook(look);
    // The engine looks at this when it opens the list, in a moment.
    sheet().replaceSync(`select:is(:open, :focus) { ${rules} }`);
    setTimeout(() => sheet().replaceSync(`select:open { ${rules} }`));
  };
  const openFocused = ({ currentTarget }: Event) => open(currentTarget as HTMLSelectElement);

  const hearOpening = (event: MouseEvent | KeyboardEvent) => {
    const [target] = event.composedPath();
    if (!(target instanceof HTMLSelectElement) || target.multiple || target.size > 1 || !opens(event)) return;
    if (target === list && target.matches(":open")) return;
    if (target.matches(":focus")) open(target);
    // It gets the focus first, and the looks that come with that.
    else target.addEventListener("focus", openFocused, { once: true });
  };

  hearIn(window);
  for (const type of ["mousedown", "keydown"] as const) addEventListener(type, hearOpening, { capture: true });

  // A script of the page may open one, too. Then it closes as it becomes ours, and opens anew.
  let opened: HTMLSelectElement;
  onOpened("select", (target) => {
    if (getComputedStyle(target).appearance === "base-select") return;
    opened = target;
    tellDesktop("list");
  });
  Object.assign(globalThis, {
    quillmoorShowList(): void {
      opened.focus({ preventScroll: true });
      open(opened);
      try {
        opened.showPicker();
      } catch {
        // It has gone meanwhile. Its page may not use for anything else that we have called the person active.
        document.createElement("input").showPicker();
      }
    },
  });
}

function opens(event: MouseEvent | KeyboardEvent): boolean {
  if (event instanceof MouseEvent) return event.button === 0;
  return [" ", "Enter", "F4"].includes(event.key) || (event.altKey && ["ArrowDown", "ArrowUp"].includes(event.key));
}

function choose(option: HTMLOptionElement): void {
  if (option.selected) return;
  option.selected = true;
  for (const type of ["input", "change"]) option.closest("select")!.dispatchEvent(new Event(type, { bubbles: true }));
}

/** The engine itself draws a list with such a border, in light and in dark pages, and doesn't ask for its background. */
const ENGINE_BORDERS = ["rgb(118, 118, 118)", "rgb(133, 133, 133)"];

/** Keeps the place of a closed list and its looks. */
function openLook(look: CSSStyleDeclaration): string {
  const { borderColor, backgroundColor, paddingInlineStart, paddingInlineEnd } = look;
  const hasArrow = look.appearance !== "none";
  const start = `calc(${paddingInlineStart} + ${hasArrow ? 4 : 0}px)`;
  const end = `calc(${paddingInlineEnd} + ${hasArrow ? 16 : 0}px)`;
  return `
    ${[...look].map((name) => `${name}: ${look.getPropertyValue(name)} !important;`).join(" ")}
    appearance: base-select !important;
    display: ${look.display.startsWith("inline") ? "inline-flex" : "flex"} !important;
    align-items: center !important;
    padding-inline: ${start} ${end} !important;
    background: ${hasArrow ? arrow(look.direction) : ""} ${look.background} !important;
    background-color: ${ENGINE_BORDERS.includes(borderColor) ? "Field" : backgroundColor} !important;
    -webkit-text-fill-color: currentcolor !important;
    /* Else one without text stands lower. */
    &::before { content: "\\200b" }
    &::picker-icon { display: none }
    &::picker(select) {
      appearance: base-select !important; box-sizing: border-box; border: 1px solid GrayText; border-radius: 0; padding: 0;
      background: linear-gradient(${backgroundColor} 0 0) Canvas; color: ${look.color};
      /* Above the list only if there is too little room below. */
      position-try-order: normal; min-block-size: calc-size(max-content, min(size, 40vh));
    }
    option { min-block-size: 1lh; padding: 2px ${start} }
    optgroup option { padding-inline-start: calc(${start} + 12px) }
    option::checkmark { display: none }
    option:focus { background: #1967d2 !important; color: white !important; outline: none }
  `;
}

/** In the background, where a long text doesn't push it away. */
function arrow(direction: string): string {
  const stroke = (angle: number, place: string) =>
    `linear-gradient(${angle}deg, #0000 35%, currentcolor 35% 65%, #0000 65%) ${place} center / 5px 5px no-repeat,`;
  const [left, right] = direction === "rtl" ? ["left 5px", "left 9px"] : ["right 9px", "right 5px"];
  return stroke(45, left!) + stroke(135, right!);
}
