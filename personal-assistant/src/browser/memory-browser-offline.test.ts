/*
 * Drives the memory browser over its whole path: a request goes through the collaboration service
 * to the attached host, which hands it to a worker that reads the assistant's files. One test
 * follows cursors and offsets as a client would, until null says that nothing is left. The other
 * leaves traces of a writer behind and looks at the codes that come back.
 */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { PersonalAssistantStatus } from "@quillmoor/access-control/assistants/assistant-records";
import { openTwoSides } from "@quillmoor/access-control/testing/test-collaboration";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import { loadProfile } from "../profile/profile.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact, TestRunner } from "../testing/test-runner.ts";
import type { MemoryBrowserAnswer } from "./memory-browser.ts";
import type { OfflineMemoryMethods } from "./memory-browser-offline.worker.ts";
import type { MemoryBrowserItem } from "./memory-browser-view.ts";

/** An owner at a collaboration service, whose assistant has a profile and a host that asks the worker program. */
async function openOwner(context: TestContext) {
  const sides = openTwoSides(context);
  sides.clock.time = Date.now();
  const ann = sides.human("Ann");
  const run = (method: string, params: unknown = {}) =>
    sides.service.personalAssistant(ann, `quillmoor/personal-assistant/${method}`, params);
  // The same binding goes into the assistant's profile and into each later request, so both name
  // one assignment.
  const { binding } = ((await run("claim")) as PersonalAssistantStatus).assistant!;
  const assistant = new TestAssistant(context, binding);
  const { owner } = await WorkerOwner.open<OfflineMemoryMethods>(
    ownerEntry(import.meta.url, "memory-browser-offline"),
    {
      name: "Memory browser",
    },
  );
  context.after(() => owner.close());
  // The bot's id and epoch go unused, since this host has a single assistant to answer for.
  sides.service.attachPersonalAssistantHost({
    memory: (_botId, _epoch, request, bound) => owner.call.read(assistant.directory, bound, request),
  });
  const { botId, assignmentId } = binding;
  const ask = async <Action extends string>(action: Action, request: object = {}) => {
    const answer = (await run("memory", { botId, assignmentId, action, ...request })) as MemoryBrowserAnswer;
    // The cast checks nothing: a failure comes back as an ordinary value with the action "error",
    // which the second test compares whole.
    return answer as Extract<MemoryBrowserAnswer, { action: Action }>;
  };
  return { assistant, ask };
}

test("an owner looks into what their assistant remembers", async (context) => {
  const { assistant, ask } = await openOwner(context);
  const runner = new TestRunner(loadProfile(assistant.profile));
  context.after(() => runner.close());
  // The tea fact rests on message "m", so the database needs that message, its conversation, and
  // an identity that matches the assistant's profile.
  runner.database.exec(`
    CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT);
    CREATE TABLE conversation (id TEXT PRIMARY KEY, assistant_id TEXT);
    CREATE TABLE conversation_message (id TEXT PRIMARY KEY, conversation_id TEXT, role TEXT, text TEXT, at INTEGER)`);
  const { assistantId, owner } = loadProfile(assistant.profile).config;
  const insert = (sql: string, ...values: (string | number)[]) => runner.database.prepare(sql).run(...values);
  insert("INSERT INTO meta VALUES ('identity', ?)", JSON.stringify({ assistantId, owner }));
  insert("INSERT INTO conversation VALUES ('c', ?)", assistantId);
  insert("INSERT INTO conversation_message VALUES ('m', 'c', 'user', 'I like tea', 5)");
  // The tea fact and 29 others make 30, exactly one page. The line typed by hand below is the 31st
  // and forces a second page.
  runner.write(() => [
    newFact("tea", "Likes tea", { evidenceIds: ["m"] }),
    ...Array.from({ length: 29 }, (_, index) => newFact(`${index}`, `Fact ${index}`)),
  ]);
  assistant.write("memory/profile.md", `${assistant.read("memory/profile.md")}- (2026-03-05) Typed by hand\n`);
  // 20,000 characters need three slices of at most 8000, at the offsets 0, 8000 and 16,000.
  assistant.write("memory/log/2026-03.md", "Dear diary. ".repeat(2000).slice(0, 20_000));

  const items: MemoryBrowserItem[] = [];
  // `after` starts as undefined, which counts as left out and asks for the first page; only null
  // ends the loop.
  for (let after: string | null | undefined; after !== null; ) {
    const page = await ask("list", { after });
    items.push(...page.items);
    after = page.next;
  }
  assert.equal(items.length, 31);
  assert.ok(items.some(({ value }) => value === "Typed by hand"));

  let text = "";
  // The version of each slice goes back with the next request, because an offset above 0 without
  // the right version is answered with "document_changed".
  for (let next: number | null = 0, version: string | undefined; next !== null; ) {
    const slice: Awaited<ReturnType<typeof ask<"file">>> = await ask("file", {
      path: "log/2026-03.md",
      offset: next,
      version,
    });
    text += slice.content;
    ({ nextOffset: next, version } = slice);
  }
  assert.equal(text, assistant.read("memory/log/2026-03.md"));

  const { sources } = await ask("sources", { key: "@agent/tea" });
  assert.deepEqual(sources, [{ id: "m", text: "I like tea", at: 5, truncated: false }]);
});

test("an owner hears that the memory is being written, or waits for its writer", async (context) => {
  const { assistant, ask } = await openOwner(context);
  // Even an empty journal counts as a write that didn't finish.
  assistant.write(".transactions/pending.json", "{}");
  assert.deepEqual(await ask("status"), { action: "error", code: "recovery_required" });
  const lock = join(assistant.profile, ".write-lock");
  mkdirSync(lock);
  // The parent process is sure to be running, so the lock has a living holder. The journal from
  // above is still there, but the held lock decides the answer.
  writeFileSync(join(lock, "owner.json"), JSON.stringify({ pid: process.ppid }));
  assert.deepEqual(await ask("status"), { action: "error", code: "busy" });
});
