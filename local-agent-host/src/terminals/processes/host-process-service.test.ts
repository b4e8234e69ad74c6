import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { ExecutionEnvironmentSnapshot } from "@quillmoor/execution-environment/execution-environment-snapshot";
import { TerminalLog, textOf } from "../../testing/terminal-log.ts";
import { TerminalCapacityError } from "../terminal-limits.ts";
import type { ProcessIdentity, ProcessSnapshot } from "../terminal-protocol.ts";
import { type HostProcessOptions, HostProcessService } from "./host-process-service.ts";

const ada: ProcessIdentity = { quotaOwner: "ada", env: { PATH: process.env.PATH! } };

/** A service whose programs are shell scripts, and which is shut down after the test. */
function openTerminals(t: TestContext, options: HostProcessOptions = {}) {
  const service = new HostProcessService(options);
  t.after(() => service.shutdown());
  const log = new TerminalLog();
  service.subscribe((event) => log.note(event));
  return {
    service,
    log,
    run(processHandle: string, script: string, identity = ada, params = {}) {
      const command = ["sh", "-c", script];
      const spawn = { processHandle, tty: true, command, size: { cols: 80, rows: 24 }, ...params };
      return service.dispatchPrepared("process/spawn", spawn, identity);
    },
    call: (method: string, processHandle: string, params = {}, identity = ada) =>
      service.dispatchPrepared(`process/${method}`, { processHandle, ...params }, identity),
  };
}

test("a program runs on a terminal, and its output can be read again from any piece", async (t) => {
  const terminals = openTerminals(t);
  assert.deepEqual(terminals.run("one", "stty size; read line; printf '%s.' \"$line\"; exit 3"), {
    processHandle: "one",
  });
  await terminals.log.printed("one", "24 80");
  terminals.call("writeStdin", "one", { deltaBase64: Buffer.from("hello\n").toString("base64") });
  assert.equal(await terminals.log.exited("one"), 3);
  const whole = terminals.call("attach", "one", { afterSequence: 0 }) as ProcessSnapshot;
  assert.equal(whole.output.map(textOf).join(""), "24 80\r\nhello\r\nhello.");
  assert.deepEqual([whole.phase, whole.exitCode, whole.truncated], ["exited", 3, false]);
  const { nextSequence } = whole;
  const rest = terminals.call("attach", "one", { afterSequence: nextSequence }) as ProcessSnapshot;
  assert.deepEqual(rest, { ...whole, output: [] });
  assert.throws(() => terminals.call("attach", "one", { afterSequence: nextSequence + 1 }), {
    message: "Invalid output cursor",
  });
  assert.deepEqual(terminals.call("kill", "one"), {});
  assert.throws(() => terminals.call("writeStdin", "one", { deltaBase64: "" }), { message: "Process has exited" });
});

test("a request from inside the process gets its identity and environment here", async (t) => {
  const scope = { account: null, hostId: "local-codex", projectId: null, threadId: null } as const;
  const delivered = new ExecutionEnvironmentSnapshot(scope, { API_KEY: "secret" });
  const { service, log } = openTerminals(t, { environment: { snapshot: () => delivered } });
  const command = ["sh", "-c", 'echo "$API_KEY $LEVEL $TERM"'];
  const spawn = { processHandle: "one", tty: true, command, size: { cols: 80, rows: 24 }, env: { LEVEL: "debug" } };
  service.dispatch("process/spawn", spawn, scope);
  await log.printed("one", "secret debug xterm-256color");
  assert.equal((service.dispatch("process/list", null, scope) as { processes: object[] }).processes.length, 1);
});

test("a program that is killed reports the signal, as in a shell", async (t) => {
  const terminals = openTerminals(t);
  terminals.run("one", "kill -KILL $$");
  assert.equal(await terminals.log.exited("one"), 137);
});

test("a program's last output is kept when it ends while everybody is behind", async (t) => {
  const peersLag = () => {
    // So long that the program's end is known before all of its output is read.
    for (const end = performance.now() + 70; performance.now() < end; );
    return true;
  };
  const terminals = openTerminals(t, { peersLag });
  terminals.run("one", "head -c 20000 /dev/zero | tr '\\0' x");
  await terminals.log.exited("one");
  assert.equal(terminals.log.output("one").length, 20_000);
});

test("a program that is killed late on a busy machine still has time to end", async (t) => {
  const { service, log, run } = openTerminals(t);
  run("stubborn", "trap '' HUP TERM; echo ready; while :; do sleep 0.01; done");
  await log.printed("stubborn", "ready");
  // As if the first look at the processes took five seconds.
  const begin = performance.now();
  const clock = t.mock.method(performance, "now", () => begin + 5000);
  clock.mock.mockImplementationOnce(() => begin);
  await service.shutdown();
});

