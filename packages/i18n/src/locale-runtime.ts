import { createIntl, createIntlCache } from "@formatjs/intl";
import { isRecord } from "@quillmoor/encoding/value-rules";
import {
  canonicalizeLocale,
  DEFAULT_LOCALE,
  getLocaleTextDirection,
  isEnglishLocale,
  type LocaleUpdateInput,
  resolveBestLocale,
  resolveRequestedLocale,
} from "./locales.ts";

/** A text in English, and the id under which the catalogs translate it. Both are in ICU message syntax. */
export interface Message {
  readonly id: string;
  readonly defaultMessage: string;
}

interface MessageFormatter {
  readonly locale: string;
  formatMessage(message: Message, values?: Record<string, string | number>): string;
}

export interface LocaleSnapshot {
  readonly intl: MessageFormatter;
  readonly requestedLocale: string;
  readonly direction: "ltr" | "rtl";
  /** The texts are in English until a catalog is "ready", and after an "error". */
  readonly phase: "loading" | "ready" | "error";
}

/** Messages by their id. */
type MessageCatalog = Readonly<Record<string, string>>;

export interface LocaleCatalogEntry {
  readonly locale: string;
  /** The language's own name. */
  readonly label: string;
  load(): unknown;
}

type LocaleErrorReporter = (error: { readonly locale: string; readonly code: string }) => void;

const NO_MESSAGES: MessageCatalog = {};

/** Holds the texts' current language, loads its catalog and tells subscribers of each change. */
export class LocaleRuntime {
  readonly #catalogs: ReadonlyMap<string, LocaleCatalogEntry>;
  readonly #report: LocaleErrorReporter;
  readonly #formats = createIntlCache();
  readonly #listeners = new Set<() => void>();
  readonly #loads = new Map<string, Promise<MessageCatalog>>();
  #snapshot: LocaleSnapshot;
  /** What the last update asked for, and when that is done. */
  #last: { readonly identity: string; readonly done: Promise<void> } | undefined;
  /** Goes up with each update: the load of an older one publishes nothing. */
  #generation = 0;
  #disposed = false;

  constructor(catalogs: readonly LocaleCatalogEntry[], report: LocaleErrorReporter = () => {}) {
    this.#catalogs = new Map(catalogs.map((entry) => [entry.locale, entry]));
    if (
      this.#catalogs.size !== catalogs.length ||
      catalogs.some(({ locale }) => locale !== canonicalizeLocale(locale))
    ) {
      throw new Error("Locale catalog keys must be unique canonical locales");
    }
    this.#report = report;
    this.#snapshot = this.#makeSnapshot(DEFAULT_LOCALE, DEFAULT_LOCALE, NO_MESSAGES, "ready");
  }

  getSnapshot(): LocaleSnapshot {
    return this.#snapshot;
  }

  /** Returns what ends the subscription. */
  subscribe(listener: () => void): () => void {
    if (this.#disposed) throw disposedError();
    // Wrapped, so that a listener that subscribes twice is called twice.
    const subscription = () => listener();
    this.#listeners.add(subscription);
    return () => this.#listeners.delete(subscription);
  }

  /** Done when the snapshot for this input is final, with its catalog or without. */
  update(input: LocaleUpdateInput): Promise<void> {
    if (this.#disposed) return Promise.reject(disposedError());
    const requested = resolveRequestedLocale(input);
    const enabled = input.enabled !== false;
    const identity = `${enabled}:${requested}`;
    if (this.#last?.identity === identity) return this.#last.done;
    this.#generation += 1;
    const match = isEnglishLocale(requested) ? null : resolveBestLocale(requested, [...this.#catalogs.keys()]);
    const locale = match ?? requested;
    const catalog = enabled && match !== null ? this.#catalogs.get(match) : undefined;
    // The load begins after this step, so its snapshot comes behind the one published here.
    const done = catalog ? this.#showCatalog(catalog, requested, this.#generation) : Promise.resolve();
    this.#last = { identity, done };
    this.#publish(this.#makeSnapshot(locale, requested, NO_MESSAGES, catalog ? "loading" : "ready"));
    return done;
  }

  /** The last snapshot stays readable. */
  dispose(): void {
    this.#disposed = true;
    this.#generation += 1;
    this.#listeners.clear();
    this.#loads.clear();
  }

  async #showCatalog(catalog: LocaleCatalogEntry, requested: string, generation: number): Promise<void> {
    const { locale } = catalog;
    const messages = await this.#load(catalog).catch(() => null);
    if (generation !== this.#generation) return;
    if (messages) {
      this.#publish(this.#makeSnapshot(locale, requested, messages, "ready"));
      return;
    }
    // The same update tries again.
    this.#last = undefined;
    this.#report({ locale, code: "CATALOG_LOAD_FAILED" });
    this.#publish(this.#makeSnapshot(locale, requested, NO_MESSAGES, "error"));
  }

  #load({ locale, load }: LocaleCatalogEntry): Promise<MessageCatalog> {
    let loading = this.#loads.get(locale);
    if (!loading) {
      loading = Promise.resolve().then(load).then(parseCatalog);
      this.#loads.set(locale, loading);
      loading.catch(() => this.#loads.delete(locale));
    }
    return loading;
  }

  #makeSnapshot(
    locale: string,
    requestedLocale: string,
    messages: MessageCatalog,
    phase: LocaleSnapshot["phase"],
  ): LocaleSnapshot {
    const onError = ({ code }: { code: string }) => {
      // The English default serves.
      if (code !== "MISSING_TRANSLATION") this.#report({ locale, code });
    };
    const intl = createIntl({ locale, defaultLocale: DEFAULT_LOCALE, messages, onError }, this.#formats);
    return Object.freeze({ intl, requestedLocale, direction: getLocaleTextDirection(locale), phase });
  }

  #publish(snapshot: LocaleSnapshot): void {
    this.#snapshot = snapshot;
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch (error) {
        // Whoever waits for the update has no part in it.
        console.error(error);
      }
    }
  }
}

function parseCatalog(value: unknown): MessageCatalog {
  if (!isRecord(value) || !Object.values(value).every((text) => typeof text === "string")) {
    throw new Error("Invalid message catalog");
  }
  return Object.freeze(Object.fromEntries(Object.entries(value))) as MessageCatalog;
}

function disposedError(): Error {
  return new Error("Locale runtime is disposed");
}
