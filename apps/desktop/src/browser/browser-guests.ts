import { webUrl } from "@quillmoor/app-host-protocol/web-url";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import type { PermissionPolicy } from "@quillmoor/desktop-runtime/contract/partition";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import { createGuestAutomation, type GuestAutomation } from "./guest-automation.ts";
import { isBrowserPartition } from "./partitions.ts";
import type { BrowserPermissionPolicy } from "./permissions/browser-permission-policy.ts";
import { guestPermissions } from "./permissions/guest-requests.ts";
import { TabLimits } from "./tab-limits.ts";

export interface BrowserGuestEntry {
  readonly guest: Page;
  readonly automation: GuestAutomation;
  readonly limits: TabLimits;
  /** Raised with each new document. */
  generation: number;
}

/** Lets the workbench page show web pages in tabs, and nothing else. The list of them lives as long as that page. */
export function installBrowserGuests(owner: Page, decisions: BrowserPermissionPolicy): BrowserGuests {
  const guests = new BrowserGuests(owner, decisions);
  owner.on("guestRequest", ({ partition, src }) => !isBrowserPartition(partition) || !isBrowserGuestUrl(src || BLANK));
  owner.on("guestAttached", (guest) => guests.add(guest));
  owner.on("destroyed", () => guests.close());
  return guests;
}

const BLANK = "about:blank";

export function isBrowserGuestUrl(url: string): boolean {
  return url === BLANK || webUrl(url) !== null;
}

/** The pages in the browser's tabs. */
export class BrowserGuests {
  readonly #owner: Page;
  readonly #permissions: PermissionPolicy;
  readonly #entries = new Map<number, BrowserGuestEntry>();
  /** By the guests over which the workbench page follows the pointer, the id that it gave. */
  readonly #pointers = new Map<number, string>();

  constructor(owner: Page, decisions: BrowserPermissionPolicy) {
    this.#owner = owner;
    this.#permissions = guestPermissions((page) => this.#entries.get(page.id)?.limits.document, decisions);
  }

  get pages(): Page[] {
    return [...this.#entries.values()].map(({ guest }) => guest);
  }

  require(id: number): BrowserGuestEntry {
    const entry = this.#entries.get(id);
    if (entry === undefined || entry.guest.destroyed) throw new Error("Browser page is no longer available");
    return entry;
  }

  trackPointer(id: number, trackingId: string, enabled: boolean): void {
    if (enabled) {
      this.require(id);
      this.#pointers.set(id, trackingId);
    } else if (this.#pointers.get(id) === trackingId) {
      this.#pointers.delete(id);
    }
  }

  add(guest: Page): void {
    const { id } = guest;
    const entry: BrowserGuestEntry = {
      guest,
      generation: 0,
      limits: new TabLimits(guest),
      automation: createGuestAutomation(guest, {
        generation: () => entry.generation,
        isOwned: () => this.#entries.get(id) === entry,
      }),
    };
    this.#entries.set(id, entry);
    guest.on("navigationStart", () => {
      entry.generation++;
      entry.automation.retireDocument();
    });
    guest.on("destroyed", () => {
      this.#entries.delete(id);
      this.#pointers.delete(id);
      entry.automation.dispose();
    });
    guest.on("pointer", (at) => {
      const trackingId = this.#pointers.get(id);
      if (trackingId) this.#owner.send("quillmoor:browser-pointer", { guestId: id, trackingId, ...at });
    });
    guest.partition.setPermissions(this.#permissions);
    guest.on("navigate", (url) => !isBrowserGuestUrl(url));
    guest.on("newWindow", ({ url, background }) => {
      if (webUrl(url) === null || guest.destroyed || !entry.limits.takeTab()) return;
      this.#owner.send("quillmoor:browser-new-window", { guestId: id, url, background });
    });
  }

  close(): void {
    const entries = [...this.#entries.values()];
    this.#entries.clear();
    this.#pointers.clear();
    closeAllSync(
      entries.map(
        ({ automation }) =>
          () =>
            automation.dispose(),
      ),
    );
  }
}
