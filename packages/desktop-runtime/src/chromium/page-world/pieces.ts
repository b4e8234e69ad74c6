/** What the page world tells the desktop, each by its first word. A document's first one is `hello`. */
export type Told =
  | "hello"
  | "look"
  | "title"
  | "leave"
  | "permission"
  | "call"
  | "message"
  | "closed"
  | "answer"
  | "copied"
  | "selected"
  | "hover"
  | "writing"
  | "drag"
  | "press"
  | "list"
  | "picker"
  | "go"
  | "zoom"
  | "end"
  | "close"
  | "guest"
  | "painted"
  | "video";

/** Where a person sends a page from where it is. */
export const STEPS = ["back", "forward", "reload"] as const;
export type Step = (typeof STEPS)[number];

/** What a person does with the size of a page. */
export type Zoom = "in" | "out" | "reset";

/** What the desktop asks the page world, and may withdraw. */
export type Asked = "ask" | "menu";

/** What the desktop says to the page world. */
export type Said = Asked | `withdraw-${Asked}` | "page" | "message" | "close" | "title" | "permission" | GuestTidings;

/** What it says of a guest. First comes the number of the guest's element. */
export type GuestTidings =
  | "guest-attributes"
  | "guest-frame"
  | "guest-lost"
  | "guest-closed"
  | "guest-file-refused"
  | "guest-hover"
  | "guest-writing"
  | "guest-drag"
  | "guest-picker"
  | "guest-zoom"
  | "guest-end";

/**
 * V8 gives each text of more than 128 KiB fresh memory of its own, which costs more than all that is done with the text.
 * The engine closes its pipe at 100 MiB.
 */
const PIECE_LENGTH = 64 * 1024;

/** The pieces in which a text is sent. All but the last begin with "+". */
export function* cut(text: string): Generator<string> {
  let start = 0;
  while (text.length - start > PIECE_LENGTH) {
    const end = start + PIECE_LENGTH - (isFirstHalf(text.charCodeAt(start + PIECE_LENGTH - 1)) ? 1 : 0);
    yield `+${text.slice(start, end)}`;
    start = end;
  }
  yield `.${text.slice(start)}`;
}

/** Nobody says more at once. A page whose process was taken over may never come to the end. */
const MAX_LENGTH = 100_000_000;

/** Puts together what `cut` has made. */
export class Joiner {
  #pieces: string[] = [];
  #length = 0;

  /** The whole text, if this was its last piece. None of one that is too long: its end could pass for another. */
  join(piece: string): string | null {
    if (piece.startsWith(".") && this.#length === 0) return piece.slice(1);
    this.#length += piece.length;
    if (this.#length <= MAX_LENGTH) this.#pieces.push(piece.slice(1));
    else this.#pieces = [];
    if (piece.startsWith("+")) return null;
    const text = this.#length <= MAX_LENGTH ? this.#pieces.join("") : null;
    this.#pieces = [];
    this.#length = 0;
    return text;
  }
}

/** Half of a character outside the basic plane doesn't survive the journey alone. */
function isFirstHalf(code: number): boolean {
  return code >= 0xd800 && code < 0xdc00;
}

/** The text up to the first blank, and what follows it. */
export function firstWord(text: string): [word: string, rest: string] {
  const end = text.indexOf(" ");
  return end === -1 ? [text, ""] : [text.slice(0, end), text.slice(end + 1)];
}
