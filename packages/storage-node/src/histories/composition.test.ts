/*
 * Checks how a set of migration histories is validated, hashed and installed. Small made-up chains
 * go through `compose`, with one part replaced per case, and the expected message tells which rule
 * refused it. Adoption maps are tried on one fixed lineage through `adopting`. The last test
 * follows a registry from its first install to the point where its choice is final.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  createServerMigrationRegistry,
  SERVER_DATA_CONTRACT,
  SERVER_MIGRATION_CONTRACT_HASH,
} from "../composition-registry.ts";
import { SERVER_MIGRATIONS } from "../server-migrations.ts";
import type { LineageAdoptionTarget, ServerMigrationComposition } from "../types.ts";
import { createServerMigrationComposition, type ServerMigrationCompositionInput } from "./composition.ts";

/**
 * Four steps whose SQL is just a word: the texts are compared and hashed here, not run. `chain`
 * can be called this early because function declarations are hoisted.
 */
const canonical = chain("one", "two", "three", "four");
const notes = { id: "notes", objectPrefix: "notes_", migrations: chain("notes one", "notes two") };

test("the published set of histories has the hash under which it was published", () => {
  assert.deepEqual(SERVER_DATA_CONTRACT, {
    productVersion: "0.3.0",
    store: "server",
    migrationVersion: SERVER_MIGRATIONS.length,
    hash: SERVER_MIGRATION_CONTRACT_HASH,
  });
});

test("the hash covers names and texts, not the product version or foreign fields", () => {
  const hash = (input: Partial<ServerMigrationCompositionInput>) => compose(input).contract.hash;
  const [first, ...others] = canonical;
  assert.equal(hash({ productVersion: "2" }), hash({}));
  // The additional `author` field must not reach the hash, or equal histories would count as
  // different.
  assert.equal(hash({ canonical: [{ ...first!, author: "me" } as (typeof canonical)[number], ...others] }), hash({}));
  assert.equal(hash({ extensions: [] }), hash({}));
  assert.notEqual(hash({ canonical: [{ ...first!, name: "uno" }, ...others] }), hash({}));
  assert.notEqual(hash({ extensions: [notes] }), hash({}));
  // The hash that was really computed travels as the error's cause.
  assert.throws(() => compose({ expectedHash: "0".repeat(64) }), {
    message: "Server migration contract hash mismatch",
    cause: hash({}),
  });
});

// Each input replaces one part of a valid composition. Versions 1 and 3 leave a gap. `Array(2)`
// has a length but no elements, and array callbacks such as `every` skip holes. "core" is refused
// as an id because the canonical chain goes by that family name. "notes_more_" begins with
// "notes_", so one object could belong to both families.
for (const [message, input] of [
  ["Invalid Server migration composition", { alternates: undefined }],
  ["Invalid Server migration composition", { productVersion: "" }],
  ["Invalid Server migration chain", { canonical: [] }],
  ["Invalid Server migration identity", { canonical: [canonical[0], canonical[2]] }],
  ["Invalid Server migration identity", { canonical: [{ version: 1, name: "a\0b", sql: "SELECT 1" }] }],
  // A list with a hole in it
  ["Invalid Server migration identity", { canonical: Array(2) }],
  ["Invalid Server extension families", { extensions: null }],
  ["Invalid Server extension family id", { extensions: [{ ...notes, id: "core" }] }],
  ["Invalid Server extension family id", { extensions: [notes, { ...notes, objectPrefix: "other_" }] }],
  ["Invalid Server extension object prefix", { extensions: [{ ...notes, objectPrefix: "schema_notes_" }] }],
  [
    "Overlapping Server extension object prefixes",
    { extensions: [notes, { ...notes, id: "more", objectPrefix: "notes_more_" }] },
  ],
  ["Invalid Server alternate history", { alternates: [{ id: "a b", migrations: canonical }] }],
] as const) {
  // `JSON.stringify` leaves out undefined values, so the first title shows `{}`. The cut at 80
  // characters keeps titles short.
  test(`"${message}" for ${JSON.stringify(input).slice(0, 80)}`, () => {
    assert.throws(() => compose(input as unknown as Partial<ServerMigrationCompositionInput>), { message });
  });
}

