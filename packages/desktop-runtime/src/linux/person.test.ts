import assert from "node:assert/strict";
import { test } from "node:test";
import { applicationDataDirectory, preferredLanguages } from "./person.ts";

for (const [environment, expected] of [
  [{ LANGUAGE: "de_AT:de:en", LANG: "de_DE.UTF-8" }, ["de-AT", "de", "en", "de-DE"]],
  [{ LC_ALL: "zh_CN.UTF-8", LC_MESSAGES: "fr_FR", LANG: "sr_RS@latin" }, ["zh-CN", "fr-FR", "sr-RS"]],
  [{ LC_ALL: "C.UTF-8", LANG: "POSIX", LANGUAGE: "::not a language" }, []],
] as const) {
  test(`${JSON.stringify(environment)} asks for ${expected.join(", ") || "no language"}`, (t) => {
    const kept = { ...process.env };
    t.after(() => Object.assign(process.env, kept));
    for (const name of ["LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"]) delete process.env[name];
    Object.assign(process.env, environment);
    assert.deepEqual(preferredLanguages(), expected);
  });
}

test("application data lies where the person has it, unless that place is relative", (t) => {
  const { XDG_CONFIG_HOME, HOME } = process.env;
  t.after(() => Object.assign(process.env, { HOME }, XDG_CONFIG_HOME && { XDG_CONFIG_HOME }));
  process.env.HOME = "/home/ada";
  process.env.XDG_CONFIG_HOME = "/data/config";
  assert.equal(applicationDataDirectory(), "/data/config");
  process.env.XDG_CONFIG_HOME = "config";
  assert.equal(applicationDataDirectory(), "/home/ada/.config");
  delete process.env.XDG_CONFIG_HOME;
});
