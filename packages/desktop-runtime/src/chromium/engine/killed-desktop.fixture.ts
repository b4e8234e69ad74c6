// A desktop that shows a page and tells so, and then waits until it is killed.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { openDesktopRuntime } from "../../open.ts";

const [profile, address, isolated] = process.argv.slice(2) as [string, string, string?];
const runtime = await openDesktopRuntime("quillmoor-test");
await runtime.takeProfile(profile, join(profile, "desktop.sock"));
if (isolated !== undefined) {
  // As in a snap: nobody reaches the engine's socket, so a second start asks for the window.
  await runtime.partition().userAgent();
  rmSync(join(runtime.partition().storagePath, "SingletonSocket"));
}
const window = runtime.createWindow({
  title: "Test",
  bounds: { width: 400, height: 300 },
  partition: runtime.partition(),
});
await window.page.load(address);
console.log("shown");
