/// <reference lib="dom" />
import { ownSheet } from "./own-sheet.ts";

/**
 * Hears when a field has opened its list, its calendar or the like, whoever has made it do so. The engine draws all of them
 * outside the page, where no picture is taken. No event tells of that, but an animation can begin with it.
 */
export function onOpened<Name extends "select" | "input">(
  name: Name,
  listener: (field: HTMLElementTagNameMap[Name]) => void,
): void {
  const animation = `quillmoor-open-${name}`;
  const sheet = ownSheet(`${name}:open { animation: ${animation} 1ms !important } @keyframes ${animation} {}`);
  const hear = (event: Event) => {
    if ((event as AnimationEvent).animationName !== animation) return;
    event.stopImmediatePropagation();
    const [field] = event.composedPath() as [HTMLElementTagNameMap[Name]];
    // A page may use the name, too.
    if (event.isTrusted && field.matches(`${name}:open`)) listener(field);
  };
  const watch = (root: Document | ShadowRoot) => {
    // The page may have taken it away.
    if (!root.adoptedStyleSheets.includes(sheet())) root.adoptedStyleSheets.push(sheet());
    root.addEventListener("animationstart", hear, { capture: true });
  };
  watch(document);
  // What happens within a shadow root isn't heard outside.
  const hearPress = (event: Event) => {
    if (event.isTrusted) watch((event.composedPath()[0] as Node).getRootNode() as Document | ShadowRoot);
  };
  for (const type of ["pointerdown", "keydown"]) addEventListener(type, hearPress, { capture: true });
}
