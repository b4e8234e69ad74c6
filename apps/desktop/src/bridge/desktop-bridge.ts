/*
 * Builds the page's desktop object from the table `DESKTOP_BRIDGE`, so that a new channel there
 * becomes a member here. An entry with a channel turns into a function through `member`, and a
 * group into a frozen record of such functions. The core record stays open until
 * `composeDesktopBridge` has merged the product's members and freezes the result. Ports take
 * another way: `forwardPorts` listens on the page's window.
 */
import type { PageSide } from "@quillmoor/desktop-runtime/contract/page-side";
import type { Event } from "./channel-kinds.ts";
import { DESKTOP_BRIDGE, PORT_HAND_OFFS } from "./channels.ts";

type Member = (...args: never[]) => unknown;
/**
 * Descends through the table's type until it meets something with a channel, which flattens groups
 * into one union of entries.
 */
type Entry<Table> = Table extends { readonly channel: string } ? Table : Entry<Table[keyof Table]>;

/** What the desktop tells of itself to its page. */
export interface DesktopFacts {
  readonly platform: string;
  /** Of the desktop runtime. */
  readonly version: string;
}

/** The page's global `quillmoorDesktop`, as far as it is the desktop's own: `DESKTOP_BRIDGE` lists its members. */
export function createDesktopBridge(desktop: PageSide, { platform, version }: DesktopFacts): Record<string, unknown> {
  const members = Object.entries(DESKTOP_BRIDGE)
    .filter(([name]) => name !== "speech" || platform === "darwin")
    .map(([name, entry]) => [name, "channel" in entry ? member(desktop, entry) : group(desktop, entry)]);
  // Later keys win: a table entry named `platform` or `versions` would lose to the facts, but one
  // named `kind` would replace the constant.
  return {
    kind: "quillmoor-shell",
    ...Object.fromEntries(members),
    platform,
    versions: Object.freeze({ "quillmoor-shell": version }),
  };
}

/** Adds what a product extension has for the page. */
export function composeDesktopBridge(
  core: Record<string, unknown>,
  product: Record<string, unknown>,
): Readonly<Record<string, unknown>> {
  if (Object.keys(product).some((name) => Object.hasOwn(core, name))) {
    throw new Error("Desktop product cannot replace a core bridge");
  }
  // Freezing is shallow, which is why groups and `versions` are frozen where they are made.
  return Object.freeze({ ...core, ...product });
}

/** Hands on what the page posts to its own window for the desktop: a known message with one port. */
export function forwardPorts(desktop: PageSide, page: Window): void {
  page.addEventListener("message", ({ source, origin, data, ports }) => {
    // Frames and other windows can post to this window too, so both source and origin must be the
    // page's own.
    if (source !== page || origin !== page.location.origin || ports.length !== 1) return;
    const handOff = PORT_HAND_OFFS.find(({ accepts }) => accepts(data));
    if (handOff) desktop.post(handOff.channel, data, [...ports]);
  });
}

function group(desktop: PageSide, entries: Record<string, Entry<typeof DESKTOP_BRIDGE>>): Record<string, Member> {
  return Object.freeze(
    Object.fromEntries(Object.entries(entries).map(([name, entry]) => [name, member(desktop, entry)])),
  );
}

function member(desktop: PageSide, entry: Entry<typeof DESKTOP_BRIDGE>): Member {
  switch (entry.kind) {
    case "request": {
      // Surplus arguments are cut off: with two parameters, a call with three sends the first two.
      const ask = (...args: unknown[]) => desktop.invoke(entry.channel, ...args.slice(0, entry.parameters.length));
      return "unanswered" in entry ? (...args: unknown[]) => void ask(...args).catch(() => {}) : ask;
    }
    case "message":
      return (value: unknown) => desktop.post(entry.channel, value);
    case "question":
      return () => desktop.ask(entry.channel) === true;
    case "event":
      return (listener: (...args: unknown[]) => void) => subscribe(desktop, entry, listener);
  }
}

function subscribe(
  desktop: PageSide,
  { channel, receive, acknowledgement }: Event,
  listener: (...args: unknown[]) => void,
): () => void {
  return desktop.on(channel, (value) => {
    // Null means the value is dropped without an acknowledgement, whereas an empty list still
    // calls the listener. The acknowledgement goes first, so a listener that throws can't hold it
    // back.
    const args = receive(value);
    if (args === null) return;
    if (acknowledgement) desktop.post(acknowledgement);
    listener(...args);
  });
}
