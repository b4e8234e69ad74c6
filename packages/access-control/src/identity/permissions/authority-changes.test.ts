import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { AuthorityChanges } from "./authority-changes.ts";

test("a listener hears every store over its database, once each time", () => {
  const { database } = openTestServerDatabase();
  const [actors, members] = [new AuthorityChanges(database), new AuthorityChanges(database)];
  const elsewhere = new AuthorityChanges(openTestServerDatabase().database);
  const heard: string[] = [];
  const both = () => heard.push("both");
  actors.subscribe(() => {
    heard.push("first");
    throw new Error("A failing listener stops nobody");
  });
  actors.subscribe(both);
  const { subscribe } = members;
  const unsubscribe = subscribe(both);
  elsewhere.subscribe(() => heard.push("elsewhere"));

  members.emit();
  assert.deepEqual(heard, ["first", "both"]);
  unsubscribe();
  unsubscribe();
  members.emit();
  assert.deepEqual(heard.splice(0), ["first", "both", "first", "both"]);
});

test("a closing store notifies everyone once more and then hears nothing, while the others go on", () => {
  const { database } = openTestServerDatabase();
  const [closing, staying] = [new AuthorityChanges(database), new AuthorityChanges(database)];
  const heard: string[] = [];
  closing.subscribe(() => heard.push("closing"));
  staying.subscribe(() => heard.push("staying"));
  closing.close();
  assert.deepEqual(heard.splice(0), ["closing", "staying"]);
  staying.emit();
  new AuthorityChanges(database).emit();
  assert.deepEqual(heard, ["staying", "staying"]);
});
