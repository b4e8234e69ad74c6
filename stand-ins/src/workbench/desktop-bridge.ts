import type { AutomationOutcome } from "@quillmoor/browser-cdp/automation-errors";
import type { AutomationMethod } from "@quillmoor/browser-cdp/requests";

/** What this page asks of the desktop. */
export interface DesktopBridge {
  readonly kind: string;
  readonly versions: Readonly<Record<string, string>>;
  readonly locale: {
    getSystemLocale(): Promise<string>;
    setApplicationLocale(locale: string): Promise<void>;
  };
  readonly uiPreferences: {
    load(key: string): Promise<{ readonly revision: number; readonly valueJson: string } | null>;
    compareAndSet(key: string, expectedRevision: number, valueJson: string): Promise<{ readonly outcome: string }>;
  };
  readonly clientResources: {
    read(key: ClientResourceKey): Promise<{ readonly revision: number; readonly value: string } | null>;
    compareAndSet(
      key: ClientResourceKey,
      revision: number,
      record: { readonly version: 1; readonly savedAt: number; readonly value: string },
    ): Promise<boolean>;
  };
  readonly relay: {
    invoke(action: "status"): Promise<RelayStatus>;
    consumePairUrls(): Promise<string[]>;
    onPairUrl(listener: (url: string) => void): () => void;
    consumeHubEnrollUrls(): Promise<string[]>;
    onHubEnrollUrl(listener: (url: string) => void): () => void;
  };
  readonly navigation: {
    consumePendingSettings(): Promise<string | null>;
    onOpenSettings(listener: (section: string) => void): () => void;
  };
  readonly browserState: {
    read(): Promise<Readonly<Record<string, string>>>;
    write(key: string, value: string): Promise<void>;
  };
  readonly browser: {
    connectAutomation(guestId: number): Promise<BrowserAutomationReply>;
    invokeAutomation(
      guestId: number,
      lease: string,
      requestId: string,
      method: AutomationMethod,
      input: object,
    ): Promise<BrowserAutomationReply>;
    releaseAutomation(guestId: number, lease: string): Promise<BrowserAutomationReply>;
    siteSettings(guestId: number, action: "permissions" | "clear-data"): Promise<{ readonly changed: boolean }>;
    clearClosedData(): Promise<{ readonly cleared: number }>;
    onNewWindow(listener: (request: { readonly url: string; readonly background: boolean }) => void): () => void;
  };
  setWindowAppearance(appearance: { themeSource: "system"; resolvedTheme: "light" | "dark" }): void;
}

interface ClientResourceKey {
  readonly namespace: string;
  readonly name: string;
  readonly id: string;
  readonly authority: "local";
}

export interface RelayStatus {
  readonly enrolled: boolean;
  readonly daemonProcessId: number;
  readonly daemonStartedAt: number;
}

export type BrowserAutomationReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly error: { readonly message: string; readonly outcome: AutomationOutcome } };

declare global {
  /** Missing where the page isn't opened by the desktop. */
  var quillmoorDesktop: DesktopBridge | undefined;
}
