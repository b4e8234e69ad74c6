import type { Emits } from "./events.ts";

export interface TrayEvents {
  click(): void;
}

export interface Tray extends Emits<TrayEvents> {
  setTooltip(text: string): void;
  setMenu(items: MenuItem[]): void;
  destroy(): void;
}

export interface MenuItem {
  kind?: "separator" | "radio" | "checkbox";
  label?: string;
  enabled?: boolean;
  checked?: boolean;
  submenu?: MenuItem[];
  click?(checked: boolean): void;
}
