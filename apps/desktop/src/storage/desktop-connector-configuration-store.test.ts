/*
 * Saves and loads the connector document in an in-memory database. One test has two writers name
 * the same revision; the other feeds in values that can't be stored and expects one and the same
 * error for them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openConnectorConfigurationDatabase } from "@quillmoor/document-storage/older-desktop-stores";
import { emptyConnectorConfiguration } from "@quillmoor/workbench-runtime/connector-configuration";
import { DesktopConnectorConfigurationStore } from "./desktop-connector-configuration-store.ts";

const openConnectors = () => new DesktopConnectorConfigurationStore(openConnectorConfigurationDatabase(":memory:"));

test("of two saves with one revision one wins, and the other gets the current document", () => {
  const connectors = openConnectors();
  assert.deepEqual(connectors.load(), { revision: 0, value: emptyConnectorConfiguration });
  const value = {
    version: 1,
    connectors: [{ id: "git", hostId: "here", server: "git", title: "Git" }],
    selections: [],
  };
  const record = { revision: 1, value };
  assert.deepEqual(connectors.compareAndSet(0, value), { updated: true, record });
  // The loser gets the winner's record back, so it can go on from revision 1 without another load.
  assert.deepEqual(connectors.compareAndSet(0, emptyConnectorConfiguration), { updated: false, record });
  assert.deepEqual(connectors.load(), record);
});

test("a save is refused when its revision or its text is impossible", () => {
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  let doubled: unknown[] = [];
  // Only 41 lists exist in memory, but written out they would be 2^40 innermost ones. The refusal
  // has to come before such a text is built.
  for (let level = 0; level < 40; level++) doubled = [doubled, doubled];
  for (const [revision, value] of [
    [-1, emptyConnectorConfiguration],
    ["0", emptyConnectorConfiguration],
    [0, undefined],
    [0, cycle],
    [0, doubled],
    [0, { version: 1n }],
    [0, { title: "a".repeat(1_048_576) }],
  ]) {
    assert.throws(() => openConnectors().compareAndSet(revision, value), {
      message: "Invalid Connector configuration write",
    });
  }
});
