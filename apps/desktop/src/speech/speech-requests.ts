import { join, resolve } from "node:path";
import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";
import { refusal, register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";

const PREFERENCES_KEY = "preferences";

interface SpeechPreferences {
  readonly deviceId: string | null;
  readonly language: string | null;
}

/** To be called while the program loads: later its working directory is another. */
export function speechHelperPath(
  desktop: Pick<DesktopState, "packaged" | "resourcesDirectory" | "applicationDirectory">,
): string {
  const named = process.env.QUILLMOOR_NATIVE_SPEECH_HELPER;
  if (named !== undefined) return resolve(named);
  const root = desktop.packaged ? desktop.resourcesDirectory : join(desktop.applicationDirectory, "build");
  return join(root, "native/quillmoor-speech-helper");
}

export function registerSpeechRequests(desktop: DesktopState): void {
  const { speech } = desktop;
  const preferences = () => readPreferences(desktop);
  // What the person sees the application in, when there is no other choice.
  const applicationLocale = () => desktop.locale.getSnapshot().requestedLocale;

  register(desktop, "quillmoor:speech-preferences-read", preferences);
  register(desktop, "quillmoor:speech-preferences-write", (_caller, value) => {
    desktop.speechPreferences!.write(PREFERENCES_KEY, JSON.stringify(requirePreferences(value)));
  });

  register(desktop, "quillmoor:speech-probe", (_caller, asked) => {
    if (desktop.platform !== "darwin") throw refusal("quillmoor:speech-probe");
    const language = asked ?? preferences().language ?? applicationLocale();
    if (!isLanguage(language)) throw new TypeError("Invalid speech language");
    return speech.probe(language);
  });
  register(desktop, "quillmoor:speech-start", ({ page }, id, input) => {
    if (desktop.platform !== "darwin" || !isRecord(input)) throw refusal("quillmoor:speech-start");
    const stored = preferences();
    const options = {
      language: stored.language ?? input.language ?? applicationLocale(),
      deviceId: input.deviceId === undefined ? stored.deviceId : input.deviceId,
    };
    speech.start(page.id, id, options, (event) => page.send("quillmoor:speech-event", event));
  });
  register(desktop, "quillmoor:speech-stop", ({ page }, id) => speech.stop(page.id, id));
  register(desktop, "quillmoor:speech-cancel", ({ page }, id) => speech.cancel(page.id, id));
}

function readPreferences({ speechPreferences }: DesktopState): SpeechPreferences {
  const stored = speechPreferences!.read(PREFERENCES_KEY);
  return stored === null ? { deviceId: null, language: null } : requirePreferences(JSON.parse(stored));
}

function requirePreferences(value: unknown): SpeechPreferences {
  if (isRecord(value) && hasMembers(value, ["deviceId", "language"])) {
    const { deviceId, language } = value;
    const valid = deviceId === null || isText(deviceId, { max: 1024 });
    if (valid && (language === null || isLanguage(language))) return { deviceId, language };
  }
  throw new TypeError("Invalid speech preferences");
}

function isLanguage(value: unknown): value is string {
  return typeof value === "string" && /^[a-zA-Z]{2,3}([_-][a-zA-Z0-9]{2,8})*$/.test(value);
}
