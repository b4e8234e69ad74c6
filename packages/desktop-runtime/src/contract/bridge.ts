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

export interface PortEvents {
  message(value: unknown): void;
  /** By the page, or with it; also before `start`. */
  closed(): void;
  /** The page is no longer behind. */
  caughtUp(): void;
}

/** A port to the page. It carries what JSON can carry. */
export interface Port extends Emits<PortEvents> {
  /** Until then messages wait. */
  start(): void;
  post(value: unknown): void;
  /** Whether megabytes are waiting for the page: whoever posts more of a long stream fills the memory. */
  readonly isBehind: boolean;
  /** What was posted before still arrives. */
  close(): void;
}
