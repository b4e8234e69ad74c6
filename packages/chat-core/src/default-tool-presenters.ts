/*
 * Builds the registry of presenters that turn an agent's tool calls into conversation rows, and
 * the one instance that views share. A presenter first says whether a call is its own, then makes
 * the row or answers null to hide it. Rows are put together by spreading: toolPresentationBase
 * gives state, duration and expandability, genericFields the key and the two flags for live
 * activity and groups, and what a presenter writes after them wins. The harness presenter takes a
 * whole namespace, whereas the others go by tool names.
 */
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { createThreadToolPresenter } from "./thread-tool-presenter.ts";
import {
  type ToolActivityBlock,
  type ToolActivityPresentation,
  type ToolActivityPresenter,
  ToolActivityPresenterRegistry,
  type ToolActivityState,
} from "./tool-activity-presenters.ts";
import {
  firstNonBlank,
  formatDynamicToolName,
  genericFields,
  isNonBlank,
  toolPresentationBase,
} from "./tool-presentation.ts";

const DETAIL_LENGTH = 180;

/**
 * Priorities decide who is asked first, so the order here counts just between equals: thread tools
 * and the harness both have 100, and their namespaces keep them apart.
 */
export function createDefaultToolActivityPresenterRegistry(): ToolActivityPresenterRegistry {
  const registry = new ToolActivityPresenterRegistry();
  registry.register(createHiddenSystemDynamicToolPresenter());
  registry.register(createSettingsToolPresenter());
  registry.register(createChromeTabContextPresenter());
  registry.register(createThreadToolPresenter());
  registry.register(createClockSleepPresenter());
  registry.register(createZivHarnessPresenter());
  return registry;
}

/** Tools that work for the system itself are nothing to show. */
export function createHiddenSystemDynamicToolPresenter(): ToolActivityPresenter {
  return {
    name: "hidden-system-dynamic-tools",
    priority: 1000,
    // The namespace is left out, so these names are hidden wherever they come from, the harness
    // included: 1000 puts this presenter ahead of the others.
    matches: ({ kind, name }) =>
      kind === "dynamic" && (name === "automation_update" || name === "load_workspace_dependencies"),
    // Null from a presenter that matched still claims the call, so the registry's claim asks no
    // later presenter for a row.
    present: () => null,
  };
}

export function createSettingsToolPresenter(): ToolActivityPresenter {
  return {
    name: "settings-tools",
    priority: 110,
    matches: ({ kind, namespace, name }) =>
      kind === "dynamic" && namespace === "codex_app" && (name === "read_settings" || name === "write_settings"),
    // The key has no call id, so several reads of the settings are one activity, as are several
    // writes.
    present: (block, state) => ({
      ...toolPresentationBase(block, state),
      ...genericFields(`thread-tool:${block.name}`),
      grouping: "groupable",
      icon: "wrench",
      summary: settingsSummary(block, state),
      detail: null,
      canExpand: false,
    }),
  };
}

function settingsSummary({ name, input }: ToolActivityBlock, state: ToolActivityState): string {
  if (name === "read_settings") return state === "running" ? "Reading settings" : "Read settings";
  if (state === "failed") return "Couldn’t update settings";
  if (state !== "running") return "Updated settings";
  // Having the member is enough, whatever its value: a config of null gives "Waiting for
  // approval", an empty object "Updating settings".
  return isRecord(input) && Object.hasOwn(input, "config") ? "Waiting for approval" : "Updating settings";
}

export function createChromeTabContextPresenter(): ToolActivityPresenter {
  return {
    name: "chrome-tab-context",
    priority: 105,
    matches: ({ kind, namespace, name }) =>
      kind === "dynamic" && namespace === "chrome_extension" && name === "getTabContext",
    present(block, state) {
      // 0 is a tab, -1 and "1" aren't; a call with such a value stays claimed and is hidden.
      if (!isRecord(block.input) || !isWholeNumber(block.input.tabId)) return null;
      return {
        ...toolPresentationBase(block, state),
        ...genericFields(`chrome_extension:getTabContext:${block.callId ?? block.id}`),
        grouping: "groupable",
        icon: "browser",
        summary: state === "running" ? "Reading tab" : "Read tab",
        detail: null,
        canExpand: false,
      };
    },
  };
}

