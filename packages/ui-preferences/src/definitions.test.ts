import assert from "node:assert/strict";
import { test } from "node:test";
import { UI_PREFERENCE_KEYS, type UiPreferenceKey, uiPreferenceDefinitions } from "./definitions.ts";

test("each preference takes its own default", () => {
  for (const key of UI_PREFERENCE_KEYS) {
    const { defaultValue, parse } = uiPreferenceDefinitions[key];
    assert.deepEqual(parse(defaultValue), defaultValue, key);
  }
});

const icon = { icon: "star", color: "#AbCdEf", extra: 1 };
const model = { model: "m", effort: null };
const names = (count: number) => Array.from({ length: count }, (_, index) => `n${index}`);
const filled = (count: number, value: unknown) => Object.fromEntries(names(count).map((name) => [name, value]));

test("a preference comes back in its normal form", () => {
  for (const [key, value, parsed] of [
    ["chat.conversationAppearances", { a: icon }, { a: { icon: "star", color: "#abcdef" } }],
    ["sidebar.collaborationServers", { "": "server" }, { "": "server" }],
    ["shell.toolbarDocks", { main: ["files", "git"] }, { main: ["files", "git"] }],
    ["chat.agentAvailability", JSON.parse('{"__proto__": {"bot": true}}'), JSON.parse('{"__proto__": {"bot": true}}')],
    ["chat.modelSelections", { "": { ...model, other: 1 } }, { "": model }],
    ["chat.modelSelections", { a: { ...model, serviceTier: null } }, { a: { ...model, serviceTier: null } }],
    ["locale.override", "en-us", "en-US"],
    ["shell.navigationWidth", -1.5, -1.5],
    ["shell.rightPanelWidth", { ratio: 1, other: 1 }, { ratio: 1 }],
    [
      "updates.releasePreferences",
      { explicitChannel: "beta", dismissedVersion: 7, rolloutBucket: 100, other: 1 },
      { explicitChannel: "beta" },
    ],
  ] as [UiPreferenceKey, unknown, unknown][]) {
    assert.deepEqual(uiPreferenceDefinitions[key].parse(value), parsed, key);
  }
});

test("a value outside a preference's domain is none, however small the part that is wrong", () => {
  for (const [key, ...values] of [
    [
      "chat.conversationAppearances",
      [],
      { "": icon },
      { a: icon, b: { ...icon, color: "#abcde" } },
      filled(4097, icon),
    ],
    ["chat.conversationAppearances", { a: { ...icon, icon: "constructor" } }],
    ["sidebar.collaborationServers", { a: "" }, filled(1001, "s")],
    ["shell.toolbarDocks", { "": [] }, { a: ["x", "x"] }, { a: ["X"] }, { a: names(33) }, { a: new Array(1) }],
    ["chat.agentAvailability", { a: { "": true } }, { a: { b: 1 } }, { a: [] }],
    ["chat.modelSelections", { a: { model: "m" } }, { a: { ...model, serviceTier: " " } }],
    ["sidebar.scheduledCollapsed", 1, null],
    ["sidebar.serverFilter", { serverId: "" }],
    ["locale.override", "zh_CN", "no locale"],
    ["shell.lastVisibleNavigationDetent", "hidden"],
    ["shell.navigationWidth", "137", Number.POSITIVE_INFINITY],
    ["shell.rightPanelWidth", {}, { ratio: 1.1 }],
    ["updates.releasePreferences", []],
  ] as [UiPreferenceKey, ...unknown[]][]) {
    for (const value of values)
      assert.equal(uiPreferenceDefinitions[key].parse(value), null, `${key}: ${JSON.stringify(value)}`);
  }
});
