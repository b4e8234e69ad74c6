import { walkChain } from "../chains.ts";
import { isConfiguredModel, parseConfiguredModel } from "../configured-models.ts";
import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type { GatewayContribution, GatewayConversationModel } from "../records.ts";
import { identifier } from "../rules.ts";
import { findExecution } from "./executions.ts";

/** The contributed provider of a model id; null for a model that needs none. */
export function modelProvider(model: string): string | null {
  if (!isConfiguredModel(model)) return null;
  try {
    return identifier(parseConfiguredModel(model)?.provider);
  } catch (error) {
    // A broken percent escape is one more way to name no provider.
    if (error instanceof URIError) throw new ModelGatewayError("invalid_gateway_identity", 400);
    throw error;
  }
}

export function contribution(core: LedgerCore, provider: string): GatewayContribution | null {
  const stored = core
    .sql<GatewayContribution>(`
      SELECT provider, actor, template_provider AS templateProvider, state, scope, revision
      FROM gateway_contributions WHERE provider = ?`)
    .get(identifier(provider));
  return stored ?? null;
}

/** Whether the provider is open to the actor everywhere. One that nobody contributed is open to all. */
export function canUse(core: LedgerCore, provider: string, actor: string): boolean {
  const contributed = contribution(core, provider);
  return contributed === null || isOpenTo(contributed, actor);
}

export function isOpenTo({ state, scope, actor: owner }: GatewayContribution, actor: string): boolean {
  return state === "shared" && (scope === "team" || owner === actor);
}

/**
 * Whether an execution on this thread may use the provider. Another owner's personal provider serves only on the
 * conversation that its owner created with it, and in what the actor's own executions delegate from there.
 */
export function canUseForExecution(
  core: LedgerCore,
  thread: string,
  provider: string,
  actor: string,
  parent: string | null,
): boolean {
  const contributed = contribution(core, provider);
  if (contributed === null || isOpenTo(contributed, actor)) return true;
  if (contributed.state !== "shared") return false;
  let bound = isBoundTo(core, thread, contributed);
  walkChain(bound ? null : parent, (link) => {
    const delegated = findExecution(core, link);
    if (!delegated || delegated.authorizer !== actor || modelProvider(delegated.model) !== provider) return null;
    bound = isBoundTo(core, delegated.thread, contributed);
    return bound ? null : delegated.parent;
  });
  return bound;
}

function isBoundTo(core: LedgerCore, thread: string, { provider, actor, revision }: GatewayContribution): boolean {
  const binding = conversationModel(core, thread);
  return binding?.provider === provider && binding.creator === actor && binding.revision === revision;
}

export function conversationModel(core: LedgerCore, thread: string): GatewayConversationModel | null {
  const binding = core
    .sql<GatewayConversationModel>(
      "SELECT creator, provider, contribution_revision AS revision FROM gateway_thread_models WHERE thread = ?",
    )
    .get(identifier(thread));
  return binding ?? null;
}

/** Records that the conversation was created with this model; the caller vouches for that. */
export function bindConversationModel(core: LedgerCore, thread: string, creator: string, model: string): void {
  identifier(thread);
  identifier(creator);
  const provider = modelProvider(identifier(model));
  if (provider === null) return;
  core.transaction(() => {
    const contributed = contribution(core, provider);
    if (!contributed) return;
    if (!isOpenTo(contributed, creator)) throw new ModelGatewayError("gateway_personal_key_forbidden", 403);
    const { revision } = contributed;
    const bound = conversationModel(core, thread);
    if (bound?.creator === creator && bound.provider === provider && bound.revision === revision) return;
    if (bound) throw new ModelGatewayError("gateway_conversation_model_changed", 409);
    const now = core.now();
    core
      .sql(`
        INSERT INTO gateway_thread_models (thread, creator, provider, contribution_revision, created_at)
        VALUES (?, ?, ?, ?, ?)`)
      .run(thread, creator, provider, revision, now);
    core.audit(creator, "conversation.model.bind", thread, { provider, revision }, now);
  });
}
