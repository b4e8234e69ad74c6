/*
 * Presents the calls with which an agent works on threads. Arguments are checked first, and a call
 * that fails the check gets no row. Then the tool's role and, unless the call failed or was
 * interrupted, the handoff result in its output decide the rest: a result replaces both the state
 * and the wording of the call, so the row can be running after the call has completed. Role and
 * shown state together set the two flags for live activity and groups, and the summary key says
 * which calls belong to one activity.
 */
import { isRecord } from "@quillmoor/encoding/value-rules";
import { type ThreadHandoffToolResult, threadHandoffToolResult } from "./thread-handoff-result.ts";
import type { ToolActivityBlock, ToolActivityPresenter, ToolActivityState } from "./tool-activity-presenters.ts";
import {
  activityPhaseLabel,
  firstNonBlank,
  formatDynamicToolName,
  isNonBlank,
  SEPARATOR,
  toolPresentationBase,
} from "./tool-presentation.ts";

/**
 * A name added here is matched at once; without a case of its own further down it passes the
 * argument check, has the role "change" and shares one key among its calls.
 */
export const THREAD_TOOL_NAMES: ReadonlySet<string> = new Set([
  "fork_thread",
  "create_thread",
  "list_threads",
  "read_thread",
  "handoff_thread",
  "get_handoff_status",
  "send_message_to_thread",
  "set_thread_pinned",
  "set_thread_archived",
  "set_thread_title",
]);

/** A call that hands a thread over ends long before the thread has moved, so the row shows how the move goes. */
const HANDOFF_PROGRESS = {
  queued: { state: "running", phase: "Queued" },
  running: { state: "running", phase: activityPhaseLabel("running") },
  success: { state: "completed", phase: activityPhaseLabel("completed") },
  warning: { state: "completed", phase: "Needs attention" },
  error: { state: "failed", phase: activityPhaseLabel("failed") },
} as const;

/** The tools with which an agent works on threads. A call that its tool would refuse gets no row. */
export function createThreadToolPresenter(): ToolActivityPresenter {
  return {
    name: "thread-tools",
    priority: 100,
    matches: isCodexAppThreadTool,
    present(block, state) {
      if (!threadToolArgumentsValid(block)) return null;
      const role = threadOperationRole(block);
      const hasEnded = state === "failed" || state === "interrupted";
      // When the call itself failed or was stopped, its output no longer counts, so a "success" in
      // it can't make the row look completed.
      const handoff = hasEnded ? null : threadHandoffToolResult(block);
      const shownState = handoff ? HANDOFF_PROGRESS[handoff.status].state : state;
      // Goes by the shown state: a completed status call whose answer says "error" counts as
      // failed and loses its flag.
      const isGoingWell = shownState !== "failed" && shownState !== "interrupted";
      return {
        ...toolPresentationBase(block, shownState),
        grouping: block.appResourceUri !== null || role === "transfer" ? "standalone" : "groupable",
        icon: "agent",
        summary: handoff ? handoffSummary(handoff) : threadOperationSummary(block, state, isIntoWorktree(block)),
        detail: block.errorMessage,
        summaryKey: threadToolSummaryKey(block),
        continuesLiveActivityBetweenCalls: role === "inspect" && isGoingWell,
        summaryOnlyInConversationGroup: role === "poll" && isGoingWell,
      };
    },
  };
}

export function isCodexAppThreadTool({ kind, namespace, name }: ToolActivityBlock): boolean {
  return kind === "dynamic" && namespace === "codex_app" && THREAD_TOOL_NAMES.has(name);
}

export function threadToolArgumentsValid({ name, input }: ToolActivityBlock): boolean {
  // Lets the cases read members even when the input is no object. Forking has to ask for an object
  // again, since the empty one would pass there.
  const given = isRecord(input) ? input : {};
  switch (name) {
    case "fork_thread":
      // Undefined means left out and is fine; null or an environment with a blank type is refused.
      return isRecord(input) && (given.environment === undefined || hasType(given.environment));
    case "create_thread":
      return hasType(given.target) && (given.target.environment === undefined || hasType(given.target.environment));
    case "handoff_thread":
      return (
        isNonBlank(given.threadId) && (given.destinationHostId === undefined || isNonBlank(given.destinationHostId))
      );
    case "get_handoff_status":
      return isNonBlank(given.operationId);
    default:
      return true;
  }
}

/**
 * Narrows the value to a record, which lets callers go on to nested members such as the
 * environment of a target.
 */
function hasType(value: unknown, type?: string): value is Record<string, unknown> {
  return isRecord(value) && isNonBlank(value.type) && (type === undefined || value.type === type);
}

/**
 * The role steers the grouping: a transfer stands alone, while inspecting and polling each switch
 * on one flag.
 */
export function threadOperationRole({ name }: ToolActivityBlock): "transfer" | "poll" | "inspect" | "change" {
  if (name === "handoff_thread") return "transfer";
  if (name === "get_handoff_status") return "poll";
  return name === "read_thread" || name === "list_threads" ? "inspect" : "change";
}

/** The key tells apart what is moved, where to, and into which worktree. */
export function threadToolSummaryKey({ name, input }: ToolActivityBlock): string {
  // Takes more than one spelling of a member, so threadId "t" with destination_host_id "h" gives
  // "thread-tool:handoff_thread:t:h".
  const first = (...members: string[]) => firstNonBlank(input, ...members);
  const key = `thread-tool:${name}`;
  switch (name) {
    case "handoff_thread":
      return `${key}:${first("threadId", "thread_id") ?? ""}:${first("destinationHostId", "destination_host_id") ?? ""}`;
    case "get_handoff_status":
      return `${key}:${first("operationId", "operation_id") ?? ""}`;
    case "fork_thread":
    case "create_thread":
      // Calls of one tool that name neither a worktree nor a folder share the key ending in
      // "default".
      return `${key}:${first("worktreeName", "worktree_name", "cwd") ?? "default"}`;
    default:
      return key;
  }
}

export function threadOperationSummary(block: ToolActivityBlock, state: ToolActivityState, worktree: boolean): string {
  // A blank actionName counts as none, and set_thread_title then reads "Set thread title".
  const title = firstNonBlank(block, "actionName") ?? formatDynamicToolName(block.name);
  return [title, ...(worktree ? ["Worktree"] : []), activityPhaseLabel(state)].join(SEPARATOR);
}

function handoffSummary({ threadTitle, destinationHostDisplayName, status }: ThreadHandoffToolResult): string {
  const parts = ["Transfer", threadTitle, destinationHostDisplayName, HANDOFF_PROGRESS[status].phase];
  // Title and host may be null; without them a warning reads "Transfer · Needs attention", with no
  // empty places between the separators.
  return parts.filter((part) => part !== null).join(SEPARATOR);
}

function isIntoWorktree({ name, input }: ToolActivityBlock): boolean {
  if (!isRecord(input)) return false;
  if (name === "fork_thread") return hasType(input.environment, "worktree");
  // A new thread has its environment inside the target, and it counts just for a project: with
  // type "home" the answer is false.
  return name === "create_thread" && hasType(input.target, "project") && hasType(input.target.environment, "worktree");
}
