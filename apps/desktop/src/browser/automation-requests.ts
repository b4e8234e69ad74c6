import { asFailure, type BrowserAutomationError, failure } from "@quillmoor/browser-cdp/automation-errors";
import { isAutomationMethod } from "@quillmoor/browser-cdp/requests";
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import type { GuestAutomation } from "./guest-automation.ts";

/** A failure too: the workbench page gets a record in any case, and tells by it what may have happened. */
export type BrowserAutomationReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly error: Pick<BrowserAutomationError, "code" | "message" | "retryable" | "outcome"> };

/** The way of the workbench page, and of the agents behind it, into the pages of its browser. */
export function registerAutomationRequests(desktop: DesktopState): void {
  const automationOf = (guestId: unknown): GuestAutomation => {
    if (!isWholeNumber(guestId, 1)) throw failure("INVALID_CALLER", "Invalid browser automation caller");
    if (desktop.browserGuests === null) throw failure("PAGE_CLOSED", "Browser page unavailable");
    return desktop.browserGuests.require(guestId).automation;
  };

  register(desktop, "quillmoor:browser-automation-connect", (_caller, guestId) =>
    reply(() => automationOf(guestId).connect()),
  );
  register(desktop, "quillmoor:browser-automation-release", (_caller, guestId, lease) =>
    reply(() => automationOf(guestId).release(requireLease(lease))),
  );
  register(desktop, "quillmoor:browser-automation-cancel", (_caller, guestId, lease, requestId) =>
    reply(() => automationOf(guestId).cancel(requireLease(lease), requireRequestId(requestId))),
  );
  register(desktop, "quillmoor:browser-automation-invoke", (_caller, guestId, lease, requestId, method, input) =>
    reply(() => {
      const automation = automationOf(guestId);
      const client = requireLease(lease);
      const request = requireRequestId(requestId);
      if (!isAutomationMethod(method) || !isRecord(input)) {
        throw failure("INVALID_ARGUMENT", "Invalid browser automation request");
      }
      return automation.invoke(client, request, method, input);
    }),
  );
}

async function reply(action: () => unknown): Promise<BrowserAutomationReply> {
  try {
    const value = await action();
    return value === undefined ? { ok: true } : { ok: true, value };
  } catch (error) {
    // An error would lose all but its message on the way.
    const { code, message, retryable, outcome } = asFailure(error, "BROWSER_ERROR", "Browser operation failed");
    return { ok: false, error: { code, message, retryable, outcome } };
  }
}

function requireLease(lease: unknown): string {
  if (!isIdentity(lease)) throw failure("INVALID_ARGUMENT", "Invalid browser automation client");
  return lease;
}

function requireRequestId(requestId: unknown): string {
  if (!isIdentity(requestId)) throw failure("INVALID_ARGUMENT", "Invalid browser automation request identity");
  return requestId;
}

function isIdentity(value: unknown): value is string {
  return typeof value === "string" && /^[a-zA-Z0-9-]{36}$/.test(value);
}
