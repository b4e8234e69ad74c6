import { isRecord, isText, isWholeNumber, type TextRule } from "@quillmoor/encoding/value-rules";
import { canonicalLanguageTag } from "@quillmoor/i18n/locales";

export interface UiPreferenceDefinition<Key extends string = string, Value = unknown> {
  readonly key: Key;
  /** One value for each installation of the desktop, kept in its profile. */
  readonly scope: "installation";
  /** Stands for a preference that was never written. */
  readonly defaultValue: Value;
  /** Null for a value that the preference can't have. */
  readonly parse: (value: unknown) => Value | null;
}

type Parse<Value> = (value: unknown) => Value | null;

const conversationIconNames = [
  "chat",
  "folder",
  "chart",
  "book",
  "code",
  "terminal",
  "pencil",
  "palette",
  "globe",
  "target",
  "briefcase",
  "calendar",
  "lightning",
  "brain",
  "people",
  "tool",
  "image",
  "star",
] as const;

const conversationColorNames = ["default", "red", "orange", "yellow", "green", "blue", "purple", "pink"] as const;

const ANY_NAME: TextRule = { max: Number.POSITIVE_INFINITY, empty: true };
const NAME: TextRule = { max: Number.POSITIVE_INFINITY };

const booleanValue: Parse<boolean> = (value) => (typeof value === "boolean" ? value : null);
const widthValue: Parse<number> = (value) => (Number.isFinite(value) ? (value as number) : null);
const detentValue = oneOf("expanded", "compact", "hidden");
const visibleDetentValue = oneOf("expanded", "compact");

/** Everything that the workbench remembers of its looks and choices. */
export const uiPreferenceDefinitions = byKey(
  define("chat.conversationAppearances", {}, parseConversationAppearances),
  define("sidebar.collaborationServers", {}, mapOf(textOf({ max: 256 }), { max: 4096, empty: true }, 1000)),
  define("shell.toolbarDocks", {}, mapOf(parseDock, { max: 2048 }, 256)),
  define("chat.agentAvailability", {}, mapOf(mapOf(booleanValue, NAME), NAME)),
  define("chat.modelSelections", {}, mapOf(parseModelSelection, ANY_NAME)),
  define("sidebar.scheduledCollapsed", true, booleanValue),
  define("sidebar.serverFilter", { serverId: "", label: "" }, parseServerFilter),
  define("interface.touchFriendly", "auto", oneOf("auto", "on", "off")),
  define("interface.keyboardClearance", false, booleanValue),
  define("chat.turnNotifications", false, booleanValue),
  define("voice.inputProvider", "auto", oneOf("auto", "system", "morvane")),
  define("chat.defaultFollowUpAction", "queue", oneOf("steer", "queue")),
  define("chat.openPagesInRightPanel", true, booleanValue),
  define("locale.override", "", parseLocaleOverride),
  define("shell.applicationsPinned", false, booleanValue),
  define("shell.accountPinned", false, booleanValue),
  define("shell.navigationDetent", "expanded", detentValue),
  define("shell.lastVisibleNavigationDetent", "expanded", visibleDetentValue),
  define("shell.navigationWidth", 137, widthValue),
  define("shell.rightPanelWidth", { ratio: null }, parsePanelWidth),
  define("shell.contextSidebarWidth", 240, widthValue),
  define("updates.releasePreferences", {}, parseReleasePreferences),
);

export type UiPreferenceKey = keyof typeof uiPreferenceDefinitions;

export const UI_PREFERENCE_KEYS = Object.freeze(Object.keys(uiPreferenceDefinitions)) as readonly UiPreferenceKey[];

function define<const Key extends string, Value>(
  key: Key,
  defaultValue: NoInfer<Value>,
  parse: Parse<Value>,
): UiPreferenceDefinition<Key, Value> {
  return { key, scope: "installation", defaultValue, parse };
}

function byKey<const Definitions extends readonly UiPreferenceDefinition[]>(...definitions: Definitions) {
  return Object.fromEntries(definitions.map((definition) => [definition.key, definition])) as {
    readonly [Definition in Definitions[number] as Definition["key"]]: Definition;
  };
}

function oneOf<const Text extends string>(...texts: Text[]): Parse<Text> {
  return (value) => texts.find((text) => text === value) ?? null;
}

