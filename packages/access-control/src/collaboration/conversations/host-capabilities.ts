import type { ConversationServer, ExecutionPort } from "../../ledger/execution-port.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import type { CollaborationCore } from "../core/core.ts";

/** The engine host, as one that has the member. */
export function hostWith<Member extends keyof ExecutionPort>(
  core: CollaborationCore,
  member: Member,
): ExecutionPort & Required<Pick<ExecutionPort, Member>> {
  const host = core.execution;
  if (!host[member]) throw unsupportedCapability();
  return host as ExecutionPort & Required<Pick<ExecutionPort, Member>>;
}

/** Refuses what the engine host doesn't offer on this server at the moment. */
export function requireServerFlag(core: CollaborationCore, serverId: string, flag: string): void {
  const servers = core.execution.directory?.().servers;
  requireFlag(
    servers?.find((server) => server.serverId === serverId),
    flag,
  );
}

export function requireFlag(server: ConversationServer | undefined, flag: string): void {
  if (server?.capabilities[flag] !== true) throw unsupportedCapability();
}

export function unsupportedCapability(): CollaborationError {
  return new CollaborationError(409, "unsupported_capability");
}
