import assert from "node:assert/strict";
import { test } from "node:test";
import { openDesktop } from "../testing/open-desktop.ts";
import { stopRuntime } from "./stop-runtime.ts";

test("everything is stopped whatever fails, and all failures are told in order", async (t) => {
  const { desktop, runtime } = await openDesktop(t);
  const stopped: string[] = [];
  const failing = (name: string) => () => {
    stopped.push(name);
    throw new Error(name);
  };
  const failingLater = (name: string) => async () => failing(name)();
  Object.assign(desktop, {
    mainWindowFrameBinding: { flush: failing("frame") },
    desktopUpdates: { close: failing("updates") },
    speech: { close: failingLater("speech") },
    clientDatabase: { database: { close: failing("database") } },
    accountAttachment: { close: failing("account") },
    daemonManager: { shutdown: failingLater("daemon") },
    loopbackHost: { close: failingLater("server") },
    productStorage: { flush: failingLater("settings") },
    browserMetadata: { flush: failingLater("browser") },
  });
  desktop.daemonBridges.add({ close: failing("bridge") });
  desktop.remoteWindows.add(
    runtime.createWindow({ title: "", bounds: { width: 9, height: 9 }, partition: runtime.partition() }),
  );
  const expected = [
    "frame",
    "updates",
    "speech",
    "database",
    "bridge",
    "account",
    "settings",
    "browser",
    "daemon",
    "server",
  ];
  await assert.rejects(stopRuntime(desktop), (error: AggregateError) => {
    assert.equal(error.message, "Desktop shutdown failed");
    assert.deepEqual(
      error.errors.map(({ message }) => message),
      expected,
    );
    return true;
  });
  assert.deepEqual(stopped.toSorted(), expected.toSorted());
  assert.deepEqual(runtime.windows, [desktop.mainWindow]);
});
