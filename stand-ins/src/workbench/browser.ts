/// <reference lib="dom" />
import { webUrl } from "@quillmoor/app-host-protocol/web-url";
import { AgentLine } from "./agent-line.ts";
import { BrowserTab } from "./browser-tab.ts";
import type { DesktopBridge } from "./desktop-bridge.ts";
import { element } from "./element.ts";
import { setText } from "./message-log.ts";
import { TabStore } from "./tab-store.ts";
import type { Texts } from "./texts.ts";
import { writtenAddress } from "./written-address.ts";

/** Web pages beside the conversation, in tabs. */
export class Browser {
  readonly #desktop: DesktopBridge;
  readonly #notify: (text: string) => void;
  readonly #store: TabStore;
  readonly #agent: AgentLine;
  #texts: Texts;
  #tabs: BrowserTab[] = [];
  #selected: BrowserTab | null = null;
  #isOpen = false;
  #isKept = true;

  constructor(desktop: DesktopBridge, texts: Texts, notify: (text: string) => void) {
    this.#desktop = desktop;
    this.#texts = texts;
    this.#notify = notify;
    this.#store = new TabStore(desktop.browserState);
    this.#agent = new AgentLine(desktop.browser, texts, () => this.#selected?.guest);
  }

  async start(): Promise<void> {
    const { isOpen, selected, tabs } = await this.#store.read();
    for (const tab of tabs) this.#add(tab);
    this.#selected = this.#tabs.find(({ id }) => id === selected) ?? null;
    this.#isOpen = isOpen;
    this.#takeInput();
    this.#show();
  }

  speak(texts: Texts): void {
    this.#texts = texts;
    element("web").ariaLabel = texts.browser;
    element("address").ariaLabel = texts.address;
    element<HTMLInputElement>("address").placeholder = texts.address;
    for (const [id, text] of [
      ["new-tab", texts.newTab],
      ["back", texts.back],
      ["forward", texts.forward],
      ["reload", texts.reload],
    ] as const) {
      element(id).ariaLabel = text;
    }
    for (const [id, text] of [
      ["browse", texts.browser],
      ["site", texts.site],
      ["permissions", texts.sitePermissions],
      ["clear-data", texts.clearData],
      ["clear-closed-data", texts.clearClosedData],
    ] as const) {
      setText(element(id), text);
    }
    this.#agent.speak(texts);
    this.#show();
  }

  #takeInput(): void {
    const { browser } = this.#desktop;
    const onClick = (id: string, action: () => unknown) =>
      element(id).addEventListener("click", async () => {
        try {
          await action();
        } catch (error) {
          // The desktop says in the person's language why it can't.
          this.#notify((error as Error).message);
        }
      });
    onClick("browse", () => {
      this.#isOpen = !this.#isOpen;
      if (this.#selected === null) this.#addEmpty();
      this.#change();
    });
    onClick("new-tab", () => this.#addEmpty());
    const row = element("tabs");
    // A wheel that turns downwards moves nothing in a row.
    row.addEventListener("wheel", ({ deltaY }) => row.scrollBy({ left: deltaY }), { passive: true });
    const go = (step: "back" | "forward" | "reload") => {
      this.#selected?.go(step);
      this.#selected?.guest.focus();
    };
    for (const step of ["back", "forward", "reload"] as const) onClick(step, () => go(step));
    element("web").addEventListener("keydown", (event) => {
      if (event.key !== "F5" && !(event.ctrlKey && event.key.toLowerCase() === "r")) return;
      // Whoever presses it in the address means the page, and not all that this window shows.
      event.preventDefault();
      go("reload");
    });
    onClick("permissions", () => browser.siteSettings(this.#guestId, "permissions"));
    onClick("clear-data", () => browser.siteSettings(this.#guestId, "clear-data"));
    onClick("clear-closed-data", () => browser.clearClosedData());

    const address = element<HTMLInputElement>("address");
    address.addEventListener("input", () => address.setCustomValidity(""));
    address.form!.addEventListener("submit", (event) => {
      event.preventDefault();
      const url = writtenAddress(address.value);
      // The desktop would refuse it without a word.
      address.setCustomValidity(isWebPage(url) ? "" : this.#texts.noWebAddress(address.value));
      if (!address.reportValidity()) return;
      this.#selected?.load(url);
      this.#selected?.guest.focus();
    });
    browser.onNewWindow(({ url, background }) => {
      const tab = this.#add({ id: crypto.randomUUID(), url });
      if (background) this.#change();
      else this.#select(tab);
    });
  }

  get #guestId(): number {
    return Number(this.#selected?.guest.getAttribute("guest-id"));
  }

  #addEmpty(): void {
    this.#selected = this.#add({ id: crypto.randomUUID() });
    this.#change();
    element("address").focus();
  }

  #add(stored: { id: string; url?: string; title?: string }): BrowserTab {
    const tab = new BrowserTab(stored, {
      selected: () => this.#select(tab),
      closed: () => this.#close(tab),
      changed: () => this.#change(),
      fileRefused: () => this.#notify(this.#texts.noFiles),
    });
    this.#tabs.push(tab);
    element("tabs").append(tab.label);
    return tab;
  }

  /** The tab that the person comes to gets their keys, unless they write in the conversation. After the last, that does. */
  #select(tab: BrowserTab | null): void {
    const isHere = element("web").contains(document.activeElement);
    this.#selected = tab;
    if (tab === null) this.#isOpen = false;
    this.#change();
    // The desktop has yet to make a new guest ready for it.
    const next = tab?.address ? tab.guest : element(tab === null ? "text" : "address");
    if (isHere) queueMicrotask(() => next.focus());
  }

  #close(tab: BrowserTab): void {
    const place = this.#tabs.indexOf(tab);
    this.#tabs.splice(place, 1);
    if (this.#selected === tab) this.#select(this.#tabs[place] ?? this.#tabs.at(-1) ?? null);
    else this.#change();
    tab.remove();
  }

  #change(): void {
    this.#show();
    const tabs = this.#tabs.map(({ stored }) => stored);
    this.#store.save({ isOpen: this.#isOpen, selected: this.#selected?.id ?? null, tabs }).catch(() => {
      // After its first failure, as on a full disk, the desktop keeps nothing until it is started again.
      if (this.#isKept) this.#notify(this.#texts.tabsNotKept);
      this.#isKept = false;
    });
  }

  #show(): void {
    document.body.classList.toggle("browsing", this.#isOpen);
    element("browse").ariaPressed = String(this.#isOpen);
    // While the tabs are hidden, none could be brought into sight.
    const shown = this.#isOpen ? this.#selected : null;
    for (const tab of this.#tabs) tab.show(this.#texts, tab === shown);
    shown?.begin(element("guests"));
    const address = element<HTMLInputElement>("address");
    // What the person is writing stays.
    if (document.activeElement !== address) address.value = this.#selected?.address ?? "";
  }
}

function isWebPage(address: string): boolean {
  // Chromium encodes a blank in a host. To the desktop, that is no address.
  return webUrl(address)?.hostname.includes("%") === false;
}