test("a lineage may merge migrations of one family into one step", () => {
  const { alternates } = adopting([[core(1)], [core(2), core(3)], [family(1), family(2)]]);
  assert.deepEqual(alternates[0]?.adopts?.[1], [core(2), core(3)]);
});

// The lineage has three steps, so a map needs three non-empty entries, and the first two rows
// break that. `core(5)` lies beyond the four canonical steps. `[core(2)]` fails because the first
// step's text is "one" and version 2 reads "two". Adopting 2 and 4 without 3 leaves a hole in the
// core prefix.
for (const [message, adopts] of [
  ["Invalid Server lineage adoption map", [[core(1)], [core(2)]]],
  ["Invalid Server lineage adoption map", [[core(1)], [core(2), core(3)], []]],
  ["Unknown or repeated Server lineage adoption identity", [[core(1)], [core(2), core(3)], [core(1)]]],
  ["Unknown or repeated Server lineage adoption identity", [[core(1)], [core(2), core(3)], [core(5)]]],
  ["A merged Server lineage step must stay inside one family", [[core(1)], [core(2), family(1)], [family(2)]]],
  ["Server lineage step SQL differs from the identity it adopts", [[core(2)], [core(1), core(3)], [core(4)]]],
  [
    "Server lineage adoption must cover a contiguous prefix of each family",
    [[core(1)], [core(2), core(4)], [family(1), family(2)]],
  ],
] as const) {
  test(`an adoption map is refused: ${JSON.stringify(adopts)}`, () => {
    assert.throws(() => adopting(adopts), { message });
  });
}

test("a thread takes one composition, before it first uses any", () => {
  const fallback = compose({});
  const registry = createServerMigrationRegistry(fallback);
  // A clone stands in for a composition passed between threads: equal in content, but a new object
  // that is no longer frozen.
  const chosen = structuredClone(compose({ productVersion: "2" }));
  // Claims version 3 for a chain of four. The refusal comes before anything is stored, so the
  // install that follows still succeeds.
  const broken = { ...chosen, contract: { ...chosen.contract, migrationVersion: 3 } };
  assert.throws(() => registry.install(broken), { message: "Invalid Server data contract" });
  registry.install(chosen);
  registry.install(chosen);
  assert.throws(() => registry.install(fallback), { message: "Server migration composition already installed" });
  // This first `current()` also closes the registry, which is why the last refusal says "in use"
  // where the earlier one says "installed".
  assert.deepEqual(registry.current(), chosen);
  assert.ok(Object.isFrozen(registry.current().canonical[0]));
  // The same object is still accepted after use, because identity is checked before either
  // refusal.
  registry.install(chosen);
  assert.throws(() => registry.install(fallback), { message: "Server migration composition already in use" });
});

function compose(input: Partial<ServerMigrationCompositionInput>): ServerMigrationComposition {
  // `input` is spread last, so an explicit undefined, as in `alternates: undefined`, overrides the
  // default.
  return createServerMigrationComposition({ productVersion: "1", canonical, alternates: [], ...input });
}

/** A lineage that begins like the canonical chain and goes on in texts of its own. */
function adopting(adopts: readonly (readonly LineageAdoptionTarget[])[]): ServerMigrationComposition {
  // Step 1 has the same text as canonical step 1 and may adopt it alone. The other two have texts
  // of their own, which pass only as merged steps, such as "two and three" for core 2 and 3.
  const migrations = chain("one", "two and three", "both notes");
  return compose({ extensions: [notes], alternates: [{ id: "older", migrations, adopts }] });
}

function core(version: number): LineageAdoptionTarget {
  return { family: "core", version };
}

function family(version: number): LineageAdoptionTarget {
  return { family: "notes", version };
}

function chain(...texts: string[]) {
  return texts.map((sql, index) => ({ version: index + 1, name: `step ${index + 1}`, sql }));
}
