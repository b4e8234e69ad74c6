import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";

/** What the page hears of a capture. */
export type SpeechEvent =
  | { type: "level"; level: number }
  | { type: "utterance"; utteranceId: string; sequence: number; phase: "partial" | "final"; text: string }
  | { type: "status"; phase: "starting" | "listening" | "transcribing"; onDevice?: boolean }
  | { type: "end" }
  | { type: "error"; code: string; message: string };

/** What names a capture, or an utterance in it. */
export function isSpeechId(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9-]{1,128}$/.test(value);
}

/** One line of the speech helper, or null when it is none that we know. */
export function parseSpeechHelperEvent(line: string): SpeechEvent | null {
  let event: unknown;
  try {
    event = JSON.parse(line);
  } catch {
    return null;
  }
  if (!isRecord(event)) return null;
  const { type, phase } = event;
  if (type === "level") {
    const { level } = event;
    return typeof level === "number" && level >= 0 && level <= 1 ? { type, level } : null;
  }
  if (type === "utterance") {
    const { utteranceId, sequence, text } = event;
    const valid = isSpeechId(utteranceId) && isWholeNumber(sequence, 1) && isText(text, { max: 100_000, empty: true });
    return valid && (phase === "partial" || phase === "final") ? { type, utteranceId, sequence, phase, text } : null;
  }
  if (type === "status") {
    if (phase !== "starting" && phase !== "listening" && phase !== "transcribing") return null;
    return { type, phase, ...(typeof event.onDevice === "boolean" && { onDevice: event.onDevice }) };
  }
  if (type === "end") return { type };
  if (type === "error") {
    const { code, message } = event;
    if (typeof code !== "string" || typeof message !== "string") return null;
    return { type, code: code.slice(0, 80), message: message.slice(0, 500) };
  }
  return null;
}
