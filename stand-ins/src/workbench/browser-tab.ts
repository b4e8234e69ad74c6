/// <reference lib="dom" />
import { setText } from "./message-log.ts";
import { storageIdOf } from "./tab-store.ts";
import type { Texts } from "./texts.ts";

const BLANK = "about:blank";

/** A web page, and its place in the row of tabs. */
export class BrowserTab {
  readonly id: string;
  /** Shows the page. The desktop draws it there. */
  readonly guest = document.createElement("quillmoor-guest");
  readonly label = document.createElement("span");
  readonly #select = document.createElement("button");
  readonly #close = document.createElement("button");
  #url: string;
  #title: string;

  constructor(
    { id, url = BLANK, title = "" }: { id: string; url?: string; title?: string },
    events: { selected(): void; closed(): void; changed(): void; fileRefused(): void },
  ) {
    this.id = id;
    this.#url = url;
    this.#title = title;
    this.label.role = "presentation";
    this.label.append(this.#select, this.#close);
    this.#select.role = "tab";
    this.#select.addEventListener("click", () => events.selected());
    this.#close.textContent = "×";
    this.#close.addEventListener("click", () => {
      // The page may have something to lose.
      if (this.guest.isConnected) this.guest.dispatchEvent(new Event("guest-close"));
      else events.closed();
    });
    this.guest.addEventListener("guest-closed", () => events.closed());
    this.guest.addEventListener("guest-file-refused", () => events.fileRefused());
    this.guest.setAttribute("partition", `persist:quillmoor-browser:${storageIdOf(id)}`);
    new MutationObserver(() => {
      this.#url = this.guest.getAttribute("guest-url") ?? this.#url;
      this.#title = this.guest.getAttribute("guest-title") ?? this.#title;
      events.changed();
    }).observe(this.guest, { attributeFilter: ["guest-url", "guest-title"] });
  }

  get stored(): { id: string; url: string; title: string } {
    return { id: this.id, url: this.#url, title: this.#title };
  }

  /** As the person writes it. */
  get address(): string {
    return this.#url === BLANK ? "" : this.#url;
  }

  /** A page costs an engine, so it begins only when somebody wants to see it. */
  begin(place: HTMLElement): void {
    if (this.guest.isConnected) return;
    this.guest.setAttribute("src", this.#url);
    place.append(this.guest);
  }

  load(url: string): void {
    // Until the page has come, too. When it doesn't, the guest tells where it still is.
    this.#url = url;
    this.guest.setAttribute("src", url);
  }

  go(step: "back" | "forward" | "reload"): void {
    this.guest.dispatchEvent(new Event(`guest-${step}`));
  }

  show(texts: Texts, isSelected: boolean): void {
    const address = this.address.replace(/^https?:\/\//, "");
    const name = (this.#url === BLANK ? "" : this.#title) || address || texts.newTab;
    setText(this.#select, name);
    this.#select.title = name;
    if (isSelected && this.#select.ariaSelected !== "true") this.label.scrollIntoView({ block: "nearest" });
    this.#select.ariaSelected = String(isSelected);
    this.#close.ariaLabel = texts.closeTab(name);
    this.guest.hidden = !isSelected;
  }

  remove(): void {
    this.label.remove();
    this.guest.remove();
  }
}
