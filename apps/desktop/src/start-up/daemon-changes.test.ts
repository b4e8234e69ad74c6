import assert from "node:assert/strict";
import { test } from "node:test";
import { end, TestMachine } from "../testing/test-machine.ts";

const CONNECTED = `document.getElementById("connection").className === "state connected"`;

test("a desktop that starts again at once waits for the daemon that is just closing", async (context) => {
  const machine = await TestMachine.open(context, { closeMs: 300 });
  for (let start = 1; start <= 3; start++) {
    const desktop = machine.start();
    await (await machine.page()).holds(CONNECTED);
    // Without a word to its daemon, which closes on its own beside the next start.
    desktop.signal("SIGKILL");
    await desktop.ended;
    for (const daemon of machine.daemons()) process.kill(daemon, "SIGTERM");
  }
  const desktop = machine.start();
  await (await machine.page()).holds(CONNECTED);
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});

test("after an update, exactly one new daemon takes the place of the one that ends", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.holds(CONNECTED);
  const [old] = machine.daemons();
  machine.install({ turnMs: 1 });
  end(old!);
  await page.holds(`!(${CONNECTED})`);
  await page.holds(CONNECTED);
  const now = machine.daemons();
  assert.equal(now.length, 1);
  // The next poll of the relay's status finds it good.
  await page.evaluate("quillmoorDesktop.relay.invoke('status')");
  assert.deepEqual(machine.daemons(), now);
  assert.equal(await desktop.quit(), 0, desktop.log);
});
