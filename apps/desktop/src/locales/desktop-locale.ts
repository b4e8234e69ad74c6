import { LocaleRuntime } from "@quillmoor/i18n/locale-runtime";

/** The texts that the desktop shows itself: English where they are shown, and Chinese from the one catalog. */
export function createDesktopLocaleRuntime(): LocaleRuntime {
  return new LocaleRuntime([
    {
      locale: "zh-CN",
      label: "简体中文",
      load: async () => (await import("./zh-CN.json", { with: { type: "json" } })).default,
    },
  ]);
}
