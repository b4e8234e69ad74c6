import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import type { Tokens } from "marked";
import { isBlankFrom, type LineBlock } from "./paragraph-lines.ts";

interface VisualizationToken extends Tokens.Generic {
  type: "visualization";
  /** Of a page on the machine, absolute. */
  path: string;
  mode: "inline" | "wide";
  title: string;
}

const MARKER = "\uE200visualize\uE202";
const END = "\uE201";
const LONGEST = 16_384;
/** Two slashes would name another machine. */
const PAGE_PATH = /^(?:\/(?!\/)|[a-z]:[\\/])[^\0\r\n]*\.html?$/i;

/** A page that an assistant shows in the conversation, on a line of its own. */
export const visualizationTokenizer: LineBlock = {
  name: "visualization",
  level: "block",
  beginsIn: (text) => (line) => visualization(text.slice(line)) !== undefined,
  tokenizer: visualization,
};

function visualization(source: string): VisualizationToken | undefined {
  if (!source.startsWith(MARKER)) return undefined;
  const end = source.slice(0, LONGEST + 1).indexOf(END);
  if (end === -1 || !isBlankFrom(source, end + 1)) return undefined;
  const embed = parseEmbed(source.slice(MARKER.length, end));
  return embed && { type: "visualization", raw: source.slice(0, end + 1), ...embed };
}

function parseEmbed(text: string): Pick<VisualizationToken, "path" | "mode" | "title"> | undefined {
  let embed: unknown;
  try {
    embed = JSON.parse(text);
  } catch {
    // What isn't an embed is shown as it was written.
    return undefined;
  }
  if (!isRecord(embed)) return undefined;
  const { path, mode, title = "" } = embed;
  const valid =
    isText(path, { max: 8192 }) &&
    PAGE_PATH.test(path) &&
    (mode === undefined || mode === "wide") &&
    isText(title, { max: 250, empty: true });
  return valid ? { path, mode: mode ?? "inline", title } : undefined;
}
