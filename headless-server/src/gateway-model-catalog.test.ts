import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { openModelGatewayStore } from "@quillmoor/account-pool-host/open";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { filterGatewayModelCatalog } from "./gateway-model-catalog.ts";

test("a catalog keeps its order and loses the models of providers that the actor may not use", (t) => {
  const directory = temporaryDirectory(t);
  const path = join(directory, "gateway.sqlite");
  const gateway = openModelGatewayStore(path);
  for (const [provider, scope, state] of [
    ["everybody's", "team", "shared"],
    ["ann's/own", "personal", "shared"],
    ["unready", "team", "preparing"],
  ] as const) {
    gateway.prepareContribution(provider, "ann", "template", scope);
    if (state === "shared") gateway.contributionState(provider, "ann", state);
  }
  gateway.close();

  const open = [
    { model: "plain" },
    { id: "plain, by its id" },
    { model: 7, id: "configured/unknown%20provider/m" },
    { model: "configured/everybody's/m", id: "configured/unready/m" },
    { id: null },
  ];
  const anns = { model: "", id: "configured/ann's%2Fown/m/n" };
  const closed = [{ model: "configured/unready/m" }, { model: "configured/%zz/m" }];
  const catalog = [closed[0]!, ...open, anns, closed[1]!];
  assert.deepEqual(filterGatewayModelCatalog(path, "ben", catalog), open);
  assert.deepEqual(filterGatewayModelCatalog(path, "ann", catalog), [...open, anns]);
});

test("a gateway is named by an absolute path", () => {
  assert.throws(() => filterGatewayModelCatalog("gateway.sqlite", "ann", []), {
    message: "gateway_path_must_be_absolute",
    status: 503,
  });
});
