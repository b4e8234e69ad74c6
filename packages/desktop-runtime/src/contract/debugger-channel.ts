import type { Emits } from "./events.ts";

export interface DebuggerEvents {
  message(method: string, params: object | undefined, sessionId: string | undefined): void;
  detached(): void;
}

export interface DebuggerChannel extends Emits<DebuggerEvents> {
  readonly attached: boolean;
  attach(version: "1.3"): void;
  detach(): void;
  /** Fails with the protocol's own message. */
  send(method: string, params?: object, sessionId?: string): Promise<unknown>;
}
