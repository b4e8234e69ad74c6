import { isText } from "@quillmoor/encoding/value-rules";
import type { Protocol } from "devtools-protocol";
import { failure } from "./automation-errors.ts";

type Modifier = "Alt" | "Control" | "Meta" | "Shift";

interface Key {
  code: string;
  windowsVirtualKeyCode: number;
  text?: string;
}

/** What a key chord such as "Control+Shift+k" means. */
export interface ParsedKey extends Key {
  /** In the order written. */
  held: Modifier[];
  /** The sum of their bits. */
  mask: number;
  key: string;
}

/** One key event of the page; fails when it can't be sent. */
type SendKey = (event: Protocol.Input.DispatchKeyEventRequest) => Promise<unknown>;

const MODIFIERS: Record<Modifier, Key & { bit: number }> = {
  Alt: { bit: 1, windowsVirtualKeyCode: 18, code: "AltLeft" },
  Control: { bit: 2, windowsVirtualKeyCode: 17, code: "ControlLeft" },
  Meta: { bit: 4, windowsVirtualKeyCode: 91, code: "MetaLeft" },
  Shift: { bit: 8, windowsVirtualKeyCode: 16, code: "ShiftLeft" },
};

const MODIFIER_NAMES = new Map<string, Modifier | "Mod">([
  ["Alt", "Alt"],
  ["Control", "Control"],
  ["Ctrl", "Control"],
  ["Meta", "Meta"],
  ["Cmd", "Meta"],
  ["Command", "Meta"],
  ["Shift", "Shift"],
  ["ControlOrMeta", "Mod"],
  ["Mod", "Mod"],
]);

const NAMED_KEYS = new Map<string, Key>([
  ["Enter", { code: "Enter", windowsVirtualKeyCode: 13, text: "\r" }],
  ["Tab", { code: "Tab", windowsVirtualKeyCode: 9, text: "\t" }],
  ["Escape", { code: "Escape", windowsVirtualKeyCode: 27 }],
  ["Backspace", { code: "Backspace", windowsVirtualKeyCode: 8 }],
  ["Delete", { code: "Delete", windowsVirtualKeyCode: 46 }],
  ["Space", { code: "Space", windowsVirtualKeyCode: 32, text: " " }],
  ["ArrowLeft", { code: "ArrowLeft", windowsVirtualKeyCode: 37 }],
  ["ArrowUp", { code: "ArrowUp", windowsVirtualKeyCode: 38 }],
  ["ArrowRight", { code: "ArrowRight", windowsVirtualKeyCode: 39 }],
  ["ArrowDown", { code: "ArrowDown", windowsVirtualKeyCode: 40 }],
  ["Home", { code: "Home", windowsVirtualKeyCode: 36 }],
  ["End", { code: "End", windowsVirtualKeyCode: 35 }],
  ["PageUp", { code: "PageUp", windowsVirtualKeyCode: 33 }],
  ["PageDown", { code: "PageDown", windowsVirtualKeyCode: 34 }],
]);

/** `platform` decides which key "Mod" is. */
export function parseKey(chord: unknown, platform: string): ParsedKey {
  if (!isText(chord, { max: 100, empty: true })) throw failure("INVALID_ARGUMENT", "Invalid browser key");
  const names = chord.split("+");
  const name = names.pop()!;
  const held = names.map((written) => {
    const modifier = MODIFIER_NAMES.get(written);
    return modifier === "Mod" ? (platform === "darwin" ? "Meta" : "Control") : modifier;
  });
  if (!areDistinct(held)) throw failure("INVALID_ARGUMENT", "Unsupported key modifier");
  const key = NAMED_KEYS.get(name) ?? characterKey(name);
  if (key === undefined) throw failure("INVALID_ARGUMENT", "Unsupported browser key");

  const { text, ...codes } = key;
  const character = name === "Space" ? " " : name;
  const shifted = held.includes("Shift");
  const types = text !== undefined && !held.some((modifier) => modifier !== "Shift");
  return {
    held,
    mask: held.reduce((mask, modifier) => mask + MODIFIERS[modifier].bit, 0),
    key: shifted && character.length === 1 ? character.toUpperCase() : character,
    ...codes,
    ...(types && { text: shifted ? text.toUpperCase() : text }),
  };
}

function areDistinct(held: (Modifier | undefined)[]): held is Modifier[] {
  return !held.includes(undefined) && new Set(held).size === held.length;
}

function characterKey(name: string): Key | undefined {
  const upper = name.toUpperCase();
  if (/^[a-zA-Z]$/.test(name)) return { code: `Key${upper}`, windowsVirtualKeyCode: upper.charCodeAt(0), text: name };
  if (/^[0-9]$/.test(name)) return { code: `Digit${name}`, windowsVirtualKeyCode: name.charCodeAt(0), text: name };
  return undefined;
}

/** Presses the keys of a chord with `send`. Each one that may be down is let go with `release`, whatever went wrong. */
export async function press(send: SendKey, release: SendKey, chord: string, platform: string): Promise<void> {
  const { held, mask, text, ...key } = parseKey(chord, platform);
  const releases: Protocol.Input.DispatchKeyEventRequest[] = [];
  const failures: unknown[] = [];
  let modifiers = 0;
  try {
    for (const name of held) {
      const { bit, ...codes } = MODIFIERS[name];
      releases.unshift({ type: "keyUp", key: name, ...codes, modifiers });
      modifiers += bit;
      await send({ type: "rawKeyDown", key: name, ...codes, modifiers });
    }
    releases.unshift({ type: "keyUp", ...key, modifiers: mask });
    await send({
      ...(text === undefined ? { type: "rawKeyDown" } : { type: "keyDown", text, unmodifiedText: text }),
      ...key,
      modifiers: mask,
    });
  } catch (error) {
    failures.push(error);
  }
  for (const event of releases) await release(event).catch((error: unknown) => failures.push(error));
  if (failures.length > 0) throw failures[0];
}
