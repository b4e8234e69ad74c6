/*
 * An in-memory tray for tests: the setters just record what they are given, and a test reads the
 * fields back or plays the person with `choose`. That walk starts at the menu set last and ends in
 * `chooseItem`, which works out the value for the item's click handler.
 */
import type { MenuItem, Tray, TrayEvents } from "../contract/tray.ts";
import { Emitter } from "../emitter.ts";
import { chooseItem } from "../tray-rules.ts";

export class FakeTray extends Emitter<TrayEvents> implements Tray {
  readonly image: string;
  readonly template: boolean;
  tooltip = "";
  menu: MenuItem[] = [];
  destroyed = false;

  constructor(image: string, template: boolean) {
    super();
    this.image = image;
    this.template = template;
  }

  setTooltip(text: string): void {
    this.tooltip = text;
  }

  setMenu(items: MenuItem[]): void {
    this.menu = items;
  }

  destroy(): void {
    this.destroyed = true;
  }

  /** The person clicks through the menu: `choose("Prevent Automatic Sleep", "Always")`. */
  choose(...labels: string[]): void {
    let items = this.menu;
    let chosen: MenuItem | undefined;
    for (const label of labels) {
      chosen = items.find((item) => item.label === label);
      if (chosen === undefined) throw new Error(`The tray's menu has no "${label}"`);
      if (chosen.enabled === false) throw new Error(`"${label}" can't be chosen`);
      // An item without a submenu leaves an empty list, so one label too many throws on the next
      // turn.
      items = chosen.submenu ?? [];
    }
    if (chosen !== undefined) chooseItem(chosen);
  }
}
