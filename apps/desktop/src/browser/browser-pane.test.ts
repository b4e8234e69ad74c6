import assert from "node:assert/strict";
import { test } from "node:test";
import { servePages } from "@quillmoor/desktop-runtime/testing/serve-pages";
import type { DrivenPage } from "@quillmoor/stand-ins/engine-driver";
import { TestMachine } from "../testing/test-machine.ts";

const PAGE = `<!doctype html><title>Weather</title>
<button onclick="navigator.geolocation.getCurrentPosition(() => {}, () => {})">Where am I?</button>
<p></p>
<script>
  navigator.permissions.query({ name: "geolocation" }).then((status) => {
    const show = () => { document.querySelector("p").textContent = "Position: " + status.state; };
    status.onchange = show;
    show();
  });
</script>`;

/** What an agent's operation gives, by the line in the browser. */
async function letAgent(page: DrivenPage, method: string, line: string): Promise<string> {
  const set = (id: string, value: string) => `document.getElementById("${id}").value = ${JSON.stringify(value)};`;
  await page.evaluate(
    `${set("method", method)} ${set("line", line)} document.getElementById("reply").textContent = ""`,
  );
  await page.click("button", "Let an agent act");
  await page.holds(`!["", "…"].includes(document.getElementById("reply").textContent)`);
  return page.evaluate(`document.getElementById("reply").textContent`);
}

test("a tab and what its site may do are there after a restart", async (context) => {
  const site = await servePages({ "/": PAGE });
  context.after(() => site.close());
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.click("button", "Browser");
  await page.write(site.url("/"));
  await page.pressEnter();
  await page.holds(`document.querySelector("quillmoor-guest")?.getAttribute("guest-url") === "${site.url("/")}"`);
  assert.equal(await letAgent(page, "wait", "Position: prompt"), "Done");
  assert.equal(await letAgent(page, "click", "Where am I?"), "Done");
  await page.click("checkbox", "记住此网站的选择");
  await page.click("button", "允许");
  assert.equal(await letAgent(page, "wait", "Position: granted"), "Done");
  assert.equal(await desktop.quit(), 0, desktop.log);

  const next = machine.start();
  const reopened = await machine.page();
  await reopened.holds(`document.querySelector("quillmoor-guest")?.getAttribute("guest-url") === "${site.url("/")}"`);
  assert.equal(await letAgent(reopened, "wait", "Position: granted"), "Done");
  assert.equal(await next.quit(), 0, next.log);
});