/**
 * Needs an entry for each state, since the presenter looks the summary up with no fallback.
 */
const SLEEP_SUMMARIES = {
  running: "Waiting",
  completed: "Waited",
  failed: "Wait failed",
  interrupted: "Stopped waiting",
};

export function createClockSleepPresenter(): ToolActivityPresenter {
  return {
    name: "clock-sleep",
    priority: 90,
    matches: ({ kind, namespace, name }) => kind === "dynamic" && namespace === "clock" && name === "sleep",
    present: (block, state) => ({
      ...toolPresentationBase(block, state),
      ...genericFields("clock:sleep"),
      grouping: "groupable",
      icon: "terminal",
      summary: SLEEP_SUMMARIES[state],
      detail: null,
      canExpand: false,
    }),
  };
}

/**
 * A Map, because tool names come from engines: "constructor" finds nothing here, where a plain
 * object would answer with an inherited member.
 */
const ZIV_HARNESS_TOOL_ICONS: ReadonlyMap<string, ToolActivityPresentation["icon"]> = new Map([
  ["read", "read"],
  ["bash", "terminal"],
  ["glob", "search"],
  ["grep", "search"],
  ["search", "search"],
  ["web_search", "search"],
  ["write", "patch"],
  ["edit", "patch"],
]);

/**
 * "bash" and "search" have an icon but no label, so their rows show the formatted tool name in all
 * states.
 */
const ZIV_HARNESS_TOOL_LABELS: ReadonlyMap<string, { readonly running: string; readonly otherwise: string }> = new Map([
  ["read", { running: "Reading", otherwise: "Read" }],
  ["glob", { running: "Searching for files", otherwise: "Searched for files" }],
  ["grep", { running: "Searching", otherwise: "Searched" }],
  ["web_search", { running: "Searching the web", otherwise: "Searched the web" }],
  ["write", { running: "Writing", otherwise: "Wrote" }],
  ["edit", { running: "Editing", otherwise: "Edited" }],
]);

export function createZivHarnessPresenter(): ToolActivityPresenter {
  return {
    name: "ziv-harness",
    priority: 100,
    matches: ({ kind, namespace }) => kind === "dynamic" && namespace === "deepseek-harness",
    // The id in the key makes each call an activity of its own. An unknown tool still gets a row,
    // with a wrench and its formatted name.
    present(block, state) {
      const labels = ZIV_HARNESS_TOOL_LABELS.get(block.name);
      const label = state === "running" ? labels?.running : labels?.otherwise;
      return {
        ...toolPresentationBase(block, state),
        ...genericFields(`${block.namespace}:${block.name}:${block.id}`),
        grouping: "groupable",
        icon: ZIV_HARNESS_TOOL_ICONS.get(block.name) ?? "wrench",
        summary: label ?? formatDynamicToolName(block.name),
        detail: zivHarnessToolDetail(block),
      };
    },
  };
}

/** What the tool was used on. */
export function zivHarnessToolDetail({ input }: ToolActivityBlock): string | null {
  if (!isRecord(input)) return null;
  // The lists are looked at when none of the single members holds a text, and queries go before
  // questions.
  const detail =
    firstNonBlank(input, "path", "file_path", "command", "pattern", "query") ??
    firstNonBlankEntry(input.queries) ??
    firstNonBlankEntry(input.questions);
  return detail?.slice(0, DETAIL_LENGTH) ?? null;
}

/**
 * Skips entries that are blank or no text; a value that is no list counts as an empty one.
 */
function firstNonBlankEntry(value: unknown): string | undefined {
  return Array.isArray(value) ? value.find(isNonBlank) : undefined;
}

/** Shared by all views; made last, when everything above is there. */
export const defaultToolActivityPresenters = createDefaultToolActivityPresenterRegistry();
