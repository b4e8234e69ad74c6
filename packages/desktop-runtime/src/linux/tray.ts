import { basename, dirname, extname } from "node:path";
import type { MenuItem, Tray, TrayEvents } from "../contract/tray.ts";
import { Emitter } from "../emitter.ts";
import { SessionBus, type Typed } from "./session-bus.ts";
import { MENU_PATH, TrayMenu } from "./tray-menu.ts";

const WATCHER = {
  destination: "org.kde.StatusNotifierWatcher",
  path: "/StatusNotifierWatcher",
  interface: "org.kde.StatusNotifierWatcher",
};
const ITEM = "org.kde.StatusNotifierItem";
const ITEM_PATH = "/StatusNotifierItem";

let trays = 0;

/** An icon in the session's tray. Where there is none, it waits for one and does nothing. */
export class LinuxTray extends Emitter<TrayEvents> implements Tray {
  readonly #application: string;
  readonly #image: string;
  readonly #menu = new TrayMenu();
  #tooltip = "";
  #bus: SessionBus | null = null;
  /** Lasts as long as the session that the icon is in. */
  #session: Promise<void> | null = null;
  #destroyed = false;
  #hasWarned = false;

  constructor(application: string, image: string) {
    super();
    this.#application = application;
    this.#image = image;
    this.appear();
  }

  /** Puts the icon into the person's session, unless it is in one. */
  appear(): void {
    if (this.#destroyed) return;
    this.#session ??= this.#joinSession()
      .catch(() => this.#warn())
      .finally(() => {
        this.#session = null;
      });
  }

  setTooltip(text: string): void {
    this.#tooltip = text;
    this.#bus?.signal(ITEM_PATH, ITEM, "NewToolTip");
  }

  setMenu(items: MenuItem[]): void {
    this.#menu.set(items);
  }

  destroy(): void {
    this.#destroyed = true;
    this.#bus?.close();
  }

  async #joinSession(): Promise<void> {
    const bus = await SessionBus.connect();
    this.#bus = bus;
    if (this.#destroyed) return bus.close();
    this.#menu.offer(bus);
    bus.offer(ITEM_PATH, ITEM, {
      methods: {
        Activate: () => {
          this.emit("click");
          return [""];
        },
      },
      properties: () => this.#properties(),
    });
    const name = `${ITEM}-${process.pid}-${++trays}`;
    await bus.requestName(name);
    const register = () => bus.call(WATCHER, "RegisterStatusNotifierItem", "s", name);
    // A desktop shell may come later than we do, and one that starts anew has forgotten its icons.
    await bus.onOwnerChange(WATCHER.destination, (present) => {
      if (present) register().catch(() => {});
    });
    await register().catch(() => this.#warn());
    await bus.ended;
  }

  /** Once: each further launch would find the same. */
  #warn(): void {
    if (this.#destroyed || this.#hasWarned) return;
    this.#hasWarned = true;
    console.warn("This desktop has no tray that shows Quillmoor's icon.");
  }

  #properties(): Record<string, Typed> {
    return {
      Category: ["s", "ApplicationStatus"],
      Id: ["s", this.#application],
      Title: ["s", this.#application],
      Status: ["s", "Active"],
      IconName: ["s", basename(this.#image, extname(this.#image))],
      IconThemePath: ["s", dirname(this.#image)],
      ToolTip: ["(sa(iiay)ss)", ["", [], this.#tooltip, ""]],
      ItemIsMenu: ["b", false],
      Menu: ["o", MENU_PATH],
    };
  }
}
