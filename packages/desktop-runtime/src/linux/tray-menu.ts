import type { MenuItem } from "../contract/tray.ts";
import { chooseItem } from "../tray-rules.ts";
import type { SessionBus, Typed } from "./session-bus.ts";

const MENU = "com.canonical.dbusmenu";
export const MENU_PATH = "/MenuBar";

type Properties = [name: string, value: Typed][];
type Layout = [id: number, properties: Properties, children: Typed[]];
const LAYOUT = "(ia{sv}av)";
const ROOT: Properties = [["children-display", ["s", "submenu"]]];

/** The tray's menu, for whatever shows the tray. */
export class TrayMenu {
  #text = "[]";
  #root: Layout = [0, ROOT, []];
  #items: { item: MenuItem; layout: Layout }[] = [];
  #firstId = 1;
  #revision = 1;
  #bus: SessionBus | null = null;

  /**
   * A menu that reads as before keeps its ids: it is set again and again, also while the person has it open. Another one
   * gets ids of its own, so that a late click on the old one never chooses something else.
   */
  set(items: MenuItem[]): void {
    const text = JSON.stringify(items);
    const changed = text !== this.#text;
    if (changed) this.#firstId += this.#items.length;
    this.#text = text;
    this.#items = [];
    this.#root = [0, ROOT, this.#layOut(items)];
    if (changed) this.#bus?.signal(MENU_PATH, MENU, "LayoutUpdated", "ui", ++this.#revision, 0);
  }

  offer(bus: SessionBus): void {
    this.#bus = bus;
    bus.offer(MENU_PATH, MENU, {
      methods: {
        GetLayout: (parent: number) => [`u${LAYOUT}`, this.#revision, this.#layout(parent)],
        GetGroupProperties: (ids: number[]) => {
          const wanted = ids.length > 0 ? ids : [0, ...this.#items.map(({ layout: [id] }) => id)];
          return ["a(ia{sv})", wanted.map((id) => this.#layout(id).slice(0, 2))];
        },
        GetProperty: (id: number, name: string) => {
          const property = this.#layout(id)[1].find(([known]) => known === name);
          if (property === undefined) throw new Error(`The item has no ${name}`);
          return ["v", property[1]];
        },
        Event: (id: number, event: string) => {
          this.#happened(id, event);
          return [""];
        },
        EventGroup: (events: [id: number, event: string][]) => {
          for (const [id, event] of events) this.#happened(id, event);
          return ["ai", []];
        },
        AboutToShow: () => ["b", false],
        AboutToShowGroup: () => ["aiai", [], []],
      },
      properties: () => ({
        Version: ["u", 3],
        TextDirection: ["s", "ltr"],
        Status: ["s", "normal"],
        IconThemePath: ["as", []],
      }),
    });
  }

  #layOut(items: MenuItem[]): Typed[] {
    return items.map((item) => {
      const layout: Layout = [this.#firstId + this.#items.length, propertiesOf(item), []];
      this.#items.push({ item, layout });
      layout[2] = this.#layOut(item.submenu ?? []);
      return [LAYOUT, layout];
    });
  }

  #layout(id: number): Layout {
    const layout = id === 0 ? this.#root : this.#items[id - this.#firstId]?.layout;
    if (layout === undefined) throw new Error(`The menu has no item ${id}`);
    return layout;
  }

  #happened(id: number, event: string): void {
    const chosen = this.#items[id - this.#firstId];
    if (event === "clicked" && chosen !== undefined) chooseItem(chosen.item);
  }
}

function propertiesOf({ kind, label = "", enabled = true, checked = false, submenu }: MenuItem): Properties {
  if (kind === "separator") return [["type", ["s", "separator"]]];
  const properties: Properties = [
    // A single underscore would mark the next letter as the item's key.
    ["label", ["s", label.replaceAll("_", "__")]],
    ["enabled", ["b", enabled]],
  ];
  if (submenu !== undefined) properties.push(...ROOT);
  if (kind !== undefined) {
    properties.push(["toggle-type", ["s", kind === "radio" ? "radio" : "checkmark"]]);
    properties.push(["toggle-state", ["i", checked ? 1 : 0]]);
  }
  return properties;
}
