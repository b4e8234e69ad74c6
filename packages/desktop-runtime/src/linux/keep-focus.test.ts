import assert from "node:assert/strict";
import { test } from "node:test";
import { promisify } from "node:util";
import { missingForWindows, openDisplay } from "../chromium/display.fixture.ts";
import { keepFocus } from "./keep-focus.ts";
import { XScreen } from "./x-screen.ts";

const skip = missingForWindows() ?? false;

test("a window opens also when nobody has the person's keys any more", { skip }, async (t) => {
  t.after(await openDisplay());
  const screen = (await XScreen.open())!;
  t.after(() => screen.close());
  const { client, root } = screen;
  const property = await promisify(client.InternAtom).call(client, false, "_NET_ACTIVE_WINDOW");
  // As window managers do.
  const giveKeys = async (window: number) => {
    const value = Buffer.alloc(4);
    value.writeUInt32LE(window);
    client.ChangeProperty(0, root, property, client.atoms.WINDOW, 32, value);
    await screen.read(root, property);
  };
  await giveKeys(client.AllocID());
  const opened = await keepFocus("quillmoor-test", async () => {
    await giveKeys(0);
    return "opened";
  });
  assert.equal(opened, "opened");
});
