import { configuredProvider, isConfiguredModel } from "@quillmoor/account-pool-host/configured-models";
import type { ModelGatewayStore } from "@quillmoor/account-pool-host/model-gateway-store";
import { openModelGatewayStore } from "@quillmoor/account-pool-host/open";
import type { CatalogModel } from "@quillmoor/model-usage-policy/project-models";

/** Leaves out the models of contributed providers that the actor may not use. */
export function filterGatewayModelCatalog<Model extends CatalogModel>(
  path: string,
  actorId: string,
  models: readonly Model[],
): Model[] {
  const gateway = openModelGatewayStore(path);
  try {
    return models.filter((model) => mayUse(gateway, actorId, model));
  } finally {
    gateway.close();
  }
}

function mayUse(gateway: ModelGatewayStore, actorId: string, { model, id }: CatalogModel): boolean {
  const modelId = typeof model === "string" && model !== "" ? model : id;
  if (!isConfiguredModel(modelId)) return true;
  try {
    return gateway.canUse(configuredProvider(modelId), actorId);
  } catch {
    // A model whose provider can't be read or checked is nobody's to use.
    return false;
  }
}
