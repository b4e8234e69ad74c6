import assert from "node:assert/strict";
import { test } from "node:test";
import {
  callExtensionHook,
  communicationExtension,
  communicationExtensionModule,
  groupCreateOptionValues,
  installCommunicationExtension,
} from "./communication-extension.ts";

const label = { id: "group.option", defaultMessage: "Option" };
const option = (id: string) => ({ id, label, defaultSelected: id === "a" });

// One extension serves a whole thread, so these tests share it and run in order.
test("an extension with malformed options is not installed", () => {
  for (const options of [
    null,
    Array.from({ length: 9 }, (_, index) => option(`o${index}`)),
    [option("a"), option("a")],
    [option("1a")],
    [option("a".repeat(33))],
    [{ ...option("a"), defaultSelected: "yes" }],
    [{ ...option("a"), label: { id: "", defaultMessage: "Option" } }],
  ]) {
    const extension = { groupCreateOptions: options as never };
    assert.throws(() => installCommunicationExtension(extension), { message: "Invalid group creation options" });
  }
  assert.equal(communicationExtension(), undefined);
});

test("one extension is installed, and its hooks and options answer from then on", () => {
  assert.equal(callExtensionHook("channelFiles", "source"), undefined);
  assert.deepEqual(groupCreateOptionValues(undefined), {});

  const extension = {
    groupCreateOptions: [option("a"), option("b")],
    accepts: "source",
    channelFiles(source: string) {
      return source === this.accepts;
    },
    arrival: async () => "later",
  };
  installCommunicationExtension(extension, "file:///extension.js");
  assert.equal(communicationExtensionModule(), "file:///extension.js");
  installCommunicationExtension(extension);
  assert.equal(communicationExtensionModule(), undefined);
  assert.throws(() => installCommunicationExtension({}), { message: "Communication extension already installed" });

  assert.equal(callExtensionHook("channelFiles", "source"), true);
  assert.throws(() => callExtensionHook("arrival", null as never, null as never, {}, {}, "message"), /synchronous/);

  assert.deepEqual(groupCreateOptionValues(undefined), { a: false, b: false });
  assert.deepEqual(groupCreateOptionValues({ a: true }), { a: true, b: false });
  for (const invalid of [null, ["a"], "a", { c: true }, { a: "yes" }]) {
    assert.throws(() => groupCreateOptionValues(invalid), { message: "invalid_input" });
  }
});
