import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { Shown } from "@quillmoor/desktop-runtime/testing/shown";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { DesktopState } from "../desktop-state.ts";
import { createDesktopLocaleRuntime } from "../locales/desktop-locale.ts";
import { openFilePrivateStorage } from "../storage/private-storage.ts";
import { NativeSpeechManager } from "./native-speech-manager.ts";
import { registerSpeechRequests } from "./speech-requests.ts";

const ORIGIN = "http://127.0.0.1:4000";
const directory = temporaryDirectory({ after });
const helper = join(directory, "helper");
const program = fileURLToPath(import.meta.resolve("@quillmoor/stand-ins/speech-helper"));
// The shell answers a probe: on a busy machine Node may take longer to start than a probe may last.
writeFileSync(
  helper,
  `#!/bin/sh
[ "$1" != --probe ] || exec echo '{"supported":true,"supportsOnDeviceRecognition":false,"devices":[],"language":"'"$2"'"}'
exec "${process.execPath}" "${program}" "$@"
`,
  { mode: 0o700 },
);

async function openSpeech(context: TestContext, { platform = "darwin" as "darwin" | "linux", program = helper } = {}) {
  const runtime = new FakeRuntime({ platform });
  const desktop = new DesktopState(runtime, {
    platform,
    speech: new NativeSpeechManager(program),
    speechPreferences: await openFilePrivateStorage(mkdtempSync(join(directory, "storage-"))),
    locale: createDesktopLocaleRuntime(),
    rendererOrigin: ORIGIN,
  });
  registerSpeechRequests(desktop);
  const page = await runtime.openPage(`${ORIGIN}/`);
  desktop.mainPage = page;
  context.after(async () => {
    await desktop.speech.close();
    await desktop.speechPreferences?.flush();
  });

  const heard = new Shown<unknown>();
  page.side.on("quillmoor:speech-event", (event) => heard.add(event));
  return {
    desktop,
    page,
    heard,
    ask: (name: string, ...args: unknown[]) => page.side.invoke(`quillmoor:speech-${name}`, ...args),
  };
}

const listening = { sessionId: "1", type: "status", phase: "listening" };
const broken = { sessionId: "1", type: "error", code: "unknown", message: "原生语音组件意外退出，请重试" };
const busy = { message: "Microphone is busy in another input session" };

test("the page hears what was said, and the microphone is free once the helper is gone", async (t) => {
  const { heard, ask } = await openSpeech(t);
  await ask("preferences-write", { deviceId: null, language: "de-DE" });
  await ask("start", "1", { language: "fr" });
  assert.deepEqual(await heard.next(), listening);
  assert.deepEqual([await ask("stop", "2"), await ask("stop", "1"), await ask("stop", "1")], [false, true, false]);
  const said = { sessionId: "1", type: "utterance", utteranceId: "1", sequence: 1, phase: "final", text: "de-DE" };
  assert.deepEqual([await heard.next(), await heard.next()], [said, { sessionId: "1", type: "end" }]);
  await assert.rejects(ask("start", "2", {}), busy);
  await ask("cancel", "1");
  await ask("start", "2", {});
  assert.deepEqual(await heard.next(), { ...listening, sessionId: "2" });
});

for (const [why, deviceId] of [
  ["says something unknown", '{"type":"level","level":1.5}'],
  ["never ends its line", "endless"],
  ["isn't there", null],
] as const) {
  test(`the page hears of one failure when the helper ${why}`, async (t) => {
    const { heard, ask } = await openSpeech(t, deviceId === null ? { program: join(directory, "missing") } : {});
    await ask("start", "1", { deviceId });
    if (deviceId !== null) await heard.next();
    assert.deepEqual(await heard.next(), broken);
    await ask("cancel", "1");
    await ask("start", "2", {});
    assert.equal(heard.all.filter((event) => (event as typeof broken).sessionId === "1").at(-1), heard.all.at(-1));
  });
}