test("sixteen programs run for one quota owner, and ended ones don't count", async (t) => {
  const terminals = openTerminals(t);
  for (let started = 0; started < 16; started += 1) terminals.run(`ada ${started}`, "read line");
  assert.throws(() => terminals.run("one more", "read line"), TerminalCapacityError);
  terminals.run("another's", "read line", { ...ada, quotaOwner: "ben" });
  terminals.call("kill", "ada 7");
  await terminals.log.exited("ada 7");
  terminals.run("one more", "read line");
});

test("the oldest ended session makes room for a new one", async (t) => {
  const terminals = openTerminals(t);
  terminals.run("runs", "read line");
  for (let started = 1; started < 64; started += 1) {
    terminals.run(`ended ${started}`, "true");
    await terminals.log.exited(`ended ${started}`);
  }
  assert.throws(() => terminals.run("ended 1", "true"), { message: "Process handle already exists" });
  terminals.run("new", "true");
  terminals.run("ended 1", "true");
  assert.equal(terminals.service.runningCount, 3);
});

test("a session is there for its own owner and scope only", (t) => {
  const terminals = openTerminals(t);
  const scope = { account: null, hostId: "host", threadId: "thread", projectId: null };
  terminals.run("one", "read line", { ...ada, owner: "ada", scope });
  const seen = (identity: object) => {
    const { processes } = terminals.call("list", "", {}, { ...ada, ...identity }) as { processes: object[] };
    return processes.length === 1;
  };
  assert.equal(seen({ owner: "ada" }), true);
  assert.equal(seen({ owner: "ada", scope: { ...scope, threadId: "" } }), true);
  assert.equal(seen({ owner: "ada", scope: { ...scope, threadId: "other" } }), false);
  assert.equal(seen({}), false);
  assert.throws(() => terminals.call("kill", "one", {}, { ...ada, owner: "ben" }), {
    message: "Process session not found",
  });
});

test("a released conversation ends with all that it left behind, and takes no new terminal", async (t) => {
  const terminals = openTerminals(t);
  const scope = { hostId: "host", threadId: "thread" };
  const server = { ...ada, scope, lifecycleAuthority: true };
  const release = (params = {}) => terminals.call("releaseThread", "", params, server);
  // The background program outlives its shell, since it doesn't hear the terminal's end.
  terminals.run("in it", "(trap '' HUP; sleep 60) & echo ready; read line", server);
  const alias = { owner: "ada", resourceOwnerId: "panel" };
  terminals.run("beside it", "read line", { ...ada, owner: "ada", scope: { hostId: "host" } }, alias);
  terminals.run("elsewhere", "read line", { ...ada, scope: { hostId: "host", threadId: "other" } });
  await terminals.log.printed("in it", "ready");
  assert.deepEqual(terminals.call("threadScopes", "", {}, server), [scope, { hostId: "host", threadId: "other" }]);

  assert.notDeepEqual(release({ aliases: [alias] }), { pending: 0 });
  await Promise.all([terminals.log.exited("in it"), terminals.log.exited("beside it")]);
  while ((release() as { pending: number }).pending > 0) await new Promise(setImmediate);
  assert.equal(terminals.service.runningCount, 1);
  const archived = { message: "Conversation is archived" };
  assert.throws(() => terminals.run("new", "true", server), archived);
  assert.throws(
    () => terminals.run("new", "true", { ...ada, owner: "ada", scope: { hostId: "host" } }, alias),
    archived,
  );
  assert.deepEqual(release({ activate: true, aliases: [alias] }), { pending: 0 });
  terminals.run("new", "true", server);
});

for (const [message, params, identity] of [
  ["Invalid terminal resource owner", { resourceOwnerId: "" }, {}],
  ["Expected a PTY command array", { tty: false }, {}],
  ["Expected a PTY command array", { command: [] }, {}],
  ["Expected a PTY command array", { command: ["a\0b"] }, {}],
  ["Expected process parameters", { size: null }, {}],
  ["Invalid PTY size", { size: { cols: 0, rows: 24 } }, {}],
  ["Invalid working directory", { cwd: 1 }, {}],
  ["Invalid prepared working directory", {}, { cwd: "" }],
  ["Missing prepared process environment", {}, { env: null }],
] as const) {
  test(`a spawn is refused with "${message}" for ${JSON.stringify({ ...params, ...identity })}`, (t) => {
    const terminals = openTerminals(t);
    const refused = { ...ada, ...identity } as unknown as ProcessIdentity;
    assert.throws(() => terminals.run("one", "true", refused, params), { message });
    assert.equal(terminals.service.runningCount, 0);
  });
}