function textOf(rule: TextRule): Parse<string> {
  return (value) => (isText(value, rule) ? value : null);
}

/** An object whose member names and values all pass; one that doesn't makes the whole null. */
function mapOf<Member>(parse: Parse<Member>, name: TextRule, max = Number.POSITIVE_INFINITY) {
  return (value: unknown): Record<string, Member> | null => {
    if (!isRecord(value)) return null;
    const entries = Object.entries(value);
    if (entries.length > max) return null;
    const parsed: [string, Member][] = [];
    for (const [key, unparsed] of entries) {
      const member = isText(key, name) ? parse(unparsed) : null;
      if (member === null) return null;
      parsed.push([key, member]);
    }
    return Object.fromEntries(parsed);
  };
}

/** How a conversation stands in the sidebar. */
interface ConversationAppearance {
  readonly icon: (typeof conversationIconNames)[number];
  /** One of the named colours, or "#" and six hexadecimal digits. */
  readonly color: string;
}

function parseConversationAppearances(value: unknown): Record<string, ConversationAppearance> | null {
  return mapOf(parseConversationAppearance, { max: 4096 }, 4096)(value);
}

function parseConversationAppearance(value: unknown): ConversationAppearance | null {
  if (!isRecord(value)) return null;
  const icon = conversationIconNames.find((name) => name === value.icon);
  const color = parseConversationColor(value.color);
  return icon && color ? { icon, color } : null;
}

function parseConversationColor(value: unknown): string | null {
  if (typeof value !== "string") return null;
  if (/^#[0-9a-f]{6}$/i.test(value)) return value.toLowerCase();
  return conversationColorNames.find((name) => name === value) ?? null;
}

/** The panels that stand in one toolbar, in their order. */
function parseDock(value: unknown): string[] | null {
  if (!Array.isArray(value) || value.length > 32 || new Set(value).size !== value.length) return null;
  const panels: string[] = [];
  for (const panel of value) {
    if (typeof panel !== "string" || !/^[a-z][a-z0-9-]{0,63}$/.test(panel)) return null;
    panels.push(panel);
  }
  return panels;
}

export interface ModelSelection {
  readonly model: string;
  readonly effort: string | null;
  readonly serviceTier?: string | null;
}

function parseModelSelection(value: unknown): ModelSelection | null {
  if (!isRecord(value)) return null;
  const { model, effort, serviceTier } = value;
  if (typeof model !== "string" || model === "" || !isTextOrNull(effort, ANY_NAME)) return null;
  if (serviceTier === undefined) return { model, effort };
  return isTextOrNull(serviceTier, { max: 128, blank: false }) ? { model, effort, serviceTier } : null;
}

function parseServerFilter(value: unknown): { serverId: string; label: string } | null {
  if (!isRecord(value)) return null;
  const { serverId, label } = value;
  const rule: TextRule = { max: 1024, empty: true };
  return isText(serverId, rule) && isText(label, rule) ? { serverId, label } : null;
}

function parseLocaleOverride(value: unknown): string | null {
  if (value === "") return "";
  return isText(value, { max: 100 }) ? canonicalLanguageTag(value) : null;
}

function parsePanelWidth(value: unknown): { ratio: number | null } | null {
  if (!isRecord(value)) return null;
  const { ratio } = value;
  return ratio === null || (typeof ratio === "number" && ratio >= 0 && ratio <= 1) ? { ratio } : null;
}

interface ReleasePreferences {
  readonly explicitChannel?: "stable" | "beta" | null;
  readonly dismissedVersion?: string | null;
  readonly rolloutBucket?: number;
}

/** Keeps what it can. */
function parseReleasePreferences(value: unknown): ReleasePreferences | null {
  if (!isRecord(value)) return null;
  const { explicitChannel, dismissedVersion, rolloutBucket } = value;
  return {
    ...((explicitChannel === null || explicitChannel === "stable" || explicitChannel === "beta") && {
      explicitChannel,
    }),
    ...(isTextOrNull(dismissedVersion, { max: 64, empty: true }) && { dismissedVersion }),
    ...(isWholeNumber(rolloutBucket, 0, 99) && { rolloutBucket }),
  };
}

function isTextOrNull(value: unknown, rule: TextRule): value is string | null {
  return value === null || isText(value, rule);
}
