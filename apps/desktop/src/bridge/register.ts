/*
 * Connects the desktop's handlers to the channels in the tables, so that a handler runs only after
 * its entry's guard has accepted the caller. `register` looks the channel up in `ENTRIES` and
 * picks the bridge's method by the entry's kind, and the types derive the handler's signature from
 * the same entry.
 */
import type { Bridge, Caller, Port } from "@quillmoor/desktop-runtime/contract/bridge";
import type { Event, Message, PortHandOff, Question, Request } from "./channel-kinds.ts";
import { ACKNOWLEDGE_SETTINGS, DESKTOP_BRIDGE, PORT_HAND_OFFS } from "./channels.ts";
import type { CallerContext } from "./trusted-caller.ts";

type Members<Table> = Table extends { readonly channel: string } ? Table : Members<Table[keyof Table]>;
/**
 * Events are left out because the desktop sends them, so there is nothing to handle.
 */
type Entry =
  Exclude<Members<typeof DESKTOP_BRIDGE>, Event> | typeof ACKNOWLEDGE_SETTINGS | (typeof PORT_HAND_OFFS)[number];
type EntryOf<Channel> = Extract<Entry, { readonly channel: Channel }>;
type RequestChannel = Extract<Entry, Request>["channel"];

type Handler<Of> = Of extends Request
  ? (caller: Caller, ...args: unknown[]) => unknown
  : Of extends Message
    ? (caller: Caller, value: unknown) => void
    : Of extends Question
      ? (caller: Caller) => boolean
      : Of extends PortHandOff<string, infer Data>
        ? (message: Data, port: Port) => void
        : never;

/**
 * Flattens single members and groups into one lookup by channel. Were two entries to share a
 * channel, the later would silently win.
 */
const ENTRIES: ReadonlyMap<string, Entry | Event> = new Map(
  [
    ...Object.values(DESKTOP_BRIDGE).flatMap((member): (Entry | Event)[] =>
      "channel" in member ? [member] : Object.values(member),
    ),
    ACKNOWLEDGE_SETTINGS,
    ...PORT_HAND_OFFS,
  ].map((entry) => [entry.channel, entry]),
);

/**
 * Gives a channel its one handler. The table's guard stands before it: what arrives at the handler comes from a caller
 * that may call, but its arguments are still anything.
 */
export function register<Channel extends Entry["channel"]>(
  desktop: CallerContext & { readonly runtime: { readonly bridge: Bridge } },
  channel: Channel,
  handler: Handler<EntryOf<Channel>>,
): void {
  const { bridge } = desktop.runtime;
  const entry = ENTRIES.get(channel) as Entry;
  const handle = handler as (...args: unknown[]) => unknown;
  if (entry.kind === "request") {
    bridge.handle(channel, (caller, ...args) => {
      if (entry.guard(desktop, caller)) return handle(caller, ...args);
      // A refusal that is a string becomes a failure at the caller; any other value is returned as
      // if it were the answer.
      if (typeof entry.refusal === "string") throw new Error(entry.refusal);
      return entry.refusal;
    });
  } else if (entry.kind === "question") {
    // A refused caller gets false, the same as a handler's no.
    bridge.answer(channel, (caller) => entry.guard(desktop, caller) && handle(caller));
  } else if (entry.kind === "message") {
    bridge.receive(channel, (caller, value) => {
      if (entry.guard(desktop, caller)) handle(caller, value);
    });
  } else {
    bridge.receive(channel, (caller, data, ports) => {
      // The handler takes over the port only if it came alone and both guard and `accepts` agree.
      // Otherwise the ports are closed where the entry asks for it.
      const [port] = ports;
      if (port && ports.length === 1 && entry.guard(desktop, caller) && entry.accepts(data)) handle(data, port);
      else if (entry.closeRefused) for (const refused of ports) refused.close();
    });
  }
}

/** What a handler raises when it can't take its arguments either: the failure that an untrusted caller gets. */
export function refusal(channel: RequestChannel): Error {
  // Meant for channels whose refusal is a string: the cast checks nothing, and null would become
  // the message "null".
  return new Error((ENTRIES.get(channel) as Request).refusal as string);
}
