import { randomUUID } from "node:crypto";
import { type CAPABILITIES, type CdpAutomation, createCdpAutomation } from "@quillmoor/browser-cdp/automation";
import { failure } from "@quillmoor/browser-cdp/automation-errors";
import { createGuestCdpOwner, type GuestCdpOwner } from "@quillmoor/browser-cdp/channel/guest-cdp-owner";
import { type AutomationMethod, onlyLooks } from "@quillmoor/browser-cdp/requests";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";

const MAX_CLIENTS = 8;
const MAX_CALLS = 16;

/** The page's place in the browser. */
interface GuestDocument {
  /** Another number for each document that the page has shown. */
  generation(): number;
  /** Whether the browser still has this page. */
  isOwned(): boolean;
}

export interface BrowserAutomationLease {
  readonly lease: string;
  readonly capabilities: typeof CAPABILITIES;
}

interface BrowserAutomationClient {
  readonly generation: number;
  readonly ended: AbortController;
  /** The requests that are running. */
  readonly calls: Map<string, AbortController>;
}

interface Driver {
  readonly owner: GuestCdpOwner;
  readonly automation: CdpAutomation;
}

export function createGuestAutomation(guest: Page, document: GuestDocument): GuestAutomation {
  return new GuestAutomation(guest, document);
}

/** Lets several clients work in one page. What each may do there ends with the document that it came for. */
export class GuestAutomation {
  readonly #guest: Page;
  readonly #document: GuestDocument;
  readonly #clients = new Map<string, BrowserAutomationClient>();
  /** None before the first client comes. */
  #driver: Driver | null = null;
  #replacement: Promise<Driver> | null = null;
  /** Operations and clients that need the page awake: they overlap. */
  #awakeners = 0;
  /** What the page returns to after the last of them. */
  #throttling = true;
  #disposed = false;

  constructor(guest: Page, document: GuestDocument) {
    this.#guest = guest;
    this.#document = document;
  }

  async connect(): Promise<BrowserAutomationLease> {
    const generation = this.#document.generation();
    this.#admitClient(generation);
    const automation = await this.#prepareDriver();
    this.#admitClient(generation);
    const lease = randomUUID();
    this.#clients.set(lease, { generation, ended: new AbortController(), calls: new Map() });
    return { lease, capabilities: automation.capabilities };
  }

  async invoke(lease: string, requestId: string, method: AutomationMethod, input: object): Promise<unknown> {
    const client = this.#clients.get(lease);
    if (client === undefined || this.#driver === null) throw expired();
    const { generation, ended, calls } = client;
    if (calls.size >= MAX_CALLS || calls.has(requestId)) {
      throw failure("AUTOMATION_BUSY", "Browser automation request limit reached");
    }
    const validate = () => {
      this.#checkPage(generation);
      if (this.#clients.get(lease) !== client) throw expired();
      // While an agent only looks, the person may be busy elsewhere.
      if (!onlyLooks(method) && !this.#guest.focused) {
        throw failure("CONTROL_LOST", "Browser input focus changed");
      }
    };
    const cancelled = new AbortController();
    calls.set(requestId, cancelled);
    try {
      const signal = AbortSignal.any([ended.signal, cancelled.signal]);
      return await this.#driver.automation.invoke(method, input, { signal, validate });
    } finally {
      calls.delete(requestId);
    }
  }

  cancel(lease: string, requestId: string): void {
    this.#clients.get(lease)?.calls.get(requestId)?.abort();
  }

  release(lease: string): void {
    const client = this.#clients.get(lease);
    this.#clients.delete(lease);
    client?.ended.abort();
  }

  /** The page shows another document. */
  retireDocument(): void {
    for (const lease of [...this.#clients.keys()]) this.release(lease);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.retireDocument();
    this.#driver?.automation.dispose();
    void this.#driver?.owner.dispose();
  }

  #admitClient(generation: number): void {
    this.#checkPage(generation);
    if (this.#clients.size >= MAX_CLIENTS) throw failure("AUTOMATION_BUSY", "Too many browser automation clients");
  }

  #checkPage(generation: number): void {
    if (this.#disposed || this.#guest.destroyed || !this.#document.isOwned()) {
      throw failure("PAGE_CLOSED", "Browser page closed");
    }
    if (this.#document.generation() !== generation) throw failure("DOCUMENT_CHANGED", "Browser document changed");
  }

  /** A question of the page would keep it from answering the owner. Awake, it asks nobody. */
  async #prepareDriver(): Promise<CdpAutomation> {
    const release = this.#keepAwake();
    try {
      const { owner, automation } = await this.#drive();
      await owner.ready;
      return automation;
    } finally {
      release();
    }
  }

  /** Lets the page draw and its timers run, also where nobody sees it, until the function that this gives is called. */
  #keepAwake(): () => void {
    const guest = this.#guest;
    if (this.#awakeners++ === 0) {
      this.#throttling = guest.backgroundThrottling;
      guest.backgroundThrottling = false;
    }
    return () => {
      if (--this.#awakeners === 0 && !guest.destroyed) guest.backgroundThrottling = this.#throttling;
    };
  }

  /** What drives the page. After a crash, or with a new engine, it is made anew, once for all who ask meanwhile. */
  async #drive(): Promise<Driver> {
    if (this.#driver !== null && !this.#driver.owner.retired) return this.#driver;
    this.#replacement ??= this.#replaceDriver().finally(() => {
      this.#replacement = null;
    });
    return this.#replacement;
  }

  async #replaceDriver(): Promise<Driver> {
    this.#driver?.automation.dispose();
    await this.#driver?.owner.dispose();
    if (this.#disposed) throw failure("PAGE_CLOSED", "Browser page closed");
    this.#driver = this.#createDriver();
    return this.#driver;
  }

  #createDriver(): Driver {
    const guest = this.#guest;
    const owner = createGuestCdpOwner(guest, {
      // The page behaves as if it had the focus, as long as it is there.
      initializeTarget: (send) => send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    });
    const automation = createCdpAutomation({
      instanceId: randomUUID(),
      transport: owner,
      sessions: () => owner.targetSessions(),
      platform: process.platform,
      acquireDrawing: () => this.#keepAwake(),
    });
    return { owner, automation };
  }
}

function expired(): Error {
  return failure("DOCUMENT_CHANGED", "Browser automation client expired");
}
