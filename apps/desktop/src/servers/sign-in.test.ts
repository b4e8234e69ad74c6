import assert from "node:assert/strict";
import { test } from "node:test";
import { RemoteServer } from "@quillmoor/stand-ins/remote-server";
import { TestMachine } from "../testing/test-machine.ts";

test("a person signs in at a server in a window of its own, and the page talks to it", async (context) => {
  const machine = await TestMachine.open(context);
  const server = await RemoteServer.start();
  context.after(() => server.close());
  const desktop = machine.start();
  const workbench = await machine.page();
  await workbench.holds("document.readyState === 'complete' && 'quillmoorDesktop' in window");
  await workbench.evaluate(`void quillmoorDesktop.servers.prepare("sign-in", "${server.origin}").then((connection) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => {
      if (data.type === "open") port1.postMessage("Good morning");
      else document.title = JSON.stringify(data);
    };
    postMessage({ type: "quillmoor:connect-desktop-server", ...connection }, location.origin, [port2]);
  })`);
  const signIn = await machine.page(/__quillmoor_auth/, "server-*");
  await signIn.click("button", "Sign in");
  await workbench.holds(`document.title === '{"type":"message","data":"Good morning"}'`);
  assert.equal(server.requests.includes("GET /"), false);
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});
