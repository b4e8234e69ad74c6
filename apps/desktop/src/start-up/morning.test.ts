import assert from "node:assert/strict";
import { test } from "node:test";
import { servePages } from "@quillmoor/desktop-runtime/testing/serve-pages";
import type { DrivenPage } from "@quillmoor/stand-ins/engine-driver";
import { shows, TestMachine, write } from "../testing/test-machine.ts";

const ORDER = `<!doctype html><title>Lunch</title>
<form action="/thanks"><label>Dish <input name="dish"></label><button>Order</button></form>`;
const WEATHER = `<!doctype html><title>Weather</title>
<button onclick="navigator.geolocation.getCurrentPosition(() => {}, () => {})">Where am I?</button>
<p></p>
<script>
  navigator.permissions.query({ name: "geolocation" }).then((status) => {
    const show = () => { document.querySelector("p").textContent = "Position: " + status.state; };
    status.onchange = show;
    show();
  });
</script>`;

const isOpen = (url: string) => `document.querySelector("quillmoor-guest")?.getAttribute("guest-url") === "${url}"`;

async function browse(page: DrivenPage, url: string): Promise<void> {
  await page.click("button", "Browser");
  await page.write(url);
  await page.pressEnter();
  await page.holds(isOpen(url));
}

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

test("a person's morning leaves no error on any console or log", async (context) => {
  const site = await servePages({ "/": ORDER, "/thanks": "<!doctype html><title>Thanks</title>Enjoy your meal" });
  context.after(() => site.close());
  const machine = await TestMachine.open(context, { turnMs: 1500 });
  const desktop = machine.start();
  const page = await machine.page();
  await write(page, "Can you order lunch?");

  await browse(page, site.url("/"));
  assert.equal(await letAgent(page, "wait", "Dish"), "Done");
  assert.equal(await letAgent(page, "fill", "Dish = Soup"), "Done");
  assert.equal(await letAgent(page, "click", "Order"), "Done");
  await page.holds(isOpen(site.url("/thanks?dish=Soup")));
  assert.equal(await letAgent(page, "readContext", ""), "Thanks\nEnjoy your meal");
  await page.click("button", "Back");
  await page.holds(isOpen(site.url("/")));
  // Who goes back writes there.
  assert.equal(await page.evaluate("document.activeElement.localName"), "quillmoor-guest");

  await page.holds(shows("What should I know first?"));
  await page.focus("textbox", "Message to Helper");
  await page.write("a".repeat(16_385));
  await page.pressEnter();
  const field = `document.getElementById("text")`;
  await page.holds(`${field}.validationMessage.includes("16384 characters are the most")`);
  assert.equal(await page.evaluate(`${field}.value.length`), 16_385);
  await page.evaluate(`${field}.value = ""`);
  await page.write("I have ");
  await page.evaluate("globalThis.isOld = true; location.reload()");
  await page.holds(`!globalThis.isOld && document.getElementById("text")?.value === "I have "`);
  await write(page, "done it");
  await page.evaluate(`{
    const language = document.getElementById("language");
    language.value = "zh-CN";
    language.dispatchEvent(new Event("change"));
  }`);
  await page.holds(shows('I have read "I have done it"'));
  await write(page, "谢谢", "给 Helper 的消息");
  await page.holds(shows("Helper 正在工作"));
  desktop.signal("SIGINT");
  await page.click("button", "彻底退出");
  assert.equal(await desktop.ended, 0);

  assert.deepEqual(page.errors, []);
  // A machine without a session bus has no tray, and perhaps nothing that keeps it awake.
  const log = desktop.log.replaceAll(/^This (desktop has no tray|computer may fall asleep) .*\n/gm, "");
  assert.match(log, /^The first page is there\nQuillmoor is at work, .* Another Ctrl-C here quits at once\.\n$/);
  assert.match(machine.daemonLog(), /^\S+ Daemon \d+ is ready\n\S+ Daemon \d+ has ended\n$/);
  await machine.untilQuiet();
});

test("a draft is there after a crash, and with its tab and what that site may do after a restart", async (context) => {
  const site = await servePages({ "/": WEATHER });
  context.after(() => site.close());
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.focus("textbox", "Message to Helper");
  await page.evaluate("globalThis.isOld = true");
  await page.write("Is it going to");
  page.crash();
  await page.holds(`!globalThis.isOld && document.getElementById("text")?.value === "Is it going to"`);
  await browse(page, site.url("/"));
  assert.equal(await letAgent(page, "wait", "Position: prompt"), "Done");
  assert.equal(await letAgent(page, "click", "Where am I?"), "Done");
  await page.click("checkbox", "记住此网站的选择");
  await page.click("button", "允许");
  assert.equal(await letAgent(page, "wait", "Position: granted"), "Done");
  assert.equal(await desktop.quit(), 0, desktop.log);

  const next = machine.start();
  const reopened = await machine.page();
  await reopened.holds(`document.getElementById("text").value === "Is it going to"`);
  await reopened.holds(isOpen(site.url("/")));
  assert.equal(await letAgent(reopened, "wait", "Position: granted"), "Done");
  assert.equal(await next.quit(), 0, next.log);
});

test("what is sent while the desktop quits is answered after the next start", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.focus("textbox", "Message to Helper");
  await page.write("Good night");
  // A busy page hears of Enter a moment later.
  const enter = `{
    const end = Date.now() + 300;
    while (Date.now() < end);
    document.getElementById("write").requestSubmit();
  }`;
  const sent = page.evaluate(enter).catch(() => {}); // The page may go before it answers.
  assert.equal(await desktop.quit(), 0, desktop.log);
  await sent;

  const next = machine.start();
  await (await machine.page()).holds(shows('I have read "Good night"'));
  assert.equal(await next.quit(), 0, next.log);
});
