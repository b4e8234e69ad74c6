/// <reference lib="esnext.intl" />

export const DEFAULT_LOCALE = "en-US";

/** Which region a language means when only the language is known. */
const languageDefaults: Readonly<Record<string, string>> = {
  es: "es-419",
  fr: "fr-FR",
  pt: "pt-BR",
  zh: "zh-CN",
};

const RIGHT_TO_LEFT_SCRIPTS = ["Arab", "Hebr", "Thaa", "Nkoo", "Adlm", "Syrc"];

export interface LocaleUpdateInput {
  /** What the person chose; empty for none. */
  readonly localeOverride?: string | null;
  readonly ideLocale?: string | null;
  readonly systemLocale?: string | null;
  /** Who decides without an override; "IDE" by default. */
  readonly localeSource?: "IDE" | "SYSTEM" | "FIRST_AVAILABLE";
  /** False shows the English defaults in every locale. */
  readonly enabled?: boolean;
}

/** The one spelling of a BCP 47 language tag; null for a text that is none. */
export function canonicalLanguageTag(text: string): string | null {
  try {
    return Intl.getCanonicalLocales(text)[0] ?? null;
  } catch {
    return null;
  }
}

/** Also takes the spelling of operating systems, as in "zh_CN". Null for anything that names no locale. */
export function canonicalizeLocale(value: unknown): string | null {
  if (typeof value !== "string" || value.length > 100) return null;
  return canonicalLanguageTag(value.trim().replaceAll("_", "-"));
}

/** What a page may choose as the application's language; null and "" choose none. */
export function requireDesktopLocale(value: unknown): string | null {
  if (value === null || value === "" || canonicalizeLocale(value)) return value as string | null;
  throw new TypeError("Invalid application locale");
}

export function isEnglishLocale(locale: string): boolean {
  return new Intl.Locale(locale).language === "en";
}

export function resolveRequestedLocale(input: LocaleUpdateInput): string {
  const override = canonicalizeLocale(input.localeOverride);
  if (override) return override;
  const ide = canonicalizeLocale(input.ideLocale);
  const system = canonicalizeLocale(input.systemLocale);
  if (input.localeSource === "SYSTEM") return system ?? DEFAULT_LOCALE;
  if (input.localeSource === "FIRST_AVAILABLE") {
    return [ide, system].find((locale) => locale !== null && !isEnglishLocale(locale)) ?? DEFAULT_LOCALE;
  }
  return ide ?? DEFAULT_LOCALE;
}

/** The supported locale whose texts serve a reader best, or null when none has the language. */
export function resolveBestLocale(requested: string, supported: readonly string[]): string | null {
  const wanted = parseLocale(requested);
  if (!wanted) return null;
  const exact = supported.find((locale) => canonicalizeLocale(locale) === wanted.toString());
  if (exact !== undefined) return exact;
  const region = wanted.region ?? wanted.maximize().region;
  const candidates = supported.filter((locale) => parseLocale(locale)?.language === wanted.language).sort();
  return (
    candidates.find((locale) => parseLocale(locale)?.region === region) ??
    candidates.find((locale) => locale === languageDefaults[wanted.language]) ??
    candidates[0] ??
    null
  );
}

export function getLocaleTextDirection(value: string): "ltr" | "rtl" {
  const locale = parseLocale(value) ?? new Intl.Locale(DEFAULT_LOCALE);
  // Not every engine tells it.
  const direction = locale.getTextInfo?.().direction;
  if (direction) return direction === "rtl" ? "rtl" : "ltr";
  return RIGHT_TO_LEFT_SCRIPTS.includes(locale.maximize().script ?? "") ? "rtl" : "ltr";
}

function parseLocale(value: string): Intl.Locale | null {
  const canonical = canonicalizeLocale(value);
  return canonical === null ? null : new Intl.Locale(canonical);
}
