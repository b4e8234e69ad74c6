import type { ProcessParameters } from "./process-parameters.ts";
import type { ProcessIdentity } from "./terminal-protocol.ts";

/** Starts the terminals of one connection with environments that were sealed for it. */
export interface TerminalEnvironmentLaunch {
  reserve(identity: ProcessIdentity, params: ProcessParameters): Promise<unknown>;
  abandon(params: ProcessParameters): Promise<void>;
  /** The identity with the opened environment. */
  open(identity: ProcessIdentity, params: ProcessParameters): Promise<ProcessIdentity>;
  /** Makes an ordinary reservation of the hold, once, and returns its token. */
  launched(params: ProcessParameters, quotaOwner: string): Promise<string>;
  close(): Promise<void>;
}
