import assert from "node:assert/strict";
import { test } from "node:test";
import { createCdpAutomation } from "./automation.ts";
import { failure } from "./automation-errors.ts";

/** An automation of a page with one empty document. Its first command is answered by `answer`, and no key is let go. */
function open(instanceId = "test") {
  const first = Promise.withResolvers<void>();
  const log: string[] = [];
  const answers: Record<string, object> = {
    "Page.getFrameTree": { frameTree: { frame: { id: "main", loaderId: "1", url: "/" } } },
    "Page.createIsolatedWorld": { executionContextId: 1 },
    "Runtime.callFunctionOn": { result: { value: { url: "/", title: "", selection: null, content: "Hello" } } },
  };
  const automation = createCdpAutomation({
    instanceId,
    transport: {
      subscribe: () => () => {},
      async send(method, params) {
        log.push(method);
        if ((params as { type?: string } | undefined)?.type === "keyUp")
          throw failure("CDP_COMMAND_FAILED", "Stuck", "unknown");
        if (log.length === 2) await first.promise;
        return answers[method] ?? {};
      },
    },
    sessions: () => [],
    platform: "linux",
    acquireDrawing() {
      log.push("draw");
      return () => log.push("rest");
    },
  });
  return { automation, log, answer: first.resolve, refuse: first.reject };
}

test("operations run one after another, also after one that failed, and leave the page as it was", async () => {
  const { automation, log, refuse } = open();
  const lost = automation.readContext();
  const next = automation.readContext();
  refuse(failure("CDP_COMMAND_FAILED", "No", "unknown"));
  await assert.rejects(lost, { code: "CDP_COMMAND_FAILED", message: "No", outcome: "not-dispatched" });
  assert.equal((await next).content, "Hello");
  const failed = ["draw", "Page.enable", "Runtime.releaseObjectGroup", "rest"];
  assert.deepEqual(log.slice(0, 5), [...failed, "draw"]);
  assert.deepEqual(log.slice(-2), failed.slice(-2));
});

test("an operation that is cancelled while it waits for its turn never begins", async () => {
  const { automation, log, answer } = open();
  const running = automation.readContext();
  const abort = new AbortController();
  const waiting = automation.press({ key: "a" }, { signal: abort.signal });
  abort.abort();
  answer();
  await running;
  const cancelled = { code: "CDP_ABORTED", message: "Browser operation cancelled", outcome: "not-dispatched" };
  await assert.rejects(waiting, cancelled);
  assert.deepEqual(log.slice(-2), ["draw", "rest"]);
  await assert.rejects(automation.press({ key: "a" }, { signal: abort.signal }), cancelled);
});

test("while a key may still be down, an agent can only look", async () => {
  const { automation, answer } = open();
  answer();
  await assert.rejects(automation.press({ key: "a" }), { message: "Stuck", outcome: "unknown" });
  await assert.rejects(automation.scroll({ x: 0, y: 1 }), {
    code: "INPUT_STATE_UNKNOWN",
    message: "Browser input release was not confirmed; close and reopen this browser tab",
    outcome: "unknown",
  });
  assert.equal((await automation.readContext()).content, "Hello");
});

test("an operation ends when its time is over", async () => {
  const { automation, answer } = open();
  answer();
  const waiting = automation.wait({ text: "Bye", timeoutMs: 60_000 }, { timeoutMs: 1 });
  await assert.rejects(waiting, { code: "CDP_ABORTED", message: "Browser operation cancelled" });
});

test("with the automation end all its operations", async () => {
  const { automation, answer } = open();
  const operations = [automation.readContext(), automation.scroll({ x: 0, y: 1 })];
  await null;
  automation.dispose();
  answer();
  const closed = { code: "PAGE_CLOSED", message: "Browser automation was disposed", outcome: "not-dispatched" };
  for (const operation of [...operations, automation.inspect()]) await assert.rejects(operation, closed);
});

test("what can't be done is refused before its turn", async () => {
  const { automation, log } = open();
  const refusal = failure("CONTROL_LOST", "Mine", "unknown");
  const validate = () => {
    throw refusal;
  };
  await assert.rejects(automation.press({ key: "a" }, { validate }), refusal);
  await assert.rejects(automation.press({ key: "F5" }), { message: "Unsupported browser key" });
  await assert.rejects(automation.invoke("toString" as "inspect"), { message: "Unsupported browser operation" });
  assert.deepEqual(log, []);
  for (const identity of ["", "no spaces", "x".repeat(101), null as never]) {
    assert.throws(() => open(identity), { message: "A unique browser instance identity is required" });
  }
});
