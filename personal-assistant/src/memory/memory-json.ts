import { canonicalJson } from "@quillmoor/encoding/canonical-json";

/** How every JSON file of a memory is written. */
export function jsonText(value: unknown): string {
  return `${canonicalJson(value)}\n`;
}

export function parseMetadata(name: string, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`Malformed memory metadata: ${name}`);
  }
}
