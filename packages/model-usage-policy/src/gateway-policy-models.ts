import { isAbsolute } from "node:path";
import {
  configuredModelId,
  isConfiguredModel,
  parseConfiguredModel,
} from "@quillmoor/account-pool-host/configured-models";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";

interface Contribution {
  readonly templateProvider: string;
  readonly state: string;
}

/** The id under which a model is judged besides its own: that of the provider template it was made from. */
export function gatewayPolicyModel<Model>(engine: string, model: Model): Model | string {
  return gatewayPolicyModels(engine, [model]).get(model) ?? model;
}

/**
 * `gatewayPolicyModel` for a whole list over one connection; holds the models of contributed providers only. The
 * file is the one that the environment names at the moment. A worker has the environment of its own start, so whoever
 * starts one must have set the variable before.
 */
export function gatewayPolicyModels(engine: string, models: readonly unknown[]): Map<unknown, string> {
  const path = process.env.QUILLMOOR_MODEL_GATEWAY_DATABASE;
  const configured = models.filter(isConfiguredModel);
  if (path === undefined || engine !== "codex" || configured.length === 0) return new Map();
  if (!isAbsolute(path)) throw new Error("model_gateway_unavailable");
  try {
    return withReadOnlyDatabase(path, (gateway) => {
      const find = gateway.prepare(
        "SELECT template_provider AS templateProvider, state FROM gateway_contributions WHERE provider = ?",
      );
      const contribution = (provider: string) => find.get(provider) as Contribution | undefined;
      return new Map(configured.map((id) => [id, templateModel(id, contribution)]));
    });
  } catch (cause) {
    throw new Error("model_gateway_connection_unavailable", { cause });
  }
}

function templateModel(id: string, contribution: (provider: string) => Contribution | undefined): string {
  const model = parseConfiguredModel(id);
  if (!model) throw new Error(`No provider and name in ${id}`);
  const contributed = contribution(model.provider);
  if (!contributed) return id;
  if (contributed.state !== "shared") throw new Error(`The provider of ${id} is not shared`);
  return configuredModelId({ provider: contributed.templateProvider, name: model.name });
}
