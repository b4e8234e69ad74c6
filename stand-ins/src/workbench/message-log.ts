/// <reference lib="dom" />

/** A message as it is shown. */
export interface ShownMessage {
  /** The same for as long as it is the same message. */
  readonly key: string;
  readonly isOwn: boolean;
  readonly author: string;
  readonly at: number;
  readonly text: string;
  /** How it fares, for those that are still on their way. */
  readonly road?: Road | undefined;
}

interface Road {
  readonly steps: number;
  readonly text: string;
  readonly failed?: boolean;
  /** The name of the button that gives the text back to the person. */
  readonly edit?: string;
}

/** The messages on the page. What stays is left alone, so that it can be read, selected and announced once. */
export class MessageLog {
  readonly #log: HTMLElement;
  /** What the messages stand before. */
  readonly #end: HTMLElement;
  readonly #onEdit: (message: ShownMessage) => void;
  readonly #shown = new Map<string, HTMLElement>();
  /** How far the view stands from the end of the log. */
  #fromEnd = 0;
  #size = "";

  constructor(log: HTMLElement, end: HTMLElement, onEdit: (message: ShownMessage) => void) {
    this.#log = log;
    this.#end = end;
    this.#onEdit = onEdit;
    const size = () => `${log.clientWidth}x${log.clientHeight}`;
    log.addEventListener("scroll", () => {
      // A new size moves the view too, and this is heard first.
      if (size() === this.#size) this.#fromEnd = log.scrollHeight - log.scrollTop - log.clientHeight;
    });
    new ResizeObserver(() => {
      this.#size = size();
      this.#stay();
    }).observe(log);
  }

  show(messages: readonly ShownMessage[], locale: string): void {
    const first = this.#log.querySelector("article");
    const firstTop = first?.getBoundingClientRect().top ?? 0;
    const gone = new Set(this.#shown.keys());
    const timeOf = shortTimes(locale);
    let after: HTMLElement = this.#end;
    for (const message of messages.toReversed()) {
      gone.delete(message.key);
      const article = this.#shown.get(message.key) ?? this.#add(message);
      if (after.previousElementSibling !== article) this.#log.insertBefore(article, after);
      update(article, message, timeOf);
      after = article;
    }
    for (const key of gone) {
      this.#shown.get(key)?.remove();
      this.#shown.delete(key);
    }

    // Whoever reads further up isn't moved by earlier messages that come in above.
    if (first?.isConnected) this.#log.scrollTop += first.getBoundingClientRect().top - firstTop;
    this.#stay();
  }

  goToEnd(): void {
    this.#fromEnd = 0;
    this.#stay();
  }

  /** Whoever is at the end stays there. */
  #stay(): void {
    if (this.#fromEnd < 40) this.#log.scrollTop = this.#log.scrollHeight;
  }

  #add(message: ShownMessage): HTMLElement {
    const { key, isOwn, text } = message;
    const article = document.createElement("article");
    article.className = isOwn ? "message own" : "message";
    article.append(document.createElement("b"), " ", document.createElement("time"), document.createElement("p"));
    article.querySelector("p")!.textContent = text;
    article.addEventListener("click", ({ target }) => {
      if (target instanceof HTMLButtonElement) this.#onEdit(message);
    });
    this.#shown.set(key, article);
    return article;
  }
}

function update(article: HTMLElement, { author, at, road }: ShownMessage, timeOf: (at: number) => string): void {
  setText(article.querySelector("b")!, author);
  const time = article.querySelector("time")!;
  time.dateTime = new Date(at).toISOString();
  setText(time, timeOf(at));

  const shown = article.querySelector<HTMLElement>(".road");
  if (!road) {
    shown?.remove();
    return;
  }
  const line = shown ?? article.appendChild(roadLine());
  line.classList.toggle("failed", road.failed === true);
  for (const [step, dot] of line.querySelectorAll("i").entries()) dot.classList.toggle("done", step < road.steps);
  setText(line.querySelector("span")!, road.text);
  const edit = line.querySelector("button")!;
  edit.hidden = road.edit === undefined;
  setText(edit, road.edit ?? "");
}

function roadLine(): HTMLElement {
  const line = document.createElement("div");
  line.className = "road";
  line.role = "status";
  for (const tag of ["i", "i", "i", "span", "button"]) line.append(document.createElement(tag));
  return line;
}

/** Leaves an equal text alone: a new one is announced. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

/** Tells times, with the date unless it is today's. Making this takes far longer than using it. */
export function shortTimes(locale: string): (at: number) => string {
  const today = new Date().toDateString();
  const time = new Intl.DateTimeFormat(locale, { timeStyle: "short" });
  const dateAndTime = new Intl.DateTimeFormat(locale, { dateStyle: "medium", timeStyle: "short" });
  return (at) => (new Date(at).toDateString() === today ? time : dateAndTime).format(at);
}
