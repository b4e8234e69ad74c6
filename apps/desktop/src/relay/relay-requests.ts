import { webUrl } from "@quillmoor/app-host-protocol/web-url";
import { MAX_DAEMON_FRAME_BYTES } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { register } from "../bridge/register.ts";
import { writtenLength } from "../bridge/written-length.ts";
import type { DesktopState } from "../desktop-state.ts";
import { PORTAL_URL } from "../product/identity.ts";
import { SLEEP_PROTECTION_MODES, writeRelaySleepProtectionMode } from "./relay-sleep.ts";
import { enrichRelayStatusWithSleepState, pollLocalRelayStatus } from "./relay-status.ts";

type Action = (desktop: DesktopState, payload: unknown, action: string) => unknown;

const openPortal: Action = async ({ runtime }) => {
  await runtime.openUrl(PORTAL_URL);
  return { ok: true };
};

const openHubOrigin: Action = async ({ runtime }, payload) => {
  const origin = isRecord(payload) ? payload.origin : undefined;
  if (typeof origin !== "string") throw invalidOrigin();
  // The parser itself says why a text is no address.
  await runtime.openUrl(hubUrl(new URL(origin).href).origin);
  return { ok: true };
};

const openClaimUrl: Action = async (desktop, payload) => {
  const result = await askDaemon(desktop, payload, "create-claim-url");
  // The daemon has it from outside, and the system opens any scheme.
  await desktop.runtime.openUrl(hubUrl(isRecord(result) ? result.claimUrl : undefined).href);
  return result;
};

const setSleepProtection: Action = async (desktop, payload) => {
  requireDaemon(desktop);
  const mode = SLEEP_PROTECTION_MODES.find((known) => isRecord(payload) && payload.mode === known);
  if (!mode) throw new Error("Invalid sleep protection mode");
  writeRelaySleepProtectionMode(desktop, mode);
  return forward(desktop, { ensureInvite: false }, "status");
};

/** The daemon does it, and its answer tells how remote control stands now. */
const forward: Action = async (desktop, payload, action) =>
  enrichRelayStatusWithSleepState(desktop, await askDaemon(desktop, payload, action));

const changeMachines: Action = async (desktop, payload, action) => {
  const result = await askDaemon(desktop, payload, action);
  void pollLocalRelayStatus(desktop);
  return result;
};

/** What the page may ask for. The daemon knows more actions than these. */
const ALLOWED_RELAY_ACTIONS: ReadonlyMap<unknown, Action> = new Map([
  ["status", forward],
  ["enable", forward],
  ["disable", forward],
  ["reset-identity", forward],
  ["pair-invite", forward],
  ["approve-device", forward],
  ["revoke-device", forward],
  ["create-share", forward],
  ["revoke-share", forward],
  ["refresh-routes", forward],
  ["set-device-name", forward],
  ["set-sleep-protection", setSleepProtection],
  ["create-claim-url", forward],
  ["open-claim-url", openClaimUrl],
  ["open-portal", openPortal],
  ["open-hub", openPortal],
  ["open-hub-origin", openHubOrigin],
  ["publish-thread-index", forward],
  ["hub-machines/list", forward],
  ["hub-machines/enroll", changeMachines],
  ["hub-machines/update-policy", changeMachines],
  ["hub-machines/remove", changeMachines],
]);

export function registerRelayRequests(desktop: DesktopState): void {
  register(desktop, "quillmoor:relay-invoke", (_caller, action, payload) => {
    const run = ALLOWED_RELAY_ACTIONS.get(action);
    if (!run) throw new Error("Invalid relay control action");
    return run(desktop, payload, action as string);
  });
}

function requireDaemon({ daemonManager }: DesktopState) {
  if (!daemonManager) throw new Error("Quillmoor Daemon is not available");
  return daemonManager;
}

const askDaemon: Action = (desktop, payload, action) => {
  const daemon = requireDaemon(desktop);
  if (writtenLength(payload) > MAX_DAEMON_FRAME_BYTES) throw new Error("This request is too long for the daemon");
  return daemon.requestRelay(action, payload);
};

/** An address that the browser may be sent to: over HTTPS, or on this machine. */
function hubUrl(text: unknown): URL {
  const url = webUrl(text);
  if (!url || (url.protocol === "http:" && url.hostname !== "127.0.0.1" && url.hostname !== "localhost")) {
    throw invalidOrigin();
  }
  return url;
}

function invalidOrigin(): Error {
  return new Error("Invalid Dudiv Ive origin");
}
