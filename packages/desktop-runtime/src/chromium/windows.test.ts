import { test } from "node:test";
import { openDesktopRuntime } from "../open.ts";
import { contractSuite } from "../testing/contract-suite.ts";
import { missingForWindows, openDisplay } from "./display.fixture.ts";

const missing = missingForWindows();

if (missing !== null) test("real windows", { skip: missing });
else {
  contractSuite("real windows", async () => {
    const closeDisplay = await openDisplay();
    const runtime = await openDesktopRuntime("quillmoor-test");
    return { runtime, end: () => runtime.close().finally(closeDisplay) };
  });
}
