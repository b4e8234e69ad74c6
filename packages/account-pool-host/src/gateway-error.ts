type ModelGatewayErrorKind =
  | "invalid_gateway_identity"
  | "invalid_gateway_limit"
  | "invalid_gateway_period"
  | "invalid_gateway_usage"
  | "invalid_gateway_scope"
  | "gateway_execution_invalid"
  | "gateway_execution_expired"
  | "gateway_execution_changed"
  | "gateway_execution_busy"
  | "gateway_execution_required"
  | "gateway_execution_owner_required"
  | "gateway_execution_model_forbidden"
  | "gateway_execution_turn_required"
  | "gateway_delegation_forbidden"
  | "gateway_personal_key_forbidden"
  | "gateway_conversation_model_changed"
  | "gateway_sponsor_cycle"
  | "gateway_parent_sponsor_missing"
  | "gateway_human_sponsor_required"
  | "gateway_limit_not_configured"
  | "gateway_concurrency_exhausted"
  | "gateway_budget_exhausted"
  | "gateway_request_not_found"
  | "gateway_request_not_dispatchable"
  | "gateway_settlement_conflict"
  | "gateway_reconciliation_conflict"
  | "gateway_revision_conflict"
  | "gateway_contribution_forbidden"
  | "gateway_subscription_personal_only"
  | "gateway_path_must_be_absolute";

/** A refusal of the ledger. It keeps the name "Error": callers on both sides of a thread port branch on `kind`. */
export class ModelGatewayError extends Error {
  readonly kind: ModelGatewayErrorKind;
  /** What an HTTP client would be answered. */
  readonly status: number;

  constructor(kind: ModelGatewayErrorKind, status = 429) {
    super(kind);
    this.kind = kind;
    this.status = status;
  }
}
