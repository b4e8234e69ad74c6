import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";
import * as contributed from "./accounting/contributions.ts";
import * as accounted from "./accounting/requests.ts";
import { summary } from "./accounting/summaries.ts";
import { beginExecution } from "./authority/execution-starts.ts";
import * as executions from "./authority/executions.ts";
import * as limits from "./authority/limits.ts";
import * as providers from "./authority/provider-use.ts";
import * as sponsors from "./authority/sponsors.ts";
import { LedgerCore } from "./ledger-core.ts";
import type {
  GatewayContribution,
  GatewayContributionRow,
  GatewayContributionState,
  GatewayConversationModel,
  GatewayExecution,
  GatewayExecutionInput,
  GatewayLimit,
  GatewayPersonalLimit,
  GatewayRequestRow,
  GatewayReservation,
  GatewayScope,
  GatewaySummary,
  GatewayUsage,
  ModelGatewayStorage,
} from "./records.ts";
import { periodOf } from "./rules.ts";

/**
 * Who may spend how many model tokens, on which conversation, under whose authority and with whose provider. Who
 * its callers are and what they may ask for is theirs to establish. Any number of stores may share one file.
 */
export class ModelGatewayStore {
  readonly now: () => number;
  readonly storage: ModelGatewayStorage;
  readonly db: SqlDatabase;
  readonly #core: LedgerCore;

  constructor(storage: ModelGatewayStorage, now: () => number = Date.now) {
    this.now = now;
    this.storage = storage;
    this.db = storage.database;
    this.#core = new LedgerCore(storage.database, now);
  }

  get outcome(): ManagedDatabaseOutcome {
    return this.storage.outcome;
  }

  close(): void {
    this.storage.close();
  }

  transaction<Result>(action: () => Result): Result {
    return this.db.transaction(action);
  }

  audit(actor: string, action: string, subject: string, detail: object): void {
    this.#core.audit(actor, action, subject, detail, this.now());
  }

  // Limits

  /** The actor's own limit, else (unless `fallback` is false) the one of everybody, named "*". */
  limit(actor: string, fallback = true): GatewayLimit | null {
    return limits.limit(this.#core, actor, fallback);
  }

  /** Sets an actor's own limit, or everybody's for "*". `readRevision` is 0 when there was none. */
  configure(
    actor: string,
    limit: Omit<GatewayLimit, "revision">,
    readRevision: number,
    administrator: string,
  ): GatewayLimit {
    return limits.configure(this.#core, actor, limit, readRevision, administrator);
  }

  personalLimit(actor: string): GatewayPersonalLimit {
    return limits.personalLimit(this.#core, actor);
  }

  setPersonalLimit(actor: string, monthlyTokens: number, readRevision: number): GatewayPersonalLimit {
    return limits.setPersonalLimit(this.#core, actor, monthlyTokens, readRevision);
  }

  // Sponsors

  sponsor(thread: string): string | null {
    return sponsors.sponsor(this.#core, thread);
  }

  /** Lets a person join a thread. The first to do so pays for it, unless a parent thread's sponsor does. */
  bind(thread: string, actor: string | null, parent: string | null = null): string {
    return sponsors.bind(this.#core, thread, actor, parent);
  }

  // Executions

  execution(thread: string): GatewayExecution | null {
    return executions.execution(this.#core, thread);
  }

  executionForAuthority(authorityId: string): string | null {
    return executions.executionForAuthority(this.#core, authorityId);
  }

  /** Raises unless the execution and all that it was delegated from still hold. */
  currentExecution(id: string, allowClosed = false): void {
    executions.requireCurrent(this.#core, id, this.now(), allowClosed);
  }

  beginExecution(thread: string, input: GatewayExecutionInput): GatewayExecution {
    return beginExecution(this.#core, thread, input);
  }

  endExecution(thread: string, id: string, revoke = false): void {
    executions.endExecution(this.#core, thread, id, revoke);
  }

  startedExecution(thread: string, turn: string, id?: string): void {
    executions.startedExecution(this.#core, thread, turn, id);
  }

  finishedExecution(thread: string, turn: string): void {
    executions.finishedExecution(this.#core, thread, turn);
  }

  /** Raises unless the authorizer may steer what runs on the thread. */
  steerExecution(thread: string, authorizer: string): void {
    executions.steerExecution(this.#core, thread, authorizer);
  }

  steerSharedExecution(thread: string, expectedExecutionId: string): void {
    executions.steerSharedExecution(this.#core, thread, expectedExecutionId);
  }

  // Who may use a contributed provider

  modelProvider(model: string): string | null {
    return providers.modelProvider(model);
  }

  contribution(provider: string): GatewayContribution | null {
    return providers.contribution(this.#core, provider);
  }

  canUse(provider: string, actor: string): boolean {
    return providers.canUse(this.#core, provider, actor);
  }

  canUseForExecution(thread: string, provider: string, actor: string, parent: string | null = null): boolean {
    return providers.canUseForExecution(this.#core, thread, provider, actor, parent);
  }

  bindConversationModel(thread: string, creator: string, model: string): void {
    providers.bindConversationModel(this.#core, thread, creator, model);
  }

  conversationModel(thread: string): GatewayConversationModel | null {
    return providers.conversationModel(this.#core, thread);
  }

  // Requests

  /** `period` is a month in UTC as YYYY-MM, by default the current one. */
  summary(actor: string, period = periodOf(this.now())): GatewaySummary {
    return summary(this.#core, actor, period);
  }

  /** Holds tokens for one model request against the budgets of who pays and of whose provider it uses. */
  reserve(thread: string, model: string, turn?: string | null): GatewayReservation {
    return accounted.reserve(this.#core, thread, model, turn);
  }

  dispatched(requestId: string, credential: string | null = null): void {
    accounted.dispatched(this.#core, requestId, credential);
  }

  finish(requestId: string, actual: number | null, usage?: GatewayUsage): void {
    accounted.finish(this.#core, requestId, actual, usage);
  }

  reconcile(requestId: string, actual: number, administrator: string, reason: string): void {
    accounted.reconcile(this.#core, requestId, actual, administrator, reason);
  }

  requests(actor: string): GatewayRequestRow[] {
    return accounted.requests(this.#core, actor);
  }

  // Contributions

  contributions(actor: string): GatewayContributionRow[] {
    return contributed.contributions(this.#core, actor);
  }

  prepareContribution(
    provider: string,
    actor: string,
    templateProvider: string,
    scope: GatewayScope = "personal",
  ): void {
    contributed.prepareContribution(this.#core, provider, actor, templateProvider, scope);
  }

  contributionState(provider: string, actor: string, state: GatewayContributionState): void {
    contributed.contributionState(this.#core, provider, actor, state);
  }

  setScope(provider: string, actor: string, scope: GatewayScope, readRevision: number): GatewayContribution {
    return contributed.setScope(this.#core, provider, actor, scope, readRevision);
  }

  reconnectContribution(provider: string, actor: string): void {
    contributed.reconnectContribution(this.#core, provider, actor);
  }
}
