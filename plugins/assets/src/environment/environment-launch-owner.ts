import type { KeyObject } from "node:crypto";
import type { EnvironmentLaunchTarget } from "@quillmoor/execution-environment/environment-capsule";
import { EnvironmentLaunchIssuer } from "@quillmoor/execution-environment/environment-launch-issuer";
import {
  type CreationLocator,
  canonicalEnvironmentLaunchAdmission,
  type EnvironmentLaunchAdmission,
  type EnvironmentLaunchLocator,
  environmentLaunchAdmission,
  environmentLaunchLocator,
  environmentLaunchUnavailable,
  refuseLaunchUnless,
  type TerminalAdmission,
  type TurnLocator,
} from "@quillmoor/execution-environment/launch-admission";
import {
  context,
  type EnvironmentLaunchContext,
  type EnvironmentLaunchReply,
  environmentLaunchContextV2,
  isEnvironmentLaunchContextV2,
} from "@quillmoor/execution-environment/launch-context";
import type { ExecutionAdmission, ExecutionAdmissionPort } from "../git/execution-git.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import { AccountEnvironment, projectScope } from "./account-environment.ts";
import type { EnvironmentAccountMapping } from "./environment-accounts.ts";
import { environmentProjectId, environmentThreadProject } from "./environment-metadata.ts";

/** A launch as it stands on record now, and the project that its thread is bound to. */
export interface DurableLaunchRecord {
  readonly admission: EnvironmentLaunchAdmission;
  readonly project: string | null;
}

type Nothing = null | undefined;

/** Read the records of launches, which others write. All of them answer at once. */
export interface EnvironmentLaunchRecords {
  readonly terminal?: ((claim: TerminalAdmission) => DurableLaunchRecord | Nothing) | undefined;
  /** Inputs that wait for their turn on the host "local-codex". */
  readonly codexTurn?: ((locator: Omit<TurnLocator, "kind">) => EnvironmentLaunchAdmission | Nothing) | undefined;
  readonly creation?: ((locator: Omit<CreationLocator, "kind">) => DurableLaunchRecord | Nothing) | undefined;
}

export interface EnvironmentLaunchOptions {
  readonly accounts?: EnvironmentAccountMapping | undefined;
  readonly issuerKey?: KeyObject | undefined;
}

/**
 * Seals the variables of an account for its launches. Callers only name a launch: that it is admitted, and to which
 * account and project it belongs, is read here, and again until the capsule leaves.
 */
export class EnvironmentLaunchOwner {
  /** The public key by which processes know the capsules of this owner. */
  readonly issuer: string;
  readonly #vault: ZavirariVadUziru;
  readonly #admission: ExecutionAdmissionPort["resolve"];
  readonly #records: EnvironmentLaunchRecords;
  readonly #accounts: EnvironmentAccountMapping | undefined;
  readonly #variables: AccountEnvironment;
  readonly #issuer: EnvironmentLaunchIssuer;
  #closed = false;

  constructor(
    vault: ZavirariVadUziru,
    admission: ExecutionAdmissionPort["resolve"],
    records: EnvironmentLaunchRecords = {},
    { accounts, issuerKey }: EnvironmentLaunchOptions = {},
  ) {
    this.#vault = vault;
    this.#admission = admission;
    this.#records = records;
    this.#accounts = accounts;
    this.#variables = new AccountEnvironment(vault);
    this.#issuer = new EnvironmentLaunchIssuer(Date.now, issuerKey);
    this.issuer = this.#issuer.key;
  }

