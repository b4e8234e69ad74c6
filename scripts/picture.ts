// Takes the picture of the window that the README shows.
import { writeFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { shows, TestMachine, write } from "../apps/desktop/src/testing/test-machine.ts";
import { servePages } from "../packages/desktop-runtime/src/testing/serve-pages.ts";

const PICTURE = new URL("../docs/window.png", import.meta.url);
const BUILDS = `<!doctype html><title>Builds</title>
<style>
  body { font: 15px system-ui; margin: 28px; color: #1f2328 }
  table { border-collapse: collapse; width: 100% }
  td { border-top: 1px solid #d8dee4; padding: 11px 4px }
  td:first-child { border-left: 8px solid #2da44e; padding-left: 12px }
  tr:first-child td:first-child { border-left-color: #cf222e }
  td:last-child { text-align: right; color: #656d76 }
</style>
<h1>Builds</h1>
<table>
  <tr><td>Search finds what was written in brackets<td>9 minutes ago
  <tr><td>Channels keep their order when a member leaves<td>1 hour ago
  <tr><td>Backups are named after their day<td>3 hours ago
  <tr><td>A torn last line is cut off<td>yesterday
</table>`;

const closers: (() => unknown)[] = [];
const context = { after: (close: () => unknown) => void closers.push(close) };
const site = await servePages({ "/builds": BUILDS });
context.after(() => site.close());
const machine = await TestMachine.open(context);
machine.start();
const page = await machine.page();
await page.setColourScheme("light");
await page.setSize(1000, 620);
await write(page, "The last build has failed. Can you have a look?");
await page.holds(shows("What should I know first?"));
await write(page, "It passed before the change to the search.");
await page.click("button", "Browser");
await page.write(site.url("/builds"));
await page.pressEnter();
await page.holds(`document.querySelector("quillmoor-guest")?.getAttribute("guest-title") === "Builds"`);
await page.holds(shows("A real engine would get to work now."));
// The browser draws a page a moment after it has come.
await pause(2000);
writeFileSync(PICTURE, await page.picture());
for (const close of closers) await close();
