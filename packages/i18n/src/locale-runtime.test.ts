/*
 * Takes LocaleRuntime through updates, with catalogs made on the spot, and checks what it
 * publishes and in which order. `watched` subscribes a listener that notes the phase and one
 * formatted text for each snapshot, so a single list shows which language was in force and how
 * often something was published. The snapshot from the constructor isn't in it, since the
 * subscription comes later. The remaining tests cover failing listeners, disposal and refused
 * catalog keys.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type LocaleCatalogEntry, LocaleRuntime } from "./locale-runtime.ts";

const running = {
  id: "running",
  defaultMessage: "{count, plural, one {# task is running} other {# tasks are running}}",
};
/**
 * Chinese plural rules know no category but `other`.
 */
const chinese = { running: "{count, plural, other {# 个任务}}" };

function catalog(locale: string, load: () => unknown): LocaleCatalogEntry {
  return { locale, label: locale, load };
}

/** A runtime with a Chinese catalog, and what its subscribers saw. */
function watched(load: () => unknown = () => chinese) {
  const errors: object[] = [];
  const runtime = new LocaleRuntime([catalog("zh-CN", load)], (error) => errors.push(error));
  const seen: string[] = [];
  // The runtime stores a snapshot before it calls its listeners, so this reads the new one.
  runtime.subscribe(() => {
    const { intl, phase } = runtime.getSnapshot();
    seen.push(`${phase}: ${intl.formatMessage(running, { count: 21 })}`);
  });
  return { runtime, seen, errors };
}

test("texts are English until their catalog is loaded, once", async () => {
  let loads = 0;
  const { runtime, seen, errors } = watched(() => {
    loads += 1;
    return chinese;
  });
  const done = runtime.update({ localeOverride: "zh-Hant-HK" });
  // Both spellings come to the same requested locale, so the second call gets the pending promise
  // and publishes nothing.
  assert.equal(runtime.update({ localeOverride: "zh_Hant_HK" }), done);
  await done;
  assert.deepEqual(seen, ["loading: 21 tasks are running", "ready: 21 个任务"]);
  await runtime.update({ localeOverride: "zh-CN" });
  // Switching the catalog off counts as another request, though the locale is the same.
  await runtime.update({ localeOverride: "zh-CN", enabled: false });
  // The entry at index 2, passed over here, is a "loading" one: a new request publishes it even
  // when the catalog is already there.
  assert.deepEqual(seen.slice(3), ["ready: 21 个任务", "ready: 21 tasks are running"]);
  assert.equal(loads, 1);
  assert.deepEqual(errors, []);
});

test("without a catalog the texts are English by English rules, and the locale stays", async () => {
  const { runtime, seen, errors } = watched();
  // In Russian 21 takes the singular.
  for (const locale of ["ru-RU", "ar"]) await runtime.update({ localeOverride: locale });
  // No catalog matches, so there is nothing to wait for and no "loading" comes first.
  assert.deepEqual(seen, ["ready: 21 tasks are running", "ready: 21 tasks are running"]);
  const { intl, direction, requestedLocale } = runtime.getSnapshot();
  assert.deepEqual([intl.locale, direction, requestedLocale], ["ar", "rtl", "ar"]);
  assert.deepEqual(errors, []);
});

test("a catalog that can't be loaded is tried again by the same update", async () => {
  // The first answer is an array and the second has a value that isn't text, so both are refused
  // as catalogs.
  const answers: unknown[] = [["no catalog"], { running: 7 }, chinese];
  const { runtime, seen, errors } = watched(() => answers.shift());
  // Two things must be forgotten after a failure for this to work: the last request, or the same
  // input would get the old promise, and the failed load, or `load` wouldn't be called again.
  for (let attempt = 0; attempt < 3; attempt += 1) await runtime.update({ localeOverride: "zh" });
  assert.deepEqual(
    seen.map((text) => text.split(":")[0]),
    ["loading", "error", "loading", "error", "loading", "ready"],
  );
  // Reported under the catalog's locale, not the requested "zh".
  assert.deepEqual(errors, Array(2).fill({ locale: "zh-CN", code: "CATALOG_LOAD_FAILED" }));
});

test("the newest update wins, whatever is loaded last", async () => {
  const { runtime, seen } = watched();
  // The second call comes before the Chinese load has ended and raises the generation, so that
  // load finds itself outdated and publishes nothing.
  await Promise.all([runtime.update({ localeOverride: "zh" }), runtime.update({ localeOverride: "en-GB" })]);
  assert.deepEqual(seen, ["loading: 21 tasks are running", "ready: 21 tasks are running"]);
});

test("a listener that fails stops neither the update nor the others", async (t) => {
  // The runtime prints a listener's error; the mock keeps it out of the test's output.
  t.mock.method(console, "error", () => {});
  const runtime = new LocaleRuntime([]);
  let calls = 0;
  runtime.subscribe(() => {
    throw new Error("no tray");
  });
  const end = runtime.subscribe(() => {
    calls += 1;
  });
  await runtime.update({ localeOverride: "de" });
  end();
  await runtime.update({ localeOverride: "fr" });
  // The update to "de" was counted; the one to "fr" came after the subscription had ended.
  assert.equal(calls, 1);
});

test("a disposed runtime publishes nothing and takes nothing", async () => {
  const { runtime, seen } = watched();
  const loading = runtime.update({ localeOverride: "zh" });
  runtime.dispose();
  // Resolves all the same: the load ends, sees that disposal raised the generation, and returns.
  await loading;
  assert.equal(seen.length, 1);
  assert.equal(runtime.getSnapshot().phase, "loading");
  await assert.rejects(runtime.update({}), { message: "Locale runtime is disposed" });
  assert.throws(() => runtime.subscribe(() => {}), { message: "Locale runtime is disposed" });
});

// One key twice, one not in canonical spelling, and one that is no locale.
for (const locales of [["zh-CN", "zh-CN"], ["zh_CN"], ["no locale"]]) {
  test(`catalogs can't be for ${locales.join(" and ")}`, () => {
    assert.throws(() => new LocaleRuntime(locales.map((locale) => catalog(locale, () => chinese))), {
      message: "Locale catalog keys must be unique canonical locales",
    });
  });
}
