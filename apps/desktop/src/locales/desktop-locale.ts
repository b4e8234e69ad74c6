import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import { LocaleRuntime } from "@quillmoor/i18n/locale-runtime";
import { requireDesktopLocale } from "@quillmoor/i18n/locales";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";

/**
 * The texts that the desktop shows itself: English where they are shown, and Chinese from the one catalog. Those around
 * web pages are in `chromium/guest/guest-questions.ts` and `chromium/page-world/guest-element/guests.ts` of the desktop runtime.
 */
export function createDesktopLocaleRuntime(): LocaleRuntime {
  return new LocaleRuntime([
    {
      locale: "zh-CN",
      label: "简体中文",
      load: async () => (await import("./zh-CN.json", { with: { type: "json" } })).default,
    },
  ]);
}

/** Done when the texts are in the language that the person chose, or else in the system's. */
export function applyStoredLocale(desktop: DesktopState): Promise<void> {
  return desktop.locale.update({
    localeOverride: storedOverride(desktop),
    localeSource: "SYSTEM",
    systemLocale: systemLocale(desktop.runtime),
  });
}

export function registerLocaleRequests(desktop: DesktopState): void {
  register(desktop, "quillmoor:system-locale", () => systemLocale(desktop.runtime));
  register(desktop, "quillmoor:application-locale", (_caller, locale) =>
    desktop.locale.update({ localeOverride: requireDesktopLocale(locale) }),
  );
}

function storedOverride({ uiPreferences }: DesktopState): string | null {
  try {
    const override: unknown = JSON.parse(uiPreferences?.load("locale.override")?.valueJson ?? '""');
    return typeof override === "string" ? override : null;
  } catch {
    // Whatever is wrong with the preference, the system's language serves.
    return null;
  }
}

function systemLocale(runtime: DesktopRuntime): string {
  return runtime.preferredLanguages()[0] ?? new Intl.DateTimeFormat().resolvedOptions().locale;
}
