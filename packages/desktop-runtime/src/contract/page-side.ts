/// <reference lib="dom" />
import type { Off } from "./events.ts";

/** What the bridge script finds as `desktop`. Its file begins with `/// <reference lib="dom" />`. */
export interface PageSide {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  post(channel: string, value?: unknown, ports?: MessagePort[]): void;
  ask(channel: string): unknown;
  on(channel: string, listener: (value: unknown) => void): Off;
}
