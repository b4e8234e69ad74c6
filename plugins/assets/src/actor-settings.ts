/*
 * Builds the methods through which a person reads and changes sandbox, Git and environment
 * settings, each tied to the admission that comes as its first argument. A call is captured first:
 * the admission is proven, the role read and the rights derived from it. Then the action runs, and
 * its answer goes out only if the admission still holds and the role is the same. Nothing about
 * the actor is kept between calls, and failures pass through answering with settingsFailure.
 */
import type { MembershipRole } from "@quillmoor/access-control/identity/permissions/membership-store";
import {
  type WorkspaceActorAuthority,
  type WorkspaceAdmission,
  workspaceAdmission,
} from "@quillmoor/access-control/identity/permissions/workspace-admission";
import { hasMembers, isRecord } from "@quillmoor/encoding/value-rules";
import type { AccountCall } from "./asset-access.ts";
import { type AccountEnvironment, type EnvironmentScope, projectScope } from "./environment/account-environment.ts";
import type { EnvironmentAccountMapping } from "./environment/environment-accounts.ts";
import type { EnvironmentProject } from "./environment/environment-metadata.ts";
import type { GitConnections } from "./git/git-connections.ts";
import { answering, forbidden, settingsFailure } from "./public-failures.ts";
import type { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";

/** Proves that a person who asks for their settings is still who the admission says. */
export interface ActorAdmissionPort {
  /** Raises for what is no admission. */
  admit(raw: unknown): WorkspaceAdmission;
  current(proof: WorkspaceAdmission, pending: boolean): boolean;
  role(proof: WorkspaceAdmission): MembershipRole | null;
}

/** People are who the server's own database says. */
export function serverActors(authority: WorkspaceActorAuthority): ActorAdmissionPort {
  return {
    admit: workspaceAdmission,
    current: (proof, pending) => authority.current(proof, pending),
    role: ({ actorId }) => authority.role(actorId),
  };
}

export interface EnvironmentSettings {
  readonly values: AccountEnvironment;
  /** Those that variables can be set for. */
  projects(): readonly EnvironmentProject[];
  /**
   * Without it the variables stand under the actor's own scope.
   */
  readonly accounts?: EnvironmentAccountMapping | undefined;
}

interface ActorSettingsParts {
  readonly actors: ActorAdmissionPort;
  readonly configurations: SandboxConfigurations;
  readonly git: GitConnections;
  readonly environment?: EnvironmentSettings | undefined;
  /** Whether the worker is closing. */
  closed(): boolean;
}

/** The methods by which people reach the settings of their own account. */
export function createActorSettings(parts: ActorSettingsParts) {
  const { configurations, git, environment } = parts;
  const admitted = admission(parts);
  // Of these only git.update gets assertCurrent, to look again once the host has been asked; the
  // others are checked before and after the action.
  const settings = {
    actorConfigurationsSnapshot: admitted(({ access }) =>
      configurations.snapshot(access.scope, access.allowCustomEndpoints, access.canManagePlatform),
    ),
    actorConfigurationsUpdate: admitted(({ access }, action: unknown) =>
      configurations.update(access.scope, action, access.allowCustomEndpoints, access.canManagePlatform),
    ),
    actorGitSnapshot: admitted(({ access }) => git.snapshot(access.scope)),
    actorGitUpdate: admitted(({ access, assertCurrent }, input: unknown) =>
      git.update(access.scope, input, assertCurrent),
    ),
  };
  // Without an environment there are no methods for it, and the member is undefined.
  return { settings, environment: environment && environmentMethods(parts, environment) };
}

function environmentMethods(parts: ActorSettingsParts, { values, projects, accounts }: EnvironmentSettings) {
  const admitted = admission(parts);

  /** Where the actor's variables stand, and the test whether they still do. */
  function partitionOf({ access, generation, assertCurrent }: AdmittedCall): [string, () => void] {
    const selection = accounts?.forActor(access.scope, generation);
    if (selection === undefined) return [access.scope, assertCurrent];
    // The mapping can change during the call as well, so the storage gets a check that covers
    // both; the final one in admission covers just the actor.
    const assertSelected = () => {
      assertCurrent();
      if (!selection.current()) throw forbidden();
    };
    return [selection.partition, assertSelected];
  }

  function knownScope(value: unknown): EnvironmentScope {
    if (!isRecord(value) || !hasMembers(value, ["projectId"])) throw new SandboxConfigurationError("invalid");
    if (value.projectId === null) return projectScope(null);
    // The list is asked for anew on each call, so a project that has left it is refused from then
    // on.
    const project = projects().find(({ id }) => id === value.projectId);
    if (project === undefined) throw new SandboxConfigurationError("invalid");
    return projectScope(project.id);
  }

  return {
    environmentList: admitted((call, scope: unknown) => {
      const [partition, assertCurrent] = partitionOf(call);
      return values.list(partition, knownScope(scope), assertCurrent);
    }),
    environmentReplace: admitted((call, scope: unknown, revision: number, input: unknown) => {
      const [partition, assertCurrent] = partitionOf(call);
      return values.replace(partition, knownScope(scope), revision, input, assertCurrent);
    }),
    /** At once, since it is served beside a pending write. */
    environmentProjects: answering(settingsFailure, (raw: unknown) => {
      const { assertCurrent } = capture(parts, raw);
      // Copies id and name alone, so that further members of a project aren't shown.
      const known = projects().map(({ id, name }) => ({ id, name }));
      assertCurrent();
      return known;
    }),
  };
}

interface AdmittedCall extends AccountCall {
  readonly generation: number;
}

/** Makes methods that run only for an admitted actor, and answer only if the admission outlasts the action. */
function admission(parts: ActorSettingsParts) {
  return <Args extends unknown[], Result>(action: (call: AdmittedCall, ...args: Args) => Result) =>
    answering(settingsFailure, async (raw: WorkspaceAdmission, ...args: Args) => {
      const call = capture(parts, raw);
      const result = await action(call, ...args);
      // Withholds the answer but doesn't undo the action. An action that must not write after a
      // change has to call assertCurrent itself before it stores.
      call.assertCurrent();
      return result;
    });
}

function capture({ actors, closed }: ActorSettingsParts, raw: unknown): AdmittedCall {
  const proof = admittedProof(actors, raw);
  const assertLive = () => {
    // A closing worker refuses before the authority is asked.
    if (closed() || !actors.current(proof, true)) throw forbidden();
  };
  assertLive();
  // Read once for the whole call: the rights below and the later comparison both rest on this
  // value. An actor without a role, for whom it is null, is refused.
  const role = actors.role(proof);
  if (role !== "admin" && role !== "member") throw forbidden();
  const administrator = role === "admin";
  return {
    access: Object.freeze({
      scope: `actor:${proof.actorId}`,
      allowCustomEndpoints: administrator,
      canManagePlatform: administrator,
      expiresAt: proof.expiresAt,
      permit: proof.requestPermit,
    }),
    generation: proof.generation,
    assertCurrent() {
      assertLive();
      // Any change of role counts, a promotion too: a call begun as member is refused once the
      // actor is admin, since its rights came from the old role.
      if (actors.role(proof) !== role) throw forbidden();
    },
  };
}

function admittedProof(actors: ActorAdmissionPort, raw: unknown): WorkspaceAdmission {
  // Whatever admit raises becomes the same refusal, so the caller doesn't learn what was wrong
  // with the admission.
  try {
    return actors.admit(raw);
  } catch {
    throw forbidden();
  }
}
