import { isPartitionName } from "../../partition-directory.ts";
import { isEmptyPage } from "../engine/engine-memory.ts";
import type { EnginePage } from "../page/page.ts";
import { BLANK } from "../page/page-navigation.ts";
import type { GuestRequest } from "../page-world/guest-element/guests.ts";
import { firstWord } from "../page-world/pieces.ts";
import { Guest, type GuestHome, type TellElement } from "./guest.ts";

/** Lets a page show guests. They live as long as their elements. */
export function allowGuests(owner: EnginePage, home: GuestHome): void {
  owner.on("document", (document) => {
    const elements = new Map<string, GuestElement>();
    /** Where a page has wanted a window last. The tab that begins there is that window, and its pages may close it. */
    let wanted: string | null = null;

    const attach = (name: string, request: GuestRequest): Guest | null => {
      if (!isPartitionName(request.partition) || owner.emit("guestRequest", request)) return null;
      const partition = home.partition(request.partition);
      const tell: TellElement = (tidings, rest = "") => document.say(tidings, `${name} ${rest}`);
      const guest = new Guest(home, partition, owner, tell);
      guest.page.mayCloseItself = request.src === wanted;
      wanted = null;
      for (const end of ["rendererGone", "destroyed"] as const) guest.page.on(end, () => tell("guest-lost"));
      // What the person opens by a key or a button of the mouse is theirs.
      guest.page.on("newWindow", ({ url, background }) => {
        if (!background) wanted = url;
      });
      guest.page.on("closed", () => tell("guest-closed"));
      owner.emit("guestAttached", guest.page);
      // It never had an engine.
      guest.page.session.catch(({ code }) => {
        guest.page.close();
        if (code === "ENOSPC") tell("guest-lost", "full");
      });
      guest.page.load(request.src || BLANK).catch(() => {}); // The person sees what went wrong.
      return guest;
    };

    document.on("guest", (rest) => {
      const [name, tiding] = firstWord(rest);
      const [what, text] = firstWord(tiding);
      const value = JSON.parse(text);
      if (what === "new") {
        const { partition, src } = value as GuestRequest;
        elements.set(name, new GuestElement(src, (address) => attach(name, { partition, src: address })));
      } else if (what === "gone") {
        elements.get(name)?.end();
        elements.delete(name);
      } else if (what === "close") {
        elements
          .get(name)
          ?.leave()
          .then((isLeft) => isLeft && document.say("guest-closed", name));
      } else {
        elements.get(name)?.hear(what, value);
      }
    });
    document.on("left", () => {
      for (const element of elements.values()) element.end();
    });
  });
}

/** An element that shows a guest, and another one after that has lost its engine. */
class GuestElement {
  /** Gives none when the desktop refuses it. */
  readonly #attach: (src: string) => Guest | null;
  #guest: Guest | null;
  /** Where it was sent last. */
  #src: string;
  /** How the element looks, and whether it has the focus: the next guest has to know. */
  readonly #state = new Map<string, unknown>();

  constructor(src: string, attach: (src: string) => Guest | null) {
    this.#attach = attach;
    this.#src = src;
    this.#guest = this.#open(src);
  }

  /** What the page world tells of the element. */
  hear(what: string, value: unknown): void {
    if (["look", "colours", "active"].includes(what)) this.#state.set(what, value);
    if (what === "src") this.#src = value as string;
    const guest = this.#guest;
    if (guest === null) return;
    if (!guest.page.destroyed) guest.hear(what, value);
    else if (what === "src") this.#replace(value as string);
    // One that was lost at its beginning has shown nothing yet.
    else if (value === "reload") this.#replace(isEmptyPage(guest.page.url()) ? this.#src : guest.page.url());
  }

  /** Whether the person may close it. */
  async leave(): Promise<boolean> {
    await this.#guest?.leave().catch(() => {}); // The person has clicked twice, or the page is gone.
    // Another one may have taken the place of a page that hangs.
    const page = this.#guest?.page;
    return page === undefined || page.destroyed || page.url() === BLANK;
  }

  end(): void {
    this.#guest?.page.close();
  }

  #open(src: string): Guest | null {
    const guest = this.#attach(src);
    // The last resort, whatever the page does: another one. Only its history is lost.
    guest?.page.on("stuck", (url) => {
      guest.page.close();
      this.#replace(url);
    });
    return guest;
  }

  #replace(src: string): void {
    const next = this.#open(src);
    if (next === null) return;
    this.#guest = next;
    for (const [what, value] of this.#state) next.hear(what, value);
  }
}
