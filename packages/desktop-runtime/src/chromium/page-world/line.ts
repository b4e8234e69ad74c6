/// <reference lib="dom" />
import { type Asked, cut, firstWord, Joiner, type Said, type Told } from "./pieces.ts";

/** Reaches the desktop; the engine puts it into this world alone. */
declare function quillmoorTell(piece: string): void;

const listeners = new Map<string, (rest: string) => void>();

export function tellDesktop(kind: Told, rest = ""): void {
  for (const piece of cut(`${kind} ${rest}`)) quillmoorTell(piece);
}

/** Hears one kind of what the desktop says. */
export function onDesktop(kind: Said, listener: (rest: string) => void): void {
  listeners.set(kind, listener);
}

/** Answers one kind of what the desktop asks. It may change its mind, and doesn't wait any more then. */
export function onRequest<Value>(
  kind: Asked,
  answer: (value: Value, withdrawn: AbortSignal) => Promise<unknown>,
): void {
  const open = new Map<string, AbortController>();
  onDesktop(kind, async (rest) => {
    const [id, value] = firstWord(rest);
    const withdrawn = new AbortController();
    open.set(id, withdrawn);
    const result = await answer(JSON.parse(value), withdrawn.signal);
    if (open.delete(id)) tellDesktop("answer", `${id} ${JSON.stringify(result)}`);
  });
  onDesktop(`withdraw-${kind}`, (id) => {
    const withdrawn = open.get(id);
    open.delete(id);
    withdrawn?.abort();
  });
}

export function hearDesktop(): void {
  const joiner = new Joiner();
  Object.assign(globalThis, {
    quillmoorHear(piece: string) {
      // Each line is one message: its texts are JSON, which has no line feeds.
      for (const line of joiner.join(piece)?.split("\n") ?? []) {
        const [kind, rest] = firstWord(line);
        try {
          listeners.get(kind)?.(rest);
        } catch (error) {
          // What a guest has told may be anything. The next line may be about another one.
          reportError(error);
        }
      }
    },
  });
}
