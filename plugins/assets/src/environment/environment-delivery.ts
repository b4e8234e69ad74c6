import type { GitGrantScope } from "@quillmoor/execution-environment/git-grant-scope";
import type { EnvironmentSettings } from "../actor-settings.ts";
import type { ActorEpoch, ExecutionAdmissionPort } from "../git/execution-git.ts";
import { PersonalGitSealOwner } from "../git/personal-git-seal-owner.ts";
import { always, answering } from "../public-failures.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import { AccountEnvironment } from "./account-environment.ts";
import { creationRecord } from "./creation-record.ts";
import type { EnvironmentAccountMapping } from "./environment-accounts.ts";
import { publishEnvironmentIssuer, sealedEnvironmentIssuerKey } from "./environment-issuer.ts";
import {
  EnvironmentLaunchOwner,
  type EnvironmentLaunchRecords,
  environmentTerminalRecords,
} from "./environment-launch-owner.ts";
import { EnvironmentMetadata } from "./environment-metadata.ts";

/** How a host has its accounts' variables delivered to executions and terminals. */
export interface EnvironmentDeliveryOptions {
  /** Without it nothing is delivered, and neither an issuer nor a mapping of accounts is accepted. */
  readonly environmentLaunch?: boolean;
  /** Keeps the issuer's key in the vault, under the name of its generation, and writes the public one to a file. */
  readonly environmentIssuer?: { readonly generation?: string; readonly publish?: string };
  readonly environmentAccounts?: EnvironmentAccountMapping;
  readonly environmentRecords?: EnvironmentRecordReaders;
}

/** Read what the host itself keeps of launches and actors. */
interface EnvironmentRecordReaders extends Omit<EnvironmentLaunchRecords, "terminal"> {
  readonly actorEpoch?: (actorId: string) => ActorEpoch | null | undefined;
}

export type EnvironmentDelivery = ReturnType<typeof createEnvironmentDelivery>;

export function validateDeliveryOptions(
  options: EnvironmentDeliveryOptions,
  execution: ExecutionAdmissionPort | undefined,
): void {
  const { environmentLaunch, environmentIssuer, environmentAccounts: accounts } = options;
  if (environmentLaunch && !execution) throw new Error("Environment delivery requires execution admission");
  if (environmentIssuer && !environmentLaunch) throw new Error("Invalid environment issuer");
  if (
    accounts &&
    !(environmentLaunch && typeof accounts.forActor === "function" && typeof accounts.forLogin === "function")
  ) {
    throw new Error("Environment account mapping requires the vault owner");
  }
}

/** Composes what delivers environments, and git grants beside them, to the executions that `execution` admits. */
export function createEnvironmentDelivery(
  vault: ZavirariVadUziru,
  execution: ExecutionAdmissionPort,
  options: EnvironmentDeliveryOptions,
) {
  const { environmentIssuer, environmentAccounts: accounts, environmentRecords } = options;
  const actor = execution.actor?.bind(execution);
  const records = { ...environmentRecords, terminal: actor && environmentTerminalRecords(vault, actor) };
  const issuerKey = environmentIssuer && sealedEnvironmentIssuerKey(vault, environmentIssuer.generation);
  const launches = new EnvironmentLaunchOwner(vault, (locator) => execution.resolve(locator), records, {
    accounts,
    issuerKey,
  });
  const grants = new PersonalGitSealOwner(vault, (claim) => admittedScope(execution, claim));
  const metadata = new EnvironmentMetadata(vault, accounts);
  const settings: EnvironmentSettings = {
    values: new AccountEnvironment(vault),
    projects: () => metadata.projects(),
    accounts,
  };
  const reads = {
    ...launchMethods(launches, grants, actor),
    environmentMetadataAdmit: metadataMethod(metadata.admit.bind(metadata)),
    environmentMetadataProject: metadataMethod(metadata.project.bind(metadata)),
  };
  return {
    issuer: launches.issuer,
    settings,
    methods: {
      ...reads,
      environmentMetadataBind: metadataMethod(metadata.bind.bind(metadata)),
      environmentMetadataBindCreator: metadataMethod(metadata.bindCreator.bind(metadata)),
      environmentMetadataRememberProjects: metadataMethod(metadata.rememberProjects.bind(metadata)),
      ...(environmentRecords && creationMethods(metadata, environmentRecords)),
    },
    /** Those that are served beside a pending write, with the one of the settings that answers at once. */
    concurrentReads: ["environmentProjects", ...Object.keys(reads)],
    /** Writes the issuer down where its host wants it. */
    async publish() {
      const path = environmentIssuer?.publish;
      if (path !== undefined) await publishEnvironmentIssuer(path, launches.issuer);
    },
    /** Every later seal is refused. */
    close() {
      launches.close();
      grants.close();
    },
  };
}

function launchMethods(
  launches: EnvironmentLaunchOwner,
  grants: PersonalGitSealOwner,
  actor: ExecutionAdmissionPort["actor"],
) {
  return {
    executionEnvironmentLaunch: executionMethod(launches.seal.bind(launches)),
    environmentLaunchRecord: executionMethod(launches.launch.bind(launches)),
    personalGitSeal: executionMethod(grants.seal.bind(grants)),
    ...(actor && { executionEnvironmentActor: executionMethod(actor) }),
  };
}

function creationMethods(metadata: EnvironmentMetadata, { actorEpoch }: EnvironmentRecordReaders) {
  return {
    environmentCreationAdmission: executionMethod((request: unknown) =>
      creationRecord(
        request,
        (actorId) => actorEpoch?.(actorId),
        (hostId, threadId) => metadata.project(hostId, threadId),
      ),
    ),
  };
}

function executionMethod<Args extends unknown[], Result>(method: (...args: Args) => Result) {
  return answering(always("execution_unavailable"), method);
}

function metadataMethod<Args extends unknown[], Result>(method: (...args: Args) => Result) {
  return answering(always("environment_unavailable"), method);
}

/** An execution may run, or wait for its turn. */
function admittedScope(execution: ExecutionAdmissionPort, { hostId, threadId, inputId }: GitGrantScope): unknown {
  for (const admit of [execution.resolve, execution.reserve]) {
    try {
      const admission = admit?.call(execution, { hostId, threadId, inputId });
      if (admission?.scope) return admission.scope;
    } catch {
      // The other one may know the execution.
    }
  }
  return null;
}
