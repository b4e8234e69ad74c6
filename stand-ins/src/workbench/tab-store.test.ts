import assert from "node:assert/strict";
import { test } from "node:test";
import { TabStore } from "./tab-store.ts";

test("a page with an endless address and title can't keep the other tabs from being stored", async () => {
  const kept: Record<string, string> = {};
  const store = new TabStore({
    read: async () => kept,
    write: async (key, value) => {
      if (value.length > 65_536) throw new Error("Invalid private storage value");
      kept[key] = value;
    },
  });
  const [shop, drawing] = [
    { id: "1", url: "https://shop.example/cart", title: "Shop" },
    { id: "2", url: `https://draw.example/#${"x".repeat(100_000)}`, title: "t".repeat(100_000) },
  ];
  await store.save({ isOpen: true, selected: "1", tabs: [shop!, drawing!] });
  const { tabs } = await store.read();
  assert.deepEqual(tabs, [shop, { id: "2", url: "https://draw.example", title: "t".repeat(200) }]);
});
