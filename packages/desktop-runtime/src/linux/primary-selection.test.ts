import { test } from "node:test";
import { promisify } from "node:util";
import { missingForWindows, openDisplay } from "../chromium/display.fixture.ts";
import { PrimarySelection } from "./primary-selection.ts";
import { XScreen } from "./x-screen.ts";

const skip = missingForWindows() ?? false;

test("who logs in again while the desktop runs can still paste what they select", { skip }, async (t) => {
  const selection = new PrimarySelection();
  t.after(() => selection.end());
  const logOut = await openDisplay();
  await selection.take("before");
  logOut();
  t.after(await openDisplay());
  await selection.take("after");
  const { client } = (await XScreen.open())!;
  t.after(() => client.terminate());
  while ((await promisify(client.GetSelectionOwner).call(client, client.atoms.PRIMARY)) === 0);
});
