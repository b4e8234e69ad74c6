import type { Emits, Off } from "./events.ts";
import type { Page } from "./page.ts";

/** The desktop's side of what a page can call. */
export interface Bridge {
  /** A failure reaches the page with its message. */
  handle(channel: string, handler: (caller: Caller, ...args: unknown[]) => unknown): Off;
  /** Never answered. */
  receive(channel: string, receiver: (caller: Caller, value: unknown, ports: Port[]) => void): void;
  /** The page waits. */
  answer(channel: string, answer: (caller: Caller) => unknown): void;
}

export interface Caller {
  page: Page;
  mainFrame: boolean;
  frameUrl: string;
}

/** A port to the page. It is closed by the page, or with it. */
export interface Port extends Emits<{ message(value: unknown): void; closed(): void }> {
  /** Until then messages wait. */
  start(): void;
  post(value: unknown): void;
  /** What was posted before still arrives. */
  close(): void;
}
