/*
 * Runs the port against a real store in an in-memory database, a new one for each test. The tests
 * follow a resource through its life: the first write at revision 0, later writes that must name
 * the current revision, eviction, listing and clearing. A table of bad inputs then pins down which
 * check refuses each of them, and the last test sits exactly on the size limits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SqliteClientResources } from "@quillmoor/document-storage/client-resources";
import { openClientResourcesDatabase } from "@quillmoor/document-storage/older-desktop-stores";
import { createDesktopClientResourcePort } from "./desktop-client-resource-port.ts";

function openResources() {
  const store = new SqliteClientResources(openClientResourcesDatabase(":memory:"));
  return createDesktopClientResourcePort(() => store);
}

const draft = { namespace: "server", name: "composer-draft", id: "1", authority: "local" };
const catalog = { ...draft, name: "thread-catalog", authority: "remote" };
/**
 * The two helpers differ in the version alone: the port takes version 1 for local texts and
 * version 2 for the remote catalog.
 */
const text = (value: unknown, savedAt = 1) => ({ version: 1, savedAt, value });
const threads = (value: unknown, savedAt = 1) => ({ version: 2, savedAt, value });

test("of two writes with one revision one wins", () => {
  const resources = openResources();
  assert.equal(resources.read(draft), null);
  assert.equal(resources.compareAndSet(draft, 0, text("first")), true);
  // The first write has raised the revision to 1, so a second one that still names 0 changes
  // nothing and gets false instead of an error.
  assert.equal(resources.compareAndSet(draft, 0, text("second")), false);
  // An extra field in the key neither leads to another row nor comes back in the record.
  assert.deepEqual(resources.read({ ...draft, more: 1 }), { revision: 1, ...text("first") });
  // A null value is a record like others: it gets revision 2 and is read back as a record, not as
  // a missing one.
  assert.equal(resources.compareAndSet(draft, 1, text(null, 2)), true);
  assert.deepEqual(resources.read(draft), { revision: 2, ...text(null, 2) });
});

test("the 64 newest remote resources are kept, and all local ones", () => {
  const resources = openResources();
  resources.compareAndSet(draft, 0, text("old", 0));
  // The time of each save equals its id, so 1 is the oldest. Odd and even ids go to two
  // namespaces, which shows that the 64 are counted over all namespaces together.
  for (let id = 1; id <= 65; id += 1) {
    resources.compareAndSet({ ...catalog, namespace: `server ${id % 2}`, id: String(id) }, 0, threads([], id));
  }
  const kept = (id: number) => resources.read({ ...catalog, namespace: `server ${id % 2}`, id: String(id) }) !== null;
  assert.deepEqual([kept(1), kept(2), kept(65)], [false, true, true]);
  // Older than all others, it is the one that goes.
  assert.equal(resources.compareAndSet({ ...catalog, id: "late" }, 0, threads([], 1)), true);
  // The write reported success, yet its own eviction took the row: with time 1 it is older than
  // the 64 kept, whose times are 2 to 65.
  assert.equal(resources.read({ ...catalog, id: "late" }), null);
  // The draft has time 0, older than all catalogs, and stays because eviction looks at remote rows
  // only.
  assert.notEqual(resources.read(draft), null);
});

test("resources of one name are listed, newest first, and cleared together", () => {
  const resources = openResources();
  // b and c share the time 3, so the expected list also fixes the order of a tie: by id, after the
  // newest time.
  for (const [id, savedAt] of Object.entries({ a: 1, b: 3, c: 3 })) {
    resources.compareAndSet({ ...draft, id }, 0, text("", savedAt));
  }
  // Local neighbours in the same namespace, which neither the listing nor the clearing of composer
  // drafts may touch.
  for (const name of ["conversation-draft", "conversation-outbox"]) {
    resources.compareAndSet({ ...draft, name }, 0, text(""));
  }
  resources.compareAndSet(catalog, 0, threads([]));
  const drafts = () => resources.listLocalKeys("server", "composer-draft");
  assert.deepEqual(
    drafts(),
    ["b", "c", "a"].map((id) => ({ ...draft, id })),
  );
  resources.clearRemoteNamespace("other");
  assert.notEqual(resources.read(catalog), null);
  resources.clearRemoteNamespace("server");
  assert.equal(resources.read(catalog), null);
  resources.clearLocalResource("server", "composer-draft");
  assert.deepEqual(drafts(), []);
  assert.equal(resources.listLocalKeys("server", "conversation-draft").length, 1);
});

const identity = "Invalid client resource identity";
const record = "Invalid client resource record";
const resource = "Unsupported desktop client resource";
const version = "Unsupported desktop client resource version";

// Each row spoils one thing in an otherwise good write. The message tells which check spoke:
// identity for the shape of the key, resource for its name and authority, record for the revision
// and time, version for the format and type of the value.
for (const [why, key, revision, value, message] of [
  ["its key is a list", [draft], 0, text(""), identity],
  ["its key has no id", { ...draft, id: "" }, 0, text(""), identity],
  ["its name is unknown", { ...draft, name: "notes" }, 0, text(""), resource],
  ["a catalog is local", { ...catalog, authority: "local" }, 0, threads([]), resource],
  ["its revision is a text", draft, "0", text(""), record],
  ["its time is in nanoseconds", draft, 0, text("", 1e18), record],
  ["its time is a fraction", draft, 0, text("", 0.5), record],
  ["a catalog is in the first format", catalog, 0, text([]), version],
  ["a draft is in the second format", draft, 0, threads(""), version],
  ["a draft is an object", draft, 0, text({}), version],
  ["a catalog has over 1 MiB", catalog, 0, threads("a".repeat(1_048_575)), "Extension storage quota exceeded"],
  ["a draft has over 16 MiB", draft, 0, text("a".repeat(16_777_215)), "Extension storage quota exceeded"],
] as const) {
  test(`a resource is refused when ${why}`, () => {
    const resources = openResources();
    assert.throws(() => resources.compareAndSet(key, revision, value), { message });
  });
}

test("the longest catalog and the longest draft are kept", () => {
  const resources = openResources();
  // The limit counts the JSON text with its two quotes: 1,048,574 + 2 is exactly 1,048,576. One
  // more letter is refused in the table above.
  assert.equal(resources.compareAndSet(catalog, 0, threads("a".repeat(1_048_574))), true);
  // Likewise 16,777,214 + 2 is 16,777,216, the larger limit that local drafts have.
  assert.equal(resources.compareAndSet(draft, 0, text("a".repeat(16_777_214))), true);
  assert.equal(resources.read(draft)?.value, "a".repeat(16_777_214));
});
