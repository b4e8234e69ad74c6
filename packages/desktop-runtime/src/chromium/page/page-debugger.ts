import type { DebuggerChannel, DebuggerEvents } from "../../contract/debugger-channel.ts";
import { Emitter } from "../../emitter.ts";
import type { Session } from "../engine/pipe-client.ts";
import { type ClipboardUse, clipboardUse } from "../page-world/clipboard-keys.ts";
import { isPress } from "./press.ts";

/** The page as the desktop's tools see it: a session of its own, so that nothing they turn on or off is the runtime's. */
export class PageDebugger extends Emitter<DebuggerEvents> implements DebuggerChannel {
  /** The runtime's own session of the page, once there is a page. */
  readonly #page: () => Promise<Session>;
  readonly #pressed: () => void;
  #session: Promise<Session> | null = null;
  /** Where pages share a clipboard, this lends it to the page while a key copies or pastes there. */
  lendClipboard: (use: ClipboardUse, press: () => Promise<unknown>) => Promise<unknown> = (_, press) => press();

  constructor(page: () => Promise<Session>, pressed: () => void) {
    super();
    this.#page = page;
    this.#pressed = pressed;
  }

  get attached(): boolean {
    return this.#session !== null;
  }

  attach(_version: "1.3"): void {
    if (this.#session !== null) throw new Error("The debugger is already attached");
    const session = this.#open();
    this.#session = session;
    session.then(
      (opened) => (opened.ended ? this.#leave(session) : opened.on("ended", () => this.#leave(session))),
      () => this.#leave(session),
    );
  }

  detach(): void {
    const session = this.#session;
    if (session === null) return;
    this.#leave(session);
    session.then(endSession, () => {});
  }

  async send(method: string, params?: object, sessionId?: string): Promise<unknown> {
    if (this.#session === null) throw new Error("The debugger is not attached");
    const session = await this.#session;
    const target = sessionId === undefined ? session : session.below(sessionId);
    if (target === undefined) throw new Error("Session with given id not found.");
    if (isPress(params)) this.#pressed();
    const send = () => target.send(method as "Runtime.evaluate", params as never);
    const use = clipboardUse(params ?? {});
    return use === null ? send() : this.lendClipboard(use, send);
  }

  async #open(): Promise<Session> {
    const page = await this.#page();
    const { sessionId } = await page.parent!.send("Target.attachToTarget", { targetId: page.targetId!, flatten: true });
    const session = page.parent!.below(sessionId);
    if (session === undefined) throw new Error("The page is gone");
    session.observer = (method, params, speaker) => {
      if (this.#session === null) return;
      this.emit("message", method, params, speaker === session ? undefined : speaker.id);
      // Nobody would learn that a crashed frame is gone. Left like this, it is told, and told again when the frame is back.
      if (method === "Inspector.targetCrashed" && speaker !== session) endSession(speaker);
    };
    return session;
  }

  #leave(session: Promise<Session>): void {
    if (this.#session !== session) return;
    this.#session = null;
    this.emit("detached");
  }
}

function endSession(session: Session): void {
  // Without an answer it has ended by itself.
  session.parent!.send("Target.detachFromTarget", { sessionId: session.id! }).catch(() => {});
}
