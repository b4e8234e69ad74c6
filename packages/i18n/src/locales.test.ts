/*
 * Pins how a locale is requested, matched to a supported one and read for its direction. The rows
 * of the first table each become a test of their own, while the later tests loop over their
 * inputs. All work on plain values and share no state, except that the direction test replaces a
 * method of the engine until it ends.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getLocaleTextDirection, requireDesktopLocale, resolveBestLocale, resolveRequestedLocale } from "./locales.ts";

// The length counts before trimming: "de-" with 98 spaces has 101 characters, over the limit of
// 100, so the IDE's locale is taken.
for (const [why, input, requested] of [
  ["the choice of the person comes first", { localeOverride: " zh_CN ", ideLocale: "de" }, "zh-CN"],
  ["a blank choice is none", { localeOverride: " ", ideLocale: "de" }, "de"],
  ["nor is one that is too long", { localeOverride: `de-${" ".repeat(98)}`, ideLocale: "fr" }, "fr"],
  ["the system counts only where it is asked", { systemLocale: "de" }, "en-US"],
  ["as here", { localeSource: "SYSTEM", ideLocale: "fr", systemLocale: "zh-hans-cn" }, "zh-Hans-CN"],
  [
    "the first that isn't English",
    { localeSource: "FIRST_AVAILABLE", ideLocale: "en-GB", systemLocale: "de-DE" },
    "de-DE",
  ],
  ["both English", { localeSource: "FIRST_AVAILABLE", ideLocale: "en-GB", systemLocale: "en-AU" }, "en-US"],
] as const) {
  test(`the requested locale: ${why}`, () => assert.equal(resolveRequestedLocale(input), requested));
}

test("a reader gets the supported locale that is closest", () => {
  const supported = ["pt-PT", "zh-TW", "zh-CN", "pt-BR", "es-MX", "es-419", "de_AT"];
  // For "es-AR" no candidate has the region AR, so the default "es-419" wins. "de" stands for the
  // region DE, which none has either, and gets the only German candidate, spelled "de_AT" as the
  // list has it.
  for (const [requested, best] of [
    ["zh_cn", "zh-CN"],
    ["zh-Hant", "zh-TW"],
    ["zh-Hans", "zh-CN"],
    ["zh-Hant-HK", "zh-CN"],
    ["pt-AO", "pt-BR"],
    ["es-MX", "es-MX"],
    ["es-AR", "es-419"],
    ["de", "de_AT"],
    ["fr-CA", null],
    ["no locale", null],
  ] as const) {
    assert.equal(resolveBestLocale(requested, supported), best, requested);
  }
});

test("texts run from right to left in some scripts, whether the engine tells it or not", (t) => {
  const locales = ["ar", "he-IL", "fa", "en-US", "zh-CN", "pa-Arab", "no locale"];
  const expected = ["ar", "he-IL", "fa", "pa-Arab"];
  const found = () => locales.filter((locale) => getLocaleTextDirection(locale) === "rtl");
  assert.deepEqual(found(), expected);
  // An answer without a direction forces the fallback to the list of scripts, which must find the
  // same locales.
  t.mock.method(Intl.Locale.prototype as unknown as { getTextInfo(): object }, "getTextInfo", () => ({}));
  assert.deepEqual(found(), expected);
});

test("a page chooses a locale or none", () => {
  // An accepted value comes back as it was spelled: "zh_CN" doesn't become "zh-CN".
  for (const value of [null, "", "zh_CN", "en-us"]) assert.equal(requireDesktopLocale(value), value);
  for (const value of [undefined, " ", "not a locale", 7, `a${"b".repeat(100)}`]) {
    assert.throws(() => requireDesktopLocale(value), { message: "Invalid application locale" });
  }
});
