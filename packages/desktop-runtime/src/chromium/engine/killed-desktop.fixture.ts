// A desktop that shows a page and tells so, and then waits until it is killed.
import { join } from "node:path";
import { openDesktopRuntime } from "../../open.ts";

const [profile, address] = process.argv.slice(2) as [string, string];
const runtime = await openDesktopRuntime("quillmoor-test");
await runtime.takeProfile(profile, join(profile, "desktop.sock"));
const window = runtime.createWindow({
  title: "Test",
  bounds: { width: 400, height: 300 },
  partition: runtime.partition(),
});
await window.page.load(address);
console.log("shown");
