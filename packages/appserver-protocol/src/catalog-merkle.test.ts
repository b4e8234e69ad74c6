/*
 * Pins the hashes of the catalog tree and checks that every way of making a tree agrees on them.
 * Most tests start from the same 300 rows and compare root hashes; where reuse matters, they
 * compare the leaf objects themselves.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type CatalogRoot, type CatalogRow, catalogMerkle } from "./catalog-merkle.ts";

const { build, buildAsync, bucket, combine, empty, hash, leaves, replace, set } = catalogMerkle;

/**
 * Every third row is active, from 0 to 297, which makes the 100 expected below.
 */
const rows: CatalogRow[] = Array.from({ length: 300 }, (_, index) => ({
  id: `t${index}`,
  name: `Thread ${index}`,
  createdAt: index,
  status: { type: index % 3 === 0 ? "active" : "idle" },
}));

/**
 * Compares by identity, so a leaf rebuilt with equal content counts as changed too.
 */
const changedLeaves = (left: CatalogRoot, right: CatalogRoot) =>
  leaves(left).filter((leaf, position) => leaf !== leaves(right)[position]).length;

test("hashes are those that every other holder of a catalog computes", () => {
  // Fixed values: a change to the hashing fails here even if all operations still agree with one
  // another.
  assert.equal(empty.hash, "c4e2b719a9d839e3c471a9f5621a85482cc66e02da76b4b079b4be7cb4780db8");
  assert.equal(empty.children[0]?.hash, "f4006cc96a87ac036679ce55e73ce39f63d2b6d168be7315105117fb94f3bc84");
  assert.equal(leaves(empty)[0]?.hash, "e9ca6004c1b5c871c2e4d377a2a878e514ab2a6d6ce7a6bcd69dda4840f6e14b");
  assert.deepEqual([bucket("abc"), bucket("")], [186, 227]);
  const row = { extra: 1, preview: null, name: "hello", id: "t1", createdAt: 5 };
  const [leaf] = leaves(build([row])).filter(({ count }) => count === 1);
  // The hashed text has its keys in alphabetical order, without the unknown field and the null
  // preview.
  assert.equal(leaf?.hash, hash('catalog-leaf-v1:[{"createdAt":5,"id":"t1","name":"hello"}]'));
});

test("a tree depends on its rows' metadata alone, however it was made", async () => {
  const whole = build(rows);
  assert.deepEqual([whole.count, whole.active.length], [300, 100]);
  assert.equal(build(rows.toReversed()).hash, whole.hash);
  assert.equal(rows.reduceRight((tree, row) => set(tree, row.id, row), empty).hash, whole.hash);
  // Neither a missing status nor a null preview alters the hash; the empty preview below does.
  assert.equal(build(rows.map(({ status, ...row }) => ({ ...row, preview: null }))).hash, whole.hash);
  assert.notEqual(set(whole, "t1", { ...rows[1]!, preview: "" }).hash, whole.hash);
  // Setting an id without a row removes it.
  assert.equal(set(whole, "t299").hash, build(rows.slice(0, 299)).hash);
  let waits = 0;
  const sliced = await buildAsync(rows, async () => {
    waits += 1;
  });
  assert.deepEqual([sliced.hash, waits], [whole.hash, 2 + 32]);
});

test("combining again makes only the leaves whose sources changed", () => {
  const [left, right] = [build(rows.slice(0, 150)), build(rows.slice(150))];
  // A single source is returned as the same object.
  assert.equal(combine([left]), left);
  assert.equal(combine([]).hash, empty.hash);
  const combined = combine([left, right]);
  assert.equal(combined.hash, build(rows).hash);
  const renamed = set(right, "t200", { ...rows[200]!, name: "Renamed" });
  // Passing the earlier combination lets unchanged leaves be reused, so one renamed row costs one
  // leaf.
  assert.equal(changedLeaves(combine([left, renamed], combined), combined), 1);
  // Leaves that no combination made were made from nothing known, not from an empty list.
  assert.ok(leaves(combine([], build(rows))).every(({ count }) => count === 0));
});

test("replacing buckets takes exactly the rows that belong there", () => {
  const whole = build(rows);
  const position = bucket("t7");
  const others = rows.filter(({ id }) => bucket(id) !== position);
  // Position 999 has no effect on the result.
  assert.equal(replace(whole, [position, 999], []).hash, build(others).hash);
  // These rows all belong to other buckets, so they are refused.
  assert.throws(() => replace(whole, [position], others), { message: "Unexpected catalog bucket" });
});
