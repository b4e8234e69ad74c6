import { EnvironmentError } from "@quillmoor/execution-environment/environment-names";
import { isThenable } from "@quillmoor/sql/synchronous";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";
import { GitVaultError } from "./vault/git-vault-error.ts";

type Method<Args extends unknown[], Result> = (...args: Args) => Result;

/**
 * The method as the worker serves it: whatever fails, its caller gets only the error that `answer` makes of it. A vault
 * that has to stop is the exception, since the worker must hear of it.
 */
export function answering<Args extends unknown[], Result>(
  answer: (error: unknown) => SandboxConfigurationError,
  method: Method<Args, Result>,
): Method<Args, Result> {
  const fail = (error: unknown): never => {
    throw error instanceof WorkerOwnerFatal ? error : answer(error);
  };
  return (...args) => {
    try {
      const result = method(...args);
      return isThenable(result) ? (result.then(undefined, fail) as Result) : result;
    } catch (error) {
      return fail(error);
    }
  };
}

/** For callers who have proved whose settings they may see: they learn what is wrong with their request. */
export function settingsFailure(error: unknown): SandboxConfigurationError {
  if (error instanceof SandboxConfigurationError) return error;
  if (error instanceof EnvironmentError) return new SandboxConfigurationError(error.code, error.status);
  if (error instanceof GitVaultError && error.code === "conflict")
    return new SandboxConfigurationError("conflict", 409);
  return new SandboxConfigurationError("unavailable", 503);
}

/** For all others: one answer, whatever the reason. */
export function always(code: string): () => SandboxConfigurationError {
  return () => new SandboxConfigurationError(code, 503);
}

export function forbidden(): SandboxConfigurationError {
  return new SandboxConfigurationError("forbidden", 403);
}
