import { isPartitionName } from "../partition-directory.ts";
import { Guest, type GuestHome } from "./guest.ts";
import type { EnginePage } from "./page.ts";
import { firstWord } from "./pieces.ts";
import type { GuestRequest } from "./relay/guests.ts";

/** Lets a page show guests. They live as long as their elements. */
export function allowGuests(owner: EnginePage, home: GuestHome): void {
  owner.on("document", (document) => {
    const guests = new Map<string, Guest>();

    const attach = (name: string, request: GuestRequest) => {
      if (!isPartitionName(request.partition) || owner.emit("guestRequest", request)) return;
      const guest = new Guest(home, home.partition(request.partition), owner, document, name);
      guests.set(name, guest);
      guest.page.on("destroyed", () => guests.delete(name));
      owner.emit("guestAttached", guest.page);
      guest.page.load(request.src || "about:blank").catch(() => {}); // The person sees what went wrong.
    };

    document.on("guest", (rest) => {
      const [name, tiding] = firstWord(rest);
      const [what, text] = firstWord(tiding);
      const value = JSON.parse(text);
      if (what === "new") attach(name, value);
      else if (what === "gone") guests.get(name)?.page.close();
      else guests.get(name)?.hear(what, value);
    });
    document.on("left", () => {
      for (const guest of [...guests.values()]) guest.page.close();
    });
  });
}
