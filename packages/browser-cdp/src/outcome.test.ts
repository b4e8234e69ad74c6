import assert from "node:assert/strict";
import { test } from "node:test";
import { Agent } from "./agent.fixture.ts";
import type { AutomationInvocation } from "./automation.ts";
import type { BrowserAutomationError } from "./automation-errors.ts";
import { pagesForTests } from "./real-pages.fixture.ts";

const real = await pagesForTests();
const agent = await Agent.in(await real.open(real.serve("")));
const { automation } = agent;

/** What the page has noticed. */
const noticed: string[] = [];
agent.owner.subscribe(({ method, params }) => {
  if (method === "Runtime.bindingCalled") noticed.push((params as { payload: string }).payload);
});
await agent.owner.send("Runtime.enable");
await agent.owner.send("Runtime.addBinding", { name: "tell" });
const url = real.serve(`<input placeholder="Text"><p style="height: 2000px"><script>
  for (const type of ["mousemove", "mousedown", "mouseup", "click", "wheel", "keydown", "keyup", "input", "focusin"])
    addEventListener(type, () => tell(type), true)</script>`);

type Operate = (element: { ref: string; expectedRevision: number }, lease: AutomationInvocation) => Promise<void>;

for (const [name, operate] of Object.entries<Operate>({
  click: (element, lease) => automation.click(element, lease),
  fill: (element, lease) => automation.fill({ ...element, value: "x" }, lease),
  press: (_element, lease) => automation.press({ key: "Shift+a" }, lease),
  scroll: (_element, lease) => automation.scroll({ x: 0, y: 50 }, lease),
})) {
  test(`a ${name} that is cut off at any of its steps says truly whether the page may have noticed it`, async () => {
    const outcomes = new Set<string>();
    for (let step = 1, ended = false; !ended; step++) {
      await agent.page.load(url);
      const element = await agent.find("Text");
      const lease = agent.lease();
      const request = new AbortController();
      const cut = [() => request.abort(), () => lease.release(), () => agent.page.reload()][step % 3]!;
      let left = step;
      agent.onCommand = () => {
        left--;
        if (left === 0) cut();
      };
      noticed.length = 0;
      const invocation = { ...lease, signal: AbortSignal.any([lease.signal, request.signal]) };
      const outcome = await operate(element, invocation).then(
        () => "done",
        (error: BrowserAutomationError) => error.outcome,
      );
      agent.onCommand = null;
      ended = left > 0;
      outcomes.add(outcome);
      // What the page tells comes before the answer, also when that is that the page has been reloaded.
      await agent.owner.send("Runtime.evaluate", { expression: "0" }).catch(() => {});
      if (outcome === "not-dispatched") assert.deepEqual(noticed, []);
    }
    assert.ok(outcomes.has("not-dispatched") && outcomes.has("done"));
  });
}
