/// <reference lib="dom" />
import { cut, firstWord, Joiner } from "../pieces.ts";

type Listener = (rest: string) => void;

/** Reaches the desktop; the engine puts it into this world alone. */
declare function quillmoorTell(piece: string): void;

const listeners = new Map<string, Listener>();

export function tellDesktop(kind: string, rest: string): void {
  for (const piece of cut(`${kind} ${rest}`)) quillmoorTell(piece);
}

/** Hears one kind of what the desktop says. */
export function onDesktop(kind: string, listener: Listener): void {
  listeners.set(kind, listener);
}

export function hearDesktop(): void {
  const joiner = new Joiner();
  Object.assign(globalThis, {
    quillmoorHear(piece: string) {
      // Each line is one message: its texts are JSON, which has no line feeds.
      for (const line of joiner.join(piece)?.split("\n") ?? []) {
        const [kind, rest] = firstWord(line);
        listeners.get(kind)?.(rest);
      }
    },
  });
}
