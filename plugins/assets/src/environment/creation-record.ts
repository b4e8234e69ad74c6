import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";
import { type ExecutionHostId, isExecutionHostId } from "@quillmoor/execution-environment/git-grant-scope";
import type { ActorEpoch } from "../git/execution-git.ts";

/** Asks for the record of a thread that is about to be made: in a project, or from another thread, or neither. */
export interface EnvironmentCreationRequest {
  readonly hostId: ExecutionHostId;
  readonly operationId: string;
  readonly actorId: string;
  readonly incarnation: string;
  readonly actorGeneration: number;
  /** The thread that it is forked from. */
  readonly source: string | null;
  readonly projectId: string | null;
}

/** Whose variables the new thread gets, and those of which project. It holds none of them. */
export interface EnvironmentCreationRecord
  extends Omit<EnvironmentCreationRequest, "projectId">,
    Pick<ActorEpoch, "membershipRevision"> {
  readonly project: string | null;
}

const TEXTS = ["operationId", "actorId", "incarnation"];

/** `epochOf` knows an actor's rights as they stand now, and `projectOf` the project that a thread is bound to. */
export function creationRecord(
  request: unknown,
  epochOf: (actorId: string) => ActorEpoch | null | undefined,
  projectOf: (hostId: ExecutionHostId, threadId: string) => string | null,
): EnvironmentCreationRecord {
  if (!isCreationRequest(request)) throw new Error("invalid");
  const { hostId, operationId, actorId, source, incarnation, projectId } = request;
  const epoch = epochOf(actorId);
  if (!epoch || epoch.actorGeneration !== request.actorGeneration) throw new Error("unavailable");
  const { actorGeneration, membershipRevision } = epoch;
  const project = source === null ? projectId : projectOf(hostId, source);
  return { hostId, operationId, actorId, actorGeneration, membershipRevision, source, incarnation, project };
}

function isCreationRequest(value: unknown): value is EnvironmentCreationRequest {
  return (
    isRecord(value) &&
    hasMembers(value, ["hostId", ...TEXTS, "actorGeneration", "source", "projectId"]) &&
    isExecutionHostId(value.hostId) &&
    TEXTS.every((name) => isCreationText(value[name])) &&
    (value.source === null || isCreationText(value.source)) &&
    (value.projectId === null || isCreationText(value.projectId)) &&
    (value.source === null || value.projectId === null)
  );
}

function isCreationText(value: unknown): boolean {
  return isText(value, { max: 512, controls: "no C0 or DEL" });
}
