import type { ModelGatewayStore } from "../model-gateway-store.ts";
import { openModelGatewayStore } from "../open.ts";

export const HOUR_MS = 60 * 60 * 1000;

interface TestGateway {
  readonly gateway: ModelGatewayStore;
  /** What the ledger takes for the present. */
  readonly clock: { now: number };
}

/** A ledger in memory where everybody may hold ten requests of 100 tokens. */
export function openTestGateway(): TestGateway {
  const clock = { now: Date.UTC(2026, 0, 15) };
  const gateway = openModelGatewayStore(":memory:", () => clock.now);
  gateway.configure("*", { monthlyTokens: 1000, requestTokens: 100, concurrency: 10 }, 0, "admin");
  return { gateway, clock };
}

/** Contributes a provider and opens it to its scope. */
export function share(gateway: ModelGatewayStore, provider: string, owner: string, scope: "personal" | "team"): void {
  gateway.prepareContribution(provider, owner, "template", scope);
  gateway.contributionState(provider, owner, "shared");
}

/** Begins an execution of the model "m" for an hour. */
export function begin(
  { gateway, clock }: TestGateway,
  thread: string,
  id: string,
  changes: { authorizer?: string; executor?: string | null; model?: string; parent?: string; expiresAt?: number } = {},
) {
  const input = { id, authorizer: "ann", executor: null, model: "m", expiresAt: clock.now + HOUR_MS };
  return gateway.beginExecution(thread, { ...input, ...changes });
}
