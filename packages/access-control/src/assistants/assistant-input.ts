/*
 * Checks what callers send about assistants and turns it into typed values. Each check returns the
 * value to use, which may differ from the input, or throws a coded error: malformed input goes to
 * `invalidInput`, while `fail` is for refusals and conflicts.
 */
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { codedError, invalidInput, parameters } from "../ledger/fields.ts";
import type { AssistantEnvironment, AssistantModelSelection } from "./assistant-records.ts";

/**
 * The return type `never` lets callers write `?? fail()` and have the type narrowed afterwards.
 */
export function fail(code = "personal_assistant_denied", status = 403): never {
  throw codedError(code, status);
}

/** Ids, names and keys: something on one line. */
export function bounded(value: unknown): string {
  return isText(value, { max: 2048, controls: "no C0" }) ? value : invalidInput();
}

export function botName(value: unknown): string {
  // The length of 80 is measured after trimming, so surrounding spaces don't count, and a name of
  // spaces alone is left empty and refused.
  const name = bounded(value).trim();
  return isText(name, { max: 80 }) ? name : invalidInput();
}

export function botDuties(value: unknown): string {
  return isText(value, { max: 2000, empty: true, controls: "no C0 but tab, LF and CR" }) ? value : invalidInput();
}

export function environment(value: unknown): AssistantEnvironment {
  const { kind, backendId, templateId } = parameters(value, ["kind", "backendId", "templateId"]);
  if (kind === "local") {
    // The first call had to allow the sandbox's fields to learn the kind. This one allows `kind`
    // alone, so a local environment with a `backendId` is refused.
    parameters(value, ["kind"]);
    return { kind };
  }
  const valid =
    kind === "sandbox" &&
    typeof backendId === "string" &&
    /^[a-z0-9][a-z0-9-]{0,63}$/.test(backendId) &&
    typeof templateId === "string" &&
    /^[\w-]{1,128}$/.test(templateId);
  return valid ? { kind, backendId, templateId } : invalidInput();
}

export function modelSelection(value: unknown): AssistantModelSelection {
  const { providerId, modelId } = parameters(value, ["providerId", "modelId"]);
  return { providerId: bounded(providerId), modelId: bounded(modelId) };
}

/** Refuses a change that was decided on another revision than the stored one. */
export function expectRevision(stored: number, expected: unknown, conflict: string): void {
  // Tested first so that a missing or malformed revision is reported as bad input and not as a
  // conflict.
  if (!isWholeNumber(expected)) invalidInput();
  if (expected !== stored) fail(conflict, 409);
}
