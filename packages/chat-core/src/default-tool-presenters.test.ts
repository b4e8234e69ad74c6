/*
 * Runs sample tool calls through the shared registry of presenters and compares the rows that come
 * out. Samples are built by call, claimed through row and, for the largest table, boiled down by
 * outline to one line covering the four states, so that an expected string shows icon, wording and
 * shown state together. Further tables hold the calls that are claimed but get no row, and the
 * keys that join calls into one activity. The last test goes past the registry and reads a handoff
 * result directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { defaultToolActivityPresenters } from "./default-tool-presenters.ts";
import { threadHandoffToolResult } from "./thread-handoff-result.ts";
import type { ToolActivityBlock, ToolActivityState } from "./tool-activity-presenters.ts";

/**
 * The expected outlines and the lists of four booleans further down follow this order.
 */
const STATES: ToolActivityState[] = ["running", "completed", "failed", "interrupted"];

/** A call as engines send it. */
function call(tool: string, input: unknown, more: Partial<ToolActivityBlock> = {}): ToolActivityBlock {
  // "clock/sleep" becomes namespace "clock" and name "sleep"; the cast relies on one slash in each
  // sample.
  const [namespace, name] = tool.split("/") as [string, string];
  const rest = { output: null, errorMessage: null, durationMs: 12, appResourceUri: null };
  // The extra members come last so that a sample can replace the defaults, such as the null
  // output.
  return { kind: "dynamic", namespace, name, id: "item-1", input, ...rest, ...more };
}

/**
 * Gives null for a call that is claimed but hidden; a call that no presenter claims fails here.
 */
function row(block: ToolActivityBlock, state: ToolActivityState) {
  const { claimed, presentation } = defaultToolActivityPresenters.claim(block, state);
  assert.equal(claimed, true);
  return presentation;
}

/** The icon, and the summary in each of the states; a row that shows another state than the call's names it. */
function outline(block: ToolActivityBlock): string {
  // A hidden call has no row to read, so this works just for calls that show one in all four
  // states.
  const rows = STATES.map((state) => ({ state, shown: row(block, state)! }));
  const summaries = rows.map(({ state, shown }) => shown.summary + (shown.state === state ? "" : ` (${shown.state})`));
  return `${rows[0]!.shown.icon}: ${summaries.join(" | ")}`;
}

const inWorktree = { environment: { type: "worktree" } };
const moving = { threadTitle: "Plan", destinationHostDisplayName: "Attic" };
/**
 * The first item isn't JSON, so the reader has to get past it to the second.
 */
const answer = (result: object) => ({
  output: [
    { type: "inputText", text: "Working on it" },
    { type: "inputText", text: JSON.stringify(result) },
  ],
});

// In the queued handoff a completed call still reads "(running)", since the move goes on after the
// call; a failed or interrupted call ignores the answer and falls back to the tool's own name. A
// blank threadTitle or actionName counts as absent. The home target has a worktree environment,
// yet gets no "Worktree", which for create_thread takes a target of type "project". "constructor"
// would hit an inherited member if labels were looked up in a plain object. A tabId of 0 is a
// valid one.
for (const [block, expected] of [
  [call("codex_app/read_settings", {}), "wrench: Reading settings | Read settings | Read settings | Read settings"],
  [
    call("codex_app/write_settings", { config: null }),
    "wrench: Waiting for approval | Updated settings | Couldn’t update settings | Updated settings",
  ],
  [
    call("codex_app/write_settings", {}),
    "wrench: Updating settings | Updated settings | Couldn’t update settings | Updated settings",
  ],
  [call("chrome_extension/getTabContext", { tabId: 0 }), "browser: Reading tab | Read tab | Read tab | Read tab"],
  [call("clock/sleep", { seconds: 1 }), "terminal: Waiting | Waited | Wait failed | Stopped waiting"],
  [call("deepseek-harness/read", { path: "a" }), "read: Reading | Read | Read | Read"],
  [call("deepseek-harness/getHTMLPage", null), "wrench: Get html page | Get html page | Get html page | Get html page"],
  [call("deepseek-harness/constructor", null), "wrench: Constructor | Constructor | Constructor | Constructor"],
  [
    call("codex_app/set_thread_title", { title: "A" }, { actionName: " " }),
    "agent: Set thread title · Running | Set thread title · Completed | Set thread title · Failed | Set thread title · Stopped",
  ],
  [
    call("codex_app/fork_thread", inWorktree, { actionName: "Fork" }),
    "agent: Fork · Worktree · Running | Fork · Worktree · Completed | Fork · Worktree · Failed | Fork · Worktree · Stopped",
  ],
  [
    call("codex_app/create_thread", { target: { type: "home", ...inWorktree } }, { actionName: "New" }),
    "agent: New · Running | New · Completed | New · Failed | New · Stopped",
  ],
  [
    call("codex_app/handoff_thread", { threadId: "t" }, answer({ status: "queued", ...moving })),
    "agent: Transfer · Plan · Attic · Queued | Transfer · Plan · Attic · Queued (running) | Handoff thread · Failed | Handoff thread · Stopped",
  ],
  [
    call("codex_app/get_handoff_status", { operationId: "o" }, { output: { status: "warning", threadTitle: " " } }),
    "agent: Transfer · Needs attention (completed) | Transfer · Needs attention | Get handoff status · Failed | Get handoff status · Stopped",
  ],
  [
    call("codex_app/get_handoff_status", { operationId: "o" }, { output: '{"status":"error"}' }),
    "agent: Transfer · Failed (failed) | Transfer · Failed (failed) | Get handoff status · Failed | Get handoff status · Stopped",
  ],
] as const) {
  test(`${block.name} of ${JSON.stringify(block.input)}`, () => assert.equal(outline(block), expected));
}

