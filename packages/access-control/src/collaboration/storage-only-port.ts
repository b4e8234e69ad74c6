import type { ExecutionPort } from "../ledger/execution-port.ts";

/**
 * Stands for the engine host in a service that runs inside the storage for one server. It says what the host serves,
 * so that permissions on conversations can be checked there, and refuses all work.
 */
export function storageOnlyPort(serverId: string, hostId: string): ExecutionPort {
  const refuse = async (): Promise<never> => {
    throw new Error("Storage cannot call an engine");
  };
  return {
    hostId,
    serverId,
    serverForThread: () => serverId,
    hostForServer: () => hostId,
    validate: refuse,
    receipt: refuse,
    add: refuse,
    steer: refuse,
    cancel: refuse,
  };
}
