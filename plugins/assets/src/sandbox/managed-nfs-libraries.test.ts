/*
 * Covers declared libraries from registration to the view that others get. The tests follow the
 * revision closely, since register takes the one its caller last saw and each write raises it by
 * one. The refused shapes are tried twice, once through register and once as a document already in
 * the vault, because both ways must lead to the same error.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { ManagedNfsLibraries, type ManagedNfsLibrary } from "./managed-nfs-libraries.ts";

/**
 * The two lists belong together by position: small was verified with template-1 and large with
 * template-2.
 */
const library: ManagedNfsLibrary = {
  id: "shared",
  name: "Shared docs",
  kind: "nfs",
  managedBy: "e2b",
  mountPath: "/shared",
  credentialId: "credential-1",
  credentialGeneration: "1",
  volumeId: "volume-1",
  environmentIds: ["small", "large"],
  templateIds: ["template-1", "template-2"],
  verifiedAt: "2027-01-01T00:00:00Z",
};
const credential = { credentialId: "credential-1", credentialGeneration: "1" };

/**
 * The vault is returned too, so that a test can write a document without going through register.
 */
function openLibraries() {
  const { vault } = openTestVault();
  return { vault, libraries: new ManagedNfsLibraries(vault) };
}

test("a library is bound to those environments that are still as it was verified", () => {
  const { libraries } = openLibraries();
  assert.deepEqual(libraries.snapshot([]), { revision: 0, libraries: [] });
  libraries.register(library, 0);
  // Has no credential, volume or template ids, and the strict comparison would fail if the view
  // gave one away.
  const view = {
    id: "shared",
    name: "Shared docs",
    kind: "nfs",
    managedBy: "e2b",
    mountPath: "/shared",
    verifiedAt: library.verifiedAt,
    source: "platform",
  };
  // Only large matches. The binding of small has the template that belongs to large, and other
  // isn't among the library's environments although its template is.
  const bindings = [
    { environmentId: "small", templateId: "template-2", ...credential },
    { environmentId: "large", templateId: "template-2", ...credential },
    { environmentId: "other", templateId: "template-1", ...credential },
  ];
  assert.deepEqual(libraries.snapshot(bindings).libraries, [
    { ...view, environmentIds: ["large"], status: "configured" },
  ]);
  // A new generation undoes every match, yet the library stays listed, as unavailable and without
  // environments.
  const renewed = bindings.map((binding) => ({ ...binding, credentialGeneration: "2" }));
  assert.deepEqual(libraries.snapshot(renewed).libraries, [{ ...view, environmentIds: [], status: "unavailable" }]);
});

test("a library is replaced under its id, and 32 are the most", () => {
  const { libraries } = openLibraries();
  // The count doubles as the expected revision: it is 0 before the first write and 32 after the
  // last.
  for (let count = 0; count < 32; count += 1) libraries.register({ ...library, id: `library-${count}` }, count);
  // Allowed at the limit, since the old entry is taken out before the new one is counted: 31 and 1
  // make 32.
  libraries.register({ ...library, id: "library-0", name: "New" }, 32);
  assert.equal(libraries.read().libraries.at(-1)!.name, "New");
  assert.throws(() => libraries.register(library, 33), { message: "library_limit" });
  // Too many as well, but the stale revision is noticed first.
  assert.throws(() => libraries.register(library, 32), { message: "library_conflict" });
  // 32 additions and one replacement make 33 writes, so the two refused calls stored nothing.
  assert.deepEqual([libraries.read().revision, libraries.read().libraries.length], [33, 32]);
});

// Array(1) has a length of 1 but no item, so the lengths agree and only the gap is wrong. The
// thirteenth month fits the pattern for a date and fails when it is parsed.
for (const [why, change] of [
  ["a name with a space before it", { name: " Shared" }],
  ["another mount path", { mountPath: "/mnt" }],
  ["more environments than templates", { templateIds: ["template-1"] }],
  ["one environment twice", { environmentIds: ["small", "small"] }],
  ["a gap among its environments", { environmentIds: Array(1), templateIds: ["template-1"] }],
  ["no environment", { environmentIds: [], templateIds: [] }],
  ["a day without time", { verifiedAt: "2027-01-01" }],
  ["a time that never was", { verifiedAt: "2027-13-01T00:00:00Z" }],
  ["a further member", { note: "" }],
] as const) {
  test(`a library is refused for ${why}, new or stored`, () => {
    const { vault, libraries } = openLibraries();
    const broken = { ...library, ...change } as unknown as ManagedNfsLibrary;
    assert.throws(() => libraries.register(broken, 0), { message: "invalid_library" });
    // Must be the name that ManagedNfsLibraries uses; under another, read would find no document
    // and return an empty list.
    const name = "document-managed-nfs-libraries";
    // Expects revision 0, which holds because the refused registration wrote nothing.
    vault.writeDocument(PLATFORM_ASSET_SCOPE, name, 0, { version: 1, libraries: [broken] });
    assert.throws(() => libraries.read(), { message: "invalid_library" });
  });
}
