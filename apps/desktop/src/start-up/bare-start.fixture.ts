// For the benchmark beside this: all that the desktop loads, and a page in an engine, with nothing between them.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BareEngine } from "@quillmoor/desktop-runtime/chromium/engine/bare-engine.fixture";
import { useTestEngine } from "@quillmoor/desktop-runtime/testing/test-engine";
import "./start-desktop.ts";

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "bare-start-"));
const engine = new BareEngine(directory);
await engine.openPage(`${process.argv[2]}/index.html`);
await engine.end();
rmSync(directory, { recursive: true, maxRetries: 5 });
