import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { DrivenPage, drivenPath, shownOutside } from "./engine-driver.ts";

const PAGE = `<title>Questions</title><input aria-label="Name"><p></p><div></div><script>
  const root = document.querySelector("div").attachShadow({ mode: "closed" });
  root.innerHTML = "<button>Quit</button>";
  root.querySelector("button").onclick = ({ isTrusted }) => {
    document.querySelector("p").textContent = isTrusted + " " + document.querySelector("input").value;
  };
</script>`;

test("a page is driven as a person would, also where its own scripts can't look", async (context) => {
  const directory = mkdtempSync(join(tmpdir(), "qm-driver-"));
  const PATH = await drivenPath(join(directory, "bin"));
  const args = ["--headless", `--user-data-dir=${directory}/engine`, `data:text/html,${encodeURIComponent(PAGE)}`];
  const engine = spawn("chromium", args, { env: { ...process.env, PATH }, stdio: "ignore" });
  context.after(async () => {
    const ended = once(engine, "exit");
    engine.kill();
    await ended;
    rmSync(directory, { recursive: true, maxRetries: 5 });
  });

  const page = await DrivenPage.open(join(directory, "engine"), /^data:/);
  await page.click("textbox", "Name");
  await page.write("Ann");
  await page.click("button", "Quit");
  await page.holds(`document.querySelector("p").textContent === "true Ann"`);
  assert.equal((await page.picture()).subarray(1, 4).toString(), "PNG");

  execFileSync("xdg-open", ["https://a.example"], { env: { ...process.env, PATH } });
  assert.deepEqual(shownOutside(join(directory, "bin"), "xdg-open"), ["https://a.example"]);
});
