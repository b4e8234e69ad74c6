/*
 * Loads a desktop with its profile and home below a new temporary directory, and undoes the
 * changes to the process when the test ends. The environment and the working directory belong to
 * the whole process, so two such desktops shouldn't be loaded at the same time in one process.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { PRODUCTION } from "../product/identity.ts";
import { loadDesktop } from "../start-up/load-desktop.ts";

/** A desktop right before its start, with a profile of its own. */
export function loadProfile(context: TestContext, ...args: string[]) {
  const directory = mkdtempSync(join(tmpdir(), "qm-profile-"));
  const profile = join(directory, "profile");
  const { QUILLMOOR_HOME } = process.env;
  const launchDirectory = process.cwd();
  // Set before `loadDesktop` is called, so that loading sees the temporary home.
  process.env.QUILLMOOR_HOME = join(directory, "home");
  const runtime = new FakeRuntime();
  const desktop = loadDesktop(runtime, {
    product: PRODUCTION,
    resourcesDirectory: directory,
    args: [`--user-data-dir=${profile}`, ...args],
  });
  // The updates and the database are closed before their directory is deleted.
  context.after(async () => {
    await desktop.desktopUpdates?.close();
    desktop.clientDatabase?.database.close();
    process.chdir(launchDirectory);
    // Deleted first and put back only if it was set: assigning `undefined` to an environment
    // variable would store the text "undefined".
    delete process.env.QUILLMOOR_HOME;
    Object.assign(process.env, QUILLMOOR_HOME !== undefined && { QUILLMOOR_HOME });
    rmSync(directory, { recursive: true });
  });
  return { desktop, runtime, profile };
}
