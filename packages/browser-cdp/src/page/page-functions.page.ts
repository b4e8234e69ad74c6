/// <reference lib="dom" />
// What an agent's tools do in a page, in a world of their own. Nothing of it stays there between two calls.

import { type Hit, isHovered, type Pressed, pressedAt, targetsOf } from "./click-rules.ts";
import { isSeenFrame, type PageContext, readContext } from "./context.ts";
import {
  describe,
  drawingOf,
  isActionable,
  isConnected,
  isEditable,
  isEditableContent,
  isPutAway,
  isSensitive,
  isVisible,
} from "./elements.ts";
import { method, property } from "./members.ts";
import { guardPress } from "./press-guard.ts";
import { isInAnotherRow, type SeenElement, seeAll } from "./rows.ts";
import { type Part, seenPart } from "./seen-part.ts";
import { focusedElement, isWithin, walk } from "./tree.ts";

/** What speaks against acting on an element. */
type ElementProblem = "STALE_REF" | "ELEMENT_NOT_ACTIONABLE" | "POLICY_BLOCKED" | "ELEMENT_NOT_EDITABLE";

/** An element as an agent saw it. Null stands for any name. */
type ExpectedElement = Omit<SeenElement, "name"> & { name: string | null };

const scrollIntoView = method(Element, "scrollIntoView");
const getSelection = method(Document, "getSelection");
const hasFocus = method(Document, "hasFocus");
const createEvent = method(Document, "createEvent");
const execCommand = method(Document, "execCommand");
const dispatch = method(EventTarget, "dispatchEvent");

const functions = {
  viewport(): { width: number; height: number; scale: number } {
    return { width: innerWidth, height: innerHeight, scale: visualViewport?.scale ?? 1 };
  },

  /** Done when the page has drawn twice. */
  rendered(): Promise<null> {
    return new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(null))));
  },

  /** What a person could act on. */
  collect(limit: number): Element[] {
    const found: Element[] = [];
    walk(document, (element) => {
      if (found.length === limit || isPutAway(element)) return false;
      if (isActionable(element) && isVisible(element)) found.push(element);
      return true;
    });
    return found;
  },

  describeAll(this: readonly Element[]): SeenElement[] {
    return seeAll(this);
  },

  /** `otherRows` say what the rows said in which the agent saw others like the element. */
  check(this: Element, seen: ExpectedElement, otherRows: number[][], editing: boolean): ElementProblem | null {
    const found = describe(this);
    const isSame =
      (["tag", "type", "role"] as const).every((key) => found[key] === seen[key]) &&
      (seen.name === null || found.name === seen.name);
    if (!isConnected(this) || !isSame || isInAnotherRow(this, seen.row, otherRows)) return "STALE_REF";
    if (!isVisible(this) || found.disabled) return "ELEMENT_NOT_ACTIONABLE";
    if (editing && isSensitive(this)) return "POLICY_BLOCKED";
    return editing && !isEditable(this) ? "ELEMENT_NOT_EDITABLE" : null;
  },

  /** What to scroll to for it. */
  drawing(this: Element): Element {
    return drawingOf(this) ?? this;
  },

  scrollToMiddle(this: Element): null {
    scrollIntoView(this, { block: "center", inline: "center", behavior: "instant" });
    return null;
  },

  /** What a person may click for the element, one by one. */
  target(this: Element, index: number): Element | Text | null {
    return targetsOf(this)[index] ?? null;
  },

  seenPart(this: Element | Text): Promise<Part | null> {
    return seenPart(this);
  },

  pressedAt(this: Element, hit: Hit): Pressed | null {
    return pressedAt(this, hit);
  },

  guardPress(this: Element, { row }: SeenElement, otherRows: number[][], pressed: Pressed): () => boolean {
    return guardPress((hit) => pressedAt(this, hit) === pressed && !isInAnotherRow(this, row, otherRows));
  },

  /** Called on what `guardPress` gave. */
  endGuard(this: () => boolean): boolean {
    return this();
  },

  hovered(this: Element): boolean {
    return isHovered(this);
  },

  focused(this: Element): boolean {
    return isWithin(focusedElement(), this);
  },

  selectContents(this: Element): null {
    // In a page that the person has left, its active element has no focus, and gets none by asking for it.
    if (!hasFocus(document)) for (const name of ["blur", "focus"]) (property(this, name) as () => void).call(this);
    if (isEditableContent(this)) getSelection(document)?.selectAllChildren(this);
    else (property(this, "select") as () => void).call(this);
    return null;
  },

  /**
   * Puts a text in the place of what is selected in a field, if that is still the one that was seen, and has the focus. Sent
   * as input, the text would go to whatever has the focus by then, and a frame of another site can take it at any moment.
   */
  write(
    this: Element,
    seen: ExpectedElement,
    otherRows: number[][],
    text: string,
  ): ElementProblem | "LOST_FOCUS" | null {
    const problem = functions.check.call(this, seen, otherRows, true);
    if (problem !== null) return problem;
    const bubbles = { bubbles: true, cancelable: true, composed: true };
    const before = new InputEvent("beforeinput", { ...bubbles, inputType: "insertText", data: text });
    const typed = createEvent(document, "TextEvent") as TextEvent;
    typed.initTextEvent("textInput", true, true, window, text);
    // Many editors write for themselves, and some fields refuse what doesn't fit.
    if (![before, typed].every((event) => dispatch(this, event))) return null;
    if (!isWithin(focusedElement(), this)) return "LOST_FOCUS";
    execCommand(document, "insertText", false, text);
    return null;
  },

  /** `frames` are elements that show frames, or null where one has gone. `seen` says which of them people see. */
  context(limit: number, includeSelection: boolean, ...frames: (Element | null)[]): PageContext & { seen: boolean[] } {
    const seen = frames.map((frame) => frame !== null && isSeenFrame(frame));
    return { ...readContext(limit, includeSelection), seen };
  },
};

export type PageFunctions = typeof functions;

// biome-ignore lint/style/useConst: the function around this script declares it.
declare let pageFunctions: PageFunctions;
pageFunctions = functions;
