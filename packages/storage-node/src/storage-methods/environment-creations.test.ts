/*
 * Checks how reservations of environment creations are stored, settled and refused, each test on a
 * fresh in-memory database with a clock that moves only by hand. A reservation goes in as pending,
 * and settling it works once. Time matters only to the clean-up that runs at the start of each
 * valid reservation, so the tests move the clock and then reserve again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "../testing/server-database.ts";
import {
  ENVIRONMENT_CREATION_TTL_MS,
  type EnvironmentCreationReservation,
  environmentCreationMethods,
} from "./environment-creations.ts";

const HOUR = 3_600_000;
const reservation: EnvironmentCreationReservation = {
  hostId: "local-codex",
  operationId: "op",
  actorId: "human://authority/1",
  actorGeneration: 1,
  membershipRevision: 0,
  source: null,
  incarnation: "first",
  project: null,
};

test("an operation is settled once, even after its reservation expired", () => {
  const { clock, environments } = openEnvironments();
  const settle = () => environments.settleEnvironmentCreation("local-codex", "op", "launched");
  assert.equal(settle(), false);
  environments.reserveEnvironmentCreation(reservation);
  // An hour is well past the longest life of 300,000 ms. Settling looks only at the pending state,
  // so it still succeeds.
  clock.time += HOUR;
  assert.equal(settle(), true);
  assert.equal(settle(), false);
});

test("an operation id is held until a day after its reservation expired", () => {
  const { clock, environments } = openEnvironments();
  environments.reserveEnvironmentCreation(reservation, 1);
  environments.reserveEnvironmentCreation({ ...reservation, operationId: "another" });
  // With a life of 1 ms, "op" expires at start + 1. The clean-up deletes what expired before now
  // minus a day, which is start + 1 here, so the row just stays.
  clock.time += 24 * HOUR + 1;
  assert.throws(() => environments.reserveEnvironmentCreation(reservation), /UNIQUE constraint/);
  clock.time += 1;
  // The clean-up stays although this reservation is refused.
  const refused = { ...reservation, operationId: "another" };
  assert.throws(() => environments.reserveEnvironmentCreation(refused), /UNIQUE constraint/);
  // False because the row of "op" is gone: the refused call had deleted it before its own insert
  // failed.
  assert.equal(environments.settleEnvironmentCreation("local-codex", "op", "abandoned"), false);
  environments.reserveEnvironmentCreation(reservation);
});

for (const [why, change, ttlMs] of [
  ["has a ninth member", { note: "" }],
  ["is for a bot", { actorId: "session://authority/1" }],
  ["is for a path below a person", { actorId: "human://authority/1/2" }],
  ["is for an unknown host", { hostId: "elsewhere" }],
  ["lacks its source", { source: undefined }],
  ["has a control character", { project: "a\u007f" }],
  ["has no actor generation", { actorGeneration: 0 }],
  ["lasts too long", {}, ENVIRONMENT_CREATION_TTL_MS + 1],
] as const) {
  test(`a reservation is refused when it ${why}`, () => {
    const { environments } = openEnvironments();
    // Spreading an undefined source keeps its key, so the count of eight members still holds and
    // the check of the source itself must refuse it.
    const wrong = { ...reservation, ...change } as EnvironmentCreationReservation;
    assert.throws(() => environments.reserveEnvironmentCreation(wrong, ttlMs), {
      message: "Invalid environment creation reservation",
    });
  });
}

function openEnvironments() {
  const { clock, database } = openTestServerDatabase();
  return { clock, environments: environmentCreationMethods(database, clock.now) };
}