// The first two are hidden by name whatever their namespace; the rest fail the check of their
// arguments. Null isn't the same as left out: fork_thread accepts an empty object but refuses an
// environment of null.
for (const block of [
  call("any/automation_update", {}),
  call("any/load_workspace_dependencies", {}),
  call("chrome_extension/getTabContext", { tabId: -1 }),
  call("chrome_extension/getTabContext", { tabId: "1" }),
  call("codex_app/fork_thread", null),
  call("codex_app/fork_thread", { environment: null }),
  call("codex_app/create_thread", { target: { type: " " } }),
  call("codex_app/create_thread", { target: { type: "project", environment: {} } }),
  call("codex_app/handoff_thread", { threadId: " " }),
  call("codex_app/handoff_thread", { threadId: "t", destinationHostId: null }),
  call("codex_app/get_handoff_status", ["o"]),
]) {
  test(`${block.name} of ${JSON.stringify(block.input)} gets no row`, () => {
    // The helper asserts the claim too, so null here means hidden and not unknown.
    for (const state of STATES) assert.equal(row(block, state), null);
  });
}

test("calls of another kind belong to nobody", () => {
  // Namespace and name are known ones, so the kind alone is what turns the call away.
  const block = { ...call("codex_app/read_thread", {}), kind: "command" };
  assert.deepEqual(defaultToolActivityPresenters.claim(block, "running"), { claimed: false, presentation: null });
});

test("a row says what the call was made on, how long it took and what it belongs to", () => {
  // The blank query is passed over, then 1 and "" among the queries, and the 200 letters that
  // remain are cut to 180.
  assert.deepEqual(row(call("deepseek-harness/grep", { query: " ", queries: [1, "", "a".repeat(200)] }), "completed"), {
    state: "completed",
    grouping: "groupable",
    icon: "search",
    summary: "Searched",
    detail: "a".repeat(180),
    canExpand: true,
    durationMs: 12,
    summaryKey: "deepseek-harness:grep:item-1",
    continuesLiveActivityBetweenCalls: false,
    summaryOnlyInConversationGroup: false,
  });
  // Listing threads is groupable by itself; the resource URI is what makes this row stand alone.
  const failed = call("codex_app/list_threads", {}, { errorMessage: "No host", appResourceUri: "app://threads" });
  assert.partialDeepStrictEqual(row(failed, "failed"), { grouping: "standalone", detail: "No host", canExpand: true });
});

// The callId wins over the id, a blank worktreeName gives way to cwd, and the snake_case spelling
// of the host counts as well. The key for reading has no thread id, so reads of different threads
// are one activity.
for (const [block, key] of [
  [call("chrome_extension/getTabContext", { tabId: 1 }, { callId: "call-1" }), "chrome_extension:getTabContext:call-1"],
  [call("codex_app/read_thread", { threadId: "t" }), "thread-tool:read_thread"],
  [call("codex_app/fork_thread", { worktreeName: "", cwd: "/a" }), "thread-tool:fork_thread:/a"],
  [call("codex_app/fork_thread", {}), "thread-tool:fork_thread:default"],
  [call("codex_app/handoff_thread", { threadId: "t", destination_host_id: "h" }), "thread-tool:handoff_thread:t:h"],
  [call("codex_app/get_handoff_status", { operationId: "o" }), "thread-tool:get_handoff_status:o"],
] as const) {
  test(`${key} is the activity of such a call`, () => assert.equal(row(block, "running")?.summaryKey, key));
}

test("looking at threads goes on between calls, and asking for a move only counts within its group, until it fails", () => {
  const look = call("codex_app/list_threads", {});
  // With no output there is no handoff result, so the call's own state decides about the flag.
  const ask = call("codex_app/get_handoff_status", { operationId: "o" });
  assert.deepEqual(
    STATES.map((state) => row(look, state)?.continuesLiveActivityBetweenCalls),
    [true, true, false, false],
  );
  assert.deepEqual(
    STATES.map((state) => row(ask, state)?.summaryOnlyInConversationGroup),
    [true, true, false, false],
  );
});

test("the steps of a move are read from what tools call them", () => {
  // "completed" is turned into "done"; the last three are dropped, for want of an id, of a status
  // and of an object.
  const steps = [
    { id: "a", status: "completed" },
    { id: "b", status: "pending" },
    { status: "done" },
    { id: "c" },
    null,
  ];
  const result = threadHandoffToolResult(
    call(
      "codex_app/handoff_thread",
      {},
      answer({ status: "running", steps, revision: 2, retryable: 1, direction: "up" }),
    ),
  );
  // 1 isn't true and "up" is no known direction, so both fall to their defaults; fields not listed
  // here aren't compared.
  assert.partialDeepStrictEqual(result, { revision: 2, retryable: false, direction: null, operationId: null });
  assert.deepEqual(result?.steps, [
    { id: "a", status: "done" },
    { id: "b", status: "pending" },
  ]);
});
