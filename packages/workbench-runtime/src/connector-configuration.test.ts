import assert from "node:assert/strict";
import { test } from "node:test";
import { parseConnectorConfiguration } from "./connector-configuration.ts";

const git = { id: "git", hostId: "here", server: "git", title: " Git " };
const managed = { ...git, id: "managed git", kind: "managed" };
const chosen = { scopeId: "project", hostId: "here", connectorIds: ["git", "managed git"] };
const connectors = (count: number) => Array.from({ length: count }, (_, n) => ({ ...git, id: `${n}`, server: `${n}` }));
const selections = (count: number) => Array.from({ length: count }, (_, n) => ({ ...chosen, scopeId: `${n}` }));

function configuration(changes: object = {}) {
  return { version: 1, connectors: [git, managed], selections: [chosen], ...changes };
}

test("a configuration comes back as it is, up to its limits", () => {
  for (const value of [
    configuration(),
    configuration({ connectors: connectors(128), selections: [] }),
    configuration({ selections: selections(4096) }),
  ]) {
    assert.deepEqual(parseConnectorConfiguration(value), value);
  }
});

for (const [message, ...values] of [
  [
    "Invalid Connector configuration",
    [],
    configuration({ version: 2 }),
    configuration({ more: 1 }),
    configuration({ connectors: connectors(129) }),
    configuration({ selections: selections(4097) }),
    configuration({ connectors: new Array(1), selections: [] }),
    configuration({ connectors: [{ ...git, more: 1 }] }),
    configuration({ selections: [{ ...chosen, more: 1 }] }),
  ],
  ["Invalid Connector kind", configuration({ connectors: [{ ...git, id: "", kind: "custom" }] })],
  [
    "Invalid Connector identity",
    configuration({ connectors: [{ ...git, title: "  " }] }),
    configuration({ connectors: [{ ...git, server: "a".repeat(513) }] }),
    configuration({ selections: [{ ...chosen, scopeId: "" }] }),
  ],
  [
    "Duplicate Connector configuration",
    configuration({ connectors: [git, { ...git, server: "other" }] }),
    configuration({ connectors: [git, { ...git, id: "other" }] }),
  ],
  ["Invalid Connector selection", configuration({ selections: [{ ...chosen, connectorIds: Array(129).fill("git") }] })],
  [
    "Foreign Connector selection",
    configuration({ selections: [{ ...chosen, hostId: "there" }] }),
    configuration({ selections: [{ ...chosen, connectorIds: ["git", "git"] }] }),
  ],
  ["Duplicate Connector selection", configuration({ selections: [chosen, { ...chosen, connectorIds: [] }] })],
] as [string, ...unknown[]][]) {
  test(`a configuration is refused: ${message}`, () => {
    for (const value of values) assert.throws(() => parseConnectorConfiguration(value), { name: "TypeError", message });
  });
}
