import type { Bridge, Caller } from "@quillmoor/desktop-runtime/contract/bridge";
import type { Off } from "@quillmoor/desktop-runtime/contract/events";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { runAll } from "@quillmoor/worker-owner/close-all";
import type { PrivateStorage } from "../storage/private-storage.ts";

/** What a product extension can ask of the desktop. */
export interface DesktopProductPorts {
  readonly userDataDirectory: string;
  readonly privateStorage: PrivateStorage;
  openExternal(url: string): Promise<void>;
  /** Makes the main window if there is none. */
  showWindow(): Promise<void>;
  /** Makes this application the system's handler of "quillmoor://" links. */
  registerProtocol(): Promise<void>;
}

export interface DesktopProductSession {
  /** Null when the link is of no interest; else whether the desktop, just started for this link, can end again. */
  receiveUrl(url: string): Promise<boolean> | null;
  /** The page that the person was asked in is gone. */
  cancelInteractions(): void;
  dispose(): void | Promise<void>;
}

export type DesktopProductFactory = (
  ports: DesktopProductPorts & {
    /** Answers the product's own part of the page on a channel of its own. */
    handle(channel: string, handler: (...args: unknown[]) => unknown): void;
  },
) => DesktopProductSession;

/** The extension of this build: none. */
export const createDesktopProduct: DesktopProductFactory | null = null;

/** @param trusted whether a caller is the workbench page itself */
export async function activateDesktopProduct(
  factory: DesktopProductFactory | null,
  ports: DesktopProductPorts,
  bridge: Pick<Bridge, "handle">,
  trusted: (caller: Caller) => boolean,
): Promise<DesktopProductSession | null> {
  if (factory === null) return null;
  if (typeof factory !== "function") throw new TypeError("Invalid desktop product factory");
  const channels = new Map<string, Off>();
  let active = true;
  const handle = (channel: string, handler: (...args: unknown[]) => unknown) => {
    if (!active) throw new Error("Desktop product is disposed");
    if (channel === "" || channels.has(channel)) throw new Error("Invalid or duplicate desktop product handler");
    const off = bridge.handle(channel, (caller, ...args) => {
      if (!active || !trusted(caller)) throw new Error("Untrusted desktop product caller");
      return handler(...args);
    });
    channels.set(channel, off);
  };
  const end = (...first: (() => unknown)[]) => {
    active = false;
    return runAll([...first, ...channels.values()]);
  };

  let session: DesktopProductSession;
  try {
    session = factory({ ...ports, handle });
    if (!isSession(session)) throw new TypeError("Invalid desktop product session");
  } catch (error) {
    const failures = await end();
    throw failures.length === 0 ? error : new AggregateError([error, ...failures], "Desktop product activation failed");
  }
  return {
    receiveUrl: (url) => (active ? session.receiveUrl(url) : null),
    cancelInteractions: () => {
      if (active) session.cancelInteractions();
    },
    async dispose() {
      if (!active) return;
      const failures = await end(() => session.dispose());
      if (failures.length > 0) throw new AggregateError(failures, "Desktop product disposal failed");
    },
  };
}

function isSession(value: unknown): boolean {
  return (
    isRecord(value) &&
    [value.receiveUrl, value.cancelInteractions, value.dispose].every((member) => typeof member === "function")
  );
}
