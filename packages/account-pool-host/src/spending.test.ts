/*
 * Lets eight processes spend from one ledger file at once, kills some on the way and compares the
 * file with what they reported. The parent sets up the budgets before it starts them, and checks
 * totals and states once they have exited. They share its fixed clock, so the requests fall in one
 * month.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import test from "node:test";
import { fileURLToPath } from "node:url";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openModelGatewayStore } from "./open.ts";
import type { GatewayRequestRow } from "./records.ts";
import { share } from "./testing/test-gateway.ts";

const NOW = Date.UTC(2026, 0, 15);
const REQUEST_TOKENS = 100;

test("however many processes spend from one file and die over it, no budget is passed and no request counts twice", async (t) => {
  const directory = temporaryDirectory(t);
  const path = join(directory, "gateway.sqlite");
  const gateway = openModelGatewayStore(path, () => NOW);
  t.after(() => gateway.close());
  // Most budgets are good for one request, for which all the processes race.
  const budgets = new Map(Array.from({ length: 200 }, (_, number) => [`actor ${number}`, 150]));
  // Olga owns the shared key, so requests of others through it count against her as well: 15 of
  // 100 tokens fit. Elsewhere 150 admits one request, as a second would make 200.
  budgets.set("olga", 1500);
  gateway.transaction(() => {
    for (const [actor, monthlyTokens] of budgets) {
      gateway.configure(actor, { monthlyTokens, requestTokens: REQUEST_TOKENS, concurrency: 100 }, 0, "admin");
      gateway.bind(actor, actor);
    }
    share(gateway, "key", "olga", "team");
  });

  const lifetimes = [1, 2, 3, 5, 8, 13, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  const spenders = lifetimes.map((lifetime) => spend(path, [...budgets.keys()], lifetime));
  const settled = (await Promise.all(spenders)).flat();

  const requests = gateway.db.prepare<GatewayRequestRow>("SELECT * FROM gateway_requests").all();
  for (const [actor, budget] of budgets) {
    const { usedTokens, heldTokens } = gateway.summary(actor);
    // A request on olga's own thread through her own key meets both conditions, yet must count
    // once.
    const counted = requests.filter((request) => request.actor === actor || request.key_owner === actor);
    assert.equal(usedTokens + heldTokens, counted.length * REQUEST_TOKENS, `${actor}: each request counts once`);
    assert.ok(usedTokens + heldTokens <= budget, `${actor}: ${usedTokens} + ${heldTokens} of ${budget}`);
  }

  const states = new Map(requests.map(({ id, state }) => [id, state]));
  for (const id of settled) assert.equal(states.get(id), "settled");
  const abandoned = requests.filter(({ state }) => state !== "settled");
  // A spender killed between reserving and finishing leaves its tokens held; reconciling has to
  // free them.
  for (const { id } of abandoned) gateway.reconcile(id, 1, "admin", "the caller died");
  for (const actor of budgets.keys()) assert.equal(gateway.summary(actor).heldTokens, 0);
});

/** Runs a spender, killed once it has settled so many requests; returns those that it said were settled. */
async function spend(path: string, threads: readonly string[], lifetime: number): Promise<string[]> {
  const spender = spawn(process.execPath, [program, path, String(NOW), ...threads], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Listened for before the output is read, since the process may exit before its last line is
  // consumed.
  const exit = once(spender, "exit");
  const settled: string[] = [];
  for await (const id of createInterface(spender.stdout)) {
    // `push` returns the new length. Lines written before the kill took effect are still
    // collected, so the result may be longer than the lifetime.
    if (settled.push(id) === lifetime) spender.kill("SIGKILL");
  }
  const [code, signal] = await exit;
  assert.ok(code === 0 || signal === "SIGKILL");
  return settled;
}

const program = fileURLToPath(new URL("./spending.fixture.ts", import.meta.url));
