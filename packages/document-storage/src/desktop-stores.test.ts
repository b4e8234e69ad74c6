/*
 * Opens each desktop store in a throwaway in-memory database, then compares the checksums
 * generated for the stores with fixed ones.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { STORE_MIGRATIONS } from "@quillmoor/sqlite-node/store-migrations.generated";
import { DESKTOP_STORES } from "./desktop-stores.ts";

test("each store opens from its published text, whose checksum existing files record", () => {
  const checksums = Object.entries(DESKTOP_STORES).map(([schemaId, migrations]) => {
    // The checksum below comes from the generated table, so this opening is the one step that uses
    // the store's own migrations.
    openManagedDatabase({ path: ":memory:", schemaId, migrations }).database.close();
    return [schemaId, STORE_MIGRATIONS[schemaId]!.baseline[0]!.checksum];
  });
  // The keys are compared too, so a store that is added to or dropped from `DESKTOP_STORES` fails
  // here.
  assert.deepEqual(Object.fromEntries(checksums), {
    "desktop-client": "79c2b6a974f518fddd0c35ab1fd76fc25d6a4f75d7dd6a74e73a1b2e2aac886d",
    "ui-preferences-store": "eda8e79401f471ef78092db7cbeff6c9c8ef9d03d74146f942518208e00b194f",
    "connector-configuration-store": "be4cd08429f0b717e029ff9fa474ea18c216e5d49a05a5a4a3d7c32f9060f81e",
    "document-storage": "31e65ecf5383ca13381fd1a7cc766cc257893fc5e5a063ccf104c1f7d0bb3fb1",
    "client-resources-sqlite": "9ffafd05e09bd83f32aeb273640c4dc231cf8fb27aa7a361f2778845e0fe2f61",
  });
});
