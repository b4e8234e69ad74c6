import type { Protocol } from "devtools-protocol";
import type { GuestCdpOwner } from "./channel/guest-cdp-owner.ts";

/** A page may give it any length. */
const MAX_QUESTION_LENGTH = 2_000;

/**
 * Fails when the page asks something meanwhile, as "Sure?" before it deletes. While an agent works there, nobody is asked, and
 * the page hears "Cancel": what the agent wanted may not have happened.
 */
export async function unlessAsked<Value>(
  transport: Pick<GuestCdpOwner, "subscribe">,
  act: () => Promise<Value>,
): Promise<Value> {
  // Only the first is kept: a page may ask without end.
  const questions: string[] = [];
  const unsubscribe = transport.subscribe(({ method, params }) => {
    if (method !== "Page.javascriptDialogOpening") return;
    const { type, message } = params as Protocol.Page.JavascriptDialogOpeningEvent;
    if (type === "confirm" || type === "prompt") questions[0] ??= message.slice(0, MAX_QUESTION_LENGTH);
  });
  try {
    const value = await act();
    if (questions.length === 0) return value;
    // As a literal, it can't end its quotes and go on in our name.
    throw new Error(`Browser page asked ${JSON.stringify(questions[0])} and was answered with "Cancel"`);
  } finally {
    unsubscribe();
  }
}
