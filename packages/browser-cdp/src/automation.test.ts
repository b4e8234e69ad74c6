import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import { createCdpAutomation } from "./automation.ts";
import { createGuestCdpOwner } from "./guest-cdp-owner.ts";
import { realPages } from "./real-pages.fixture.ts";

const real = await realPages();

/** An agent at work in a page with this content. */
async function drive(t: { after(end: () => void): void }, url: string) {
  const page = await real.open(url, t);
  const owner = createGuestCdpOwner(page, {
    initializeTarget: (send) => send("Emulation.setFocusEmulationEnabled", { enabled: true }),
  });
  const automation = createCdpAutomation({
    instanceId: `test-${page.id}`,
    transport: owner,
    sessions: () => owner.targetSessions(),
    platform: "linux",
    acquireDrawing: () => () => {},
  });
  return { page, owner, automation };
}

test("x", async (t) => {
  const frame = real.serve(`<h2>Inner</h2><form action="/x"><input placeholder="Your name"></form>`, "a.localhost");
  const { automation } = await drive(t, real.serve(`<title>T</title><p>Hello<p style="height: 3000px"><a href="/y">Far</a><iframe src="${frame}"></iframe>`));
  const seen = await automation.inspect();
  console.log(seen, await automation.readContext());
  await automation.fill({ ref: seen.elements[1]!.ref, expectedRevision: 1, value: "Ann" });
  console.log((await automation.inspect()).elements);
  await automation.click({ ref: seen.elements[0]!.ref, expectedRevision: 1 });
  console.log(await automation.readContext())
});
