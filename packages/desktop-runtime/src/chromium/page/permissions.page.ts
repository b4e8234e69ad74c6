/// <reference lib="dom" />
// Lets the desktop decide before the engine does. Runs in the page's own world, before the page's code.
import type { PermissionAsk } from "../../contract/partition.ts";
import { MAY_EVENT, PERMISSION_EVENT } from "../page-world/page-events.ts";

/** Null in a frame of another site, which can't ask in the page's name. */
const page = ownPage();

if (page !== null) {
  askForMedia();
  askForPosition();
  askForNotifications();
  askForCopies();
}

function ownPage(): Window | null {
  try {
    return top!.document === null ? null : top;
  } catch {
    return null;
  }
}

/** Done when the desktop has decided. The real call then succeeds, or the engine refuses it. */
function decided(permission: string, mediaTypes?: PermissionAsk["mediaTypes"]): Promise<void> {
  return new Promise((resolve) => {
    const id = crypto.randomUUID?.() ?? String(Math.random());
    const listen = (event: Event) => {
      if ((event as MessageEvent<string>).data !== id) return;
      page!.removeEventListener(MAY_EVENT, listen);
      resolve();
    };
    page!.addEventListener(MAY_EVENT, listen);
    const data = `${id} ${JSON.stringify({ permission, mediaTypes })}`;
    page!.dispatchEvent(new MessageEvent(PERMISSION_EVENT, { data }));
  });
}

function askForMedia(): void {
  // Absent from pages that came over an insecure line.
  if (typeof MediaDevices === "undefined") return;
  const { getUserMedia } = MediaDevices.prototype;
  MediaDevices.prototype.getUserMedia = async function (constraints) {
    const mediaTypes = (["audio", "video"] as const).filter((type) => constraints?.[type]);
    if (mediaTypes.length > 0) await decided("media", mediaTypes);
    return getUserMedia.call(this, constraints);
  };
}

function askForPosition(): void {
  const { getCurrentPosition, watchPosition, clearWatch } = Geolocation.prototype;
  /** The engine's own numbers of the watches, by those that the page has. */
  const watches = new Map<number, number | null>();
  let lastWatch = 0;
  Geolocation.prototype.getCurrentPosition = function (...args) {
    void decided("geolocation").then(() => getCurrentPosition.apply(this, args));
  };
  Geolocation.prototype.watchPosition = function (...args) {
    const id = ++lastWatch;
    watches.set(id, null);
    void decided("geolocation").then(() => {
      if (watches.has(id)) watches.set(id, watchPosition.apply(this, args));
    });
    return id;
  };
  Geolocation.prototype.clearWatch = function (id) {
    const watch = watches.get(id);
    watches.delete(id);
    if (watch != null) clearWatch.call(this, watch);
  };
}

function askForNotifications(): void {
  if (typeof Notification === "undefined") return;
  const { requestPermission } = Notification;
  Notification.requestPermission = async (answer) => {
    await decided("notifications");
    return requestPermission.call(Notification, answer);
  };
}

function askForCopies(): void {
  if (typeof Clipboard === "undefined") return;
  const { write, writeText } = Clipboard.prototype;
  Clipboard.prototype.write = async function (data) {
    await decided("clipboard-sanitized-write");
    await write.call(this, data);
  };
  Clipboard.prototype.writeText = async function (data) {
    await decided("clipboard-sanitized-write");
    await writeText.call(this, data);
  };
}
