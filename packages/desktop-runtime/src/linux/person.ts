import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";

export function applicationDataDirectory(): string {
  const configured = process.env.XDG_CONFIG_HOME;
  return configured !== undefined && isAbsolute(configured) ? configured : join(homedir(), ".config");
}

/** As `Intl` writes them, the most wanted first. */
export function preferredLanguages(): string[] {
  const { LANGUAGE = "", LC_ALL = "", LC_MESSAGES = "", LANG = "" } = process.env;
  const languages = [...LANGUAGE.split(":"), LC_ALL, LC_MESSAGES, LANG].flatMap(languageOf);
  return [...new Set(languages)];
}

/** "de_DE.UTF-8@euro" is "de-DE"; "C" and "POSIX" are no languages. */
function languageOf(locale: string): string[] {
  const name = locale.replace(/[.@].*/, "").replace("_", "-");
  if (name === "C" || name === "POSIX") return [];
  try {
    return Intl.getCanonicalLocales(name || []);
  } catch {
    return [];
  }
}
