/*
 * Answers the directory dialogs by hand and checks what the page's request gets: a normalized
 * path, null after cancelling, or a failure.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openWorkbench } from "../testing/open-workbench.ts";
import { registerProjectRequests } from "./project-folder-picker.ts";

test("one dialog answers all who ask for a project's directory, and only a directory will do", async (context) => {
  const { desktop, runtime, page } = await openWorkbench(context);
  registerProjectRequests(desktop);
  const pick = () => page.side.invoke("quillmoor:project-folder-pick");
  // Both requests are made before the dialog is answered, so they share it.
  const picks = [pick(), pick()];
  const dialog = await runtime.directoryPickers.next();
  assert.equal(dialog.on, desktop.mainWindow);
  dialog.choose(`${import.meta.dirname}/../bridge`);
  assert.deepEqual(await Promise.all(picks), [import.meta.dirname, import.meta.dirname]);

  const cancelled = pick();
  (await runtime.directoryPickers.next()).cancel();
  assert.equal(await cancelled, null);

  // A file, a path that doesn't exist and a relative path.
  for (const wrong of [import.meta.filename, `${import.meta.dirname}/none`, "."]) {
    const refused = pick();
    (await runtime.directoryPickers.next()).choose(wrong);
    await assert.rejects(refused, { message: "Select a valid project directory" });
  }
  // One shared dialog, one cancelled and three refused make five; the request without a window
  // fails before it opens another.
  assert.equal(runtime.directoryPickers.all.length, 5);
  desktop.mainWindow = null;
  await assert.rejects(pick(), { message: "No active project window" });
});
