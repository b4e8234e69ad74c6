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
  setWindowAppearance(appearance: { themeSource: "system"; resolvedTheme: "light" | "dark" }): void;
}

export interface RelayStatus {
  readonly enrolled: boolean;
  readonly daemonProcessId: number;
  readonly daemonStartedAt: number;
}

declare global {
  /** Missing where the page isn't opened by the desktop. */
  var quillmoorDesktop: DesktopBridge | undefined;
}