  seal(target: EnvironmentLaunchTarget, claimed: EnvironmentLaunchContext): string {
    return this.#answer(() => {
      if (isEnvironmentLaunchContextV2(claimed)) return this.#sealV2(target, claimed);
      const turn = context(claimed);
      refuseLaunchUnless(turn.scope.hostId === "quillmoor-server" && turn.scope.projectId === null);
      return this.#seal(target, turn, turnAdmission(turn));
    });
  }

  /** Seals for the launch on record, when a person is behind it. */
  launch(target: EnvironmentLaunchTarget, locator: EnvironmentLaunchLocator): EnvironmentLaunchReply {
    return this.#answer(() => {
      const admission = this.#named(environmentLaunchLocator(locator));
      if (admission === null || admission === undefined) return { context: null };
      const admitted = environmentLaunchContextV2({ version: 2, admission });
      return { context: admitted, capsule: this.#sealV2(target, admitted) };
    });
  }

  /** Every later call is refused. */
  close(): void {
    this.#closed = true;
    this.#issuer.close();
  }

  #answer<Answer>(action: () => Answer): Answer {
    try {
      refuseLaunchUnless(!this.#closed);
      return action();
    } catch {
      throw environmentLaunchUnavailable();
    }
  }

  #sealV2(target: EnvironmentLaunchTarget, claimed: unknown): string {
    const admitted = environmentLaunchContextV2(claimed);
    return this.#seal(target, admitted, admitted.admission);
  }

  #seal(
    target: EnvironmentLaunchTarget,
    admitted: EnvironmentLaunchContext,
    claim: EnvironmentLaunchAdmission,
  ): string {
    const expected = canonicalEnvironmentLaunchAdmission(claim);
    const project = this.#record(claim)?.project;
    refuseLaunchUnless(project === null || (typeof project === "string" && project !== ""));
    const assertOnRecord = () => {
      const record = this.#record(claim);
      refuseLaunchUnless(record?.project === project);
      refuseLaunchUnless(canonicalEnvironmentLaunchAdmission(record.admission) === expected);
    };
    assertOnRecord();
    const selection = this.#accounts?.forActor(claim.account, claim.actorGeneration);
    const scope = projectScope(project === null ? null : environmentProjectId(claim.hostId, project));
    return this.#issuer.seal(
      target,
      admitted,
      () => this.#variables.launchEnvironment(selection?.partition ?? claim.account, scope, {}),
      () => {
        assertOnRecord();
        refuseLaunchUnless(selection === undefined || selection.current());
      },
    );
  }

  #record(claim: EnvironmentLaunchAdmission): DurableLaunchRecord | Nothing {
    if (claim.kind === "terminal") return this.#records.terminal?.(claim);
    if (claim.kind === "creation") return this.#creation(claim);
    // What waits on "local-codex" has no turn yet.
    refuseLaunchUnless(claim.hostId !== "local-codex" || claim.turnId === null);
    const admission = this.#turn(claim);
    return admission && { admission, project: environmentThreadProject(this.#vault, claim.hostId, claim.threadId) };
  }

  /** Nothing when nobody is behind the launch. */
  #named(locator: EnvironmentLaunchLocator): EnvironmentLaunchAdmission | Nothing {
    // A terminal's launch is known to its own owner only, who claims it when it asks for a seal.
    refuseLaunchUnless(locator.kind !== "terminal");
    if (locator.kind === "turn") return this.#turn(locator);
    const record = this.#creation(locator);
    refuseLaunchUnless(record?.admission !== undefined);
    return record.admission;
  }

  #turn({ hostId, threadId, inputId }: Omit<TurnLocator, "kind">): EnvironmentLaunchAdmission | Nothing {
    if (hostId === "local-codex") {
      refuseLaunchUnless(this.#records.codexTurn !== undefined);
      return this.#records.codexTurn({ hostId, threadId, inputId });
    }
    const admitted = this.#admission({ hostId, threadId, inputId });
    if (!admitted) return undefined;
    refuseLaunchUnless((admitted.scope.projectId ?? null) === null);
    return turnAdmission(admitted);
  }

  #creation({ hostId, operationId }: Omit<CreationLocator, "kind">): DurableLaunchRecord | Nothing {
    return this.#records.creation?.({ hostId, operationId });
  }
}

/** An admitted turn as launches are named. */
export function turnAdmission({ scope, native }: ExecutionAdmission): EnvironmentLaunchAdmission {
  const { account, actorGeneration, membershipRevision, hostId, threadId, inputId, executionId, leaseGeneration } =
    scope;
  return environmentLaunchAdmission({
    kind: "turn",
    account,
    actorGeneration,
    membershipRevision,
    hostId,
    threadId,
    inputId,
    executionId,
    leaseGeneration,
    turnId: native.turnId,
    incarnation: native.incarnation,
  });
}

/** The records of terminals: a claim stands for as long as its actor has the rights that it names. */
export function environmentTerminalRecords(
  vault: ZavirariVadUziru,
  actor: NonNullable<ExecutionAdmissionPort["actor"]>,
): NonNullable<EnvironmentLaunchRecords["terminal"]> {
  return (claim) => {
    const epoch = actor(claim.account);
    if (epoch?.account !== claim.account) return null;
    const { actorGeneration, membershipRevision } = epoch;
    return {
      admission: environmentLaunchAdmission({ ...claim, actorGeneration, membershipRevision }),
      project: claim.threadId === null ? null : environmentThreadProject(vault, claim.hostId, claim.threadId),
    };
  };
}
