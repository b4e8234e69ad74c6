import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openDesktopRuntime } from "../open.ts";
import { useTestEngine } from "../testing/test-engine.ts";
import { BareEngine } from "./engine/bare-engine.fixture.ts";

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "first-page-bench-"));
const file = join(directory, "page.html");
writeFileSync(file, `<!doctype html><title>First</title>${"<p>Some text</p>".repeat(1000)}`);
const url = pathToFileURL(file).href;

await reportComparedTimes(
  "The desktop's first page, from the start of its engine to its end",
  async () => {
    const runtime = await openDesktopRuntime("quillmoor-bench");
    await runtime.takeProfile(directory, join(directory, "desktop.sock"));
    const bounds = { width: 800, height: 600 };
    const window = runtime.createWindow({ title: "Bench", bounds, partition: runtime.partition(), bridgeScript: "" });
    await window.page.load(url);
    await runtime.close();
  },
  async () => {
    const bare = new BareEngine(join(directory, "bare"));
    await bare.openPage(url);
    await bare.end();
  },
  "a bare engine's",
  // Each step of the start is needed, from the script in the page to the window's first place. It takes 1.28 to 1.34.
  1.5,
);

rmSync(directory, { recursive: true });
