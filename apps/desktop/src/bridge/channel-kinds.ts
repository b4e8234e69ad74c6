import type { Caller } from "@quillmoor/desktop-runtime/contract/bridge";
import { type CallerContext, trustedLoginCaller } from "./trusted-caller.ts";

type Guard = (desktop: CallerContext, caller: Caller) => boolean;

export const trusted: Guard = trustedLoginCaller;
export const mainPage: Guard = (desktop, caller) => caller.page === desktop.mainPage;
export const anyPage: Guard = () => true;

/** The page's call is answered by a handler of the desktop. */
export interface Request<Channel extends string = string> {
  readonly kind: "request";
  readonly channel: Channel;
  /** What the member takes; the page passes on this many arguments. */
  readonly parameters: readonly string[];
  readonly guard: Guard;
  /** Why a caller is refused, or the answer that it gets instead. */
  readonly refusal: string | object;
  /** The page neither waits for this one nor learns of a failure. */
  readonly unanswered?: true;
}

/** The page's call is handed over and never answered. */
export interface Message<Channel extends string = string> {
  readonly kind: "message";
  readonly channel: Channel;
  readonly guard: Guard;
}

/** The page waits for a yes or no; a refused caller gets a no. */
export interface Question<Channel extends string = string> {
  readonly kind: "question";
  readonly channel: Channel;
  readonly guard: Guard;
}

/** The page subscribes; the desktop sends. */
export interface Event<Channel extends string = string> {
  readonly kind: "event";
  readonly channel: Channel;
  /** The arguments of the page's listener, or null when the value is dropped. */
  readonly receive: (value: unknown) => unknown[] | null;
  /** The message that the page posts before it calls the listener. */
  readonly acknowledgement?: string;
}

/** The page posts a message with one port to its own window, and the bridge script passes both on. */
export interface PortHandOff<Channel extends string = string, Data = unknown> {
  readonly kind: "port";
  readonly channel: Channel;
  readonly guard: Guard;
  readonly accepts: (data: unknown) => data is Data;
  /** Whether the page learns of a refusal by its ports closing. */
  readonly closeRefused: boolean;
}

export function requests(guard: Guard, refusal: string | object) {
  return <const Channel extends string>(channel: Channel, ...parameters: string[]): Request<Channel> => ({
    kind: "request",
    channel,
    parameters,
    guard,
    refusal,
  });
}

export function event<const Channel extends string>(
  channel: Channel,
  receive: Event["receive"] = (value) => [value],
): Event<Channel> {
  return { kind: "event", channel, receive };
}

export function message<const Channel extends string>(channel: Channel, guard: Guard): Message<Channel> {
  return { kind: "message", channel, guard };
}

export function question<const Channel extends string>(channel: Channel, guard: Guard): Question<Channel> {
  return { kind: "question", channel, guard };
}