test("a helper that doesn't finish is ended after 12 s, and killed soon after", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { heard, ask } = await openSpeech(t);
  await ask("start", "1", { deviceId: "deaf" });
  await heard.next();
  await ask("stop", "1");
  t.mock.timers.tick(12_000);
  assert.deepEqual(await heard.next(), {
    sessionId: "1",
    type: "error",
    code: "network",
    message: "系统语音识别未能及时完成，请重试",
  });
  await assert.rejects(ask("start", "2", {}), busy);
  t.mock.timers.tick(1500);
  await ask("cancel", "1");
  await ask("start", "2", {});
});

test("the microphone is free once the helper is gone, also when something that it started isn't", async (t) => {
  const [program, started] = [join(directory, "starter"), join(directory, "started")];
  writeFileSync(program, `#!/bin/sh\nsleep 3600 &\necho $! >"${started}"\nexec "${helper}"\n`, { mode: 0o700 });
  t.after(() => process.kill(Number(readFileSync(started, "utf8"))));
  const { heard, ask } = await openSpeech(t, { program });
  await ask("start", "1", {});
  await heard.next();
  await ask("cancel", "1");
});

test("a page that goes away hears nothing more, and takes its capture with it", async (t) => {
  const { desktop, page, heard, ask } = await openSpeech(t);
  await ask("start", "1", {});
  await heard.next();
  await desktop.speech.releaseOwner(page.id + 1);
  await assert.rejects(ask("start", "2", {}), busy);
  await desktop.speech.releaseOwner(page.id);
  assert.deepEqual(heard.all, [listening]);
  await desktop.speech.close();
  await assert.rejects(ask("start", "2", {}), { message: "Native speech is closing" });
});

test("a probe describes the page's language, else the stored one, else the application's", async (t) => {
  const { ask } = await openSpeech(t);
  const probed = async (...args: unknown[]) => ((await ask("probe", ...args)) as { language: string }).language;
  assert.equal(await probed(), "en-US");
  await ask("preferences-write", { deviceId: null, language: "de" });
  assert.deepEqual([await probed(), await probed("zh-Hans-CN")], ["de", "zh-Hans-CN"]);
  await assert.rejects(ask("probe", "--help"), { message: "Invalid speech language" });
});

for (const [message, id, input] of [
  ["Unsupported speech caller", "1", null],
  ["Invalid speech session", "a_b", {}],
  ["Invalid speech session", "a".repeat(129), {}],
  ["Invalid speech language", "1", { language: 7 }],
  ["Invalid microphone", "1", { deviceId: "a".repeat(1025) }],
] as const) {
  test(`no capture "${id.slice(0, 3)}" starts with ${JSON.stringify(input)?.slice(0, 20)}: ${message}`, async (t) => {
    await assert.rejects((await openSpeech(t)).ask("start", id, input), { message });
  });
}

test("preferences are stored whole or not at all", async (t) => {
  const { ask } = await openSpeech(t);
  const none = { deviceId: null, language: null };
  assert.deepEqual(await ask("preferences-read"), none);
  for (const value of [
    null,
    { deviceId: null },
    { ...none, deviceId: "" },
    { ...none, language: "english" },
    { ...none, volume: 1 },
  ]) {
    await assert.rejects(ask("preferences-write", value), { message: "Invalid speech preferences" });
  }
  const chosen = { deviceId: "usb", language: "pt_BR" };
  await ask("preferences-write", chosen);
  assert.deepEqual(await ask("preferences-read"), chosen);
});

test("only macOS has a speech helper", async (t) => {
  const { ask } = await openSpeech(t, { platform: "linux" });
  const unsupported = { message: "Unsupported speech caller" };
  await assert.rejects(ask("probe"), unsupported);
  await assert.rejects(ask("start", "1", {}), unsupported);
  assert.equal(await ask("stop", "1"), false);
});
