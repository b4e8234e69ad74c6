import { openDesktopRuntime } from "../open.ts";
import { contractSuite } from "../testing/contract-suite.ts";
import { useTestEngine } from "../testing/test-engine.ts";

contractSuite("a headless engine", async () => {
  await useTestEngine();
  const runtime = await openDesktopRuntime("quillmoor-test");
  return { runtime, end: () => runtime.close() };
});
