import assert from "node:assert/strict";
import { test } from "node:test";
import type { EnginePage } from "../page/page.ts";
import { setBounds } from "./window-bounds.ts";

test("once a page begins to close, the engine gets no command about its window, which could crash it", async () => {
  const sent: string[] = [];
  const send = async (method: string) => {
    sent.push(method);
    page.closing = true;
    return { windowId: 1 };
  };
  const page = { closing: false, destroyed: false, session: Promise.resolve({ targetId: "1", parent: { send } }) };
  const change = () => setBounds(page as unknown as EnginePage, { windowState: "normal" });
  await assert.rejects(change);
  await assert.rejects(change);
  assert.deepEqual(sent, ["Browser.getWindowForTarget"]);
});
