import { validateEnvironmentName } from "@quillmoor/execution-environment/environment-names";
import type {
  Environment,
  ExecutionEnvironmentSnapshot,
} from "@quillmoor/execution-environment/execution-environment-snapshot";
import type { ProcessIdentity, ProcessScope } from "../terminal-protocol.ts";
import { processParameters } from "./process-parameters.ts";

/** Gives the variables that are delivered to the processes of a scope. */
export interface EnvironmentProvider {
  snapshot(scope: ProcessScope): ExecutionEnvironmentSnapshot;
}

/** Lets its holder command the daemon, so no terminal may see it. */
const DAEMON_TOKEN = "QUILLMOOR_DAEMON_AUTH_TOKEN";

/** Whom a request from inside the owner's own process speaks for and, for a spawn, the program's whole environment. */
export function prepareProcessIdentity(
  provider: EnvironmentProvider | undefined,
  scope: ProcessScope | undefined,
  method: string,
  params: unknown,
): ProcessIdentity {
  if (provider !== undefined && scope === undefined) throw new Error("Environment execution identity required");
  const snapshot = scope && provider?.snapshot(scope);
  const quotaOwner = JSON.stringify([scope?.account ?? null, scope?.hostId ?? "local"]);
  const identity = { quotaOwner, ...(scope && { scope }), ...(snapshot && { owner: snapshot.owner }) };
  if (method !== "process/spawn") return identity;
  return { ...identity, env: spawnEnvironment(snapshot, processParameters(params).env) };
}

function spawnEnvironment(snapshot: ExecutionEnvironmentSnapshot | undefined, requested: unknown): Environment {
  const base = ownEnvironment();
  const env = new Map(Object.entries(snapshot === undefined ? base : snapshot.apply(base)));
  const delivered = snapshot?.overlay() ?? {};
  for (const [name, value] of Object.entries(processParameters(requested))) {
    if (snapshot !== undefined) validateEnvironmentName(name);
    if (Object.hasOwn(delivered, name)) throw new Error("Managed environment cannot be overridden");
    if (value === null) env.delete(name);
    else if (typeof value === "string") env.set(name, value);
    else throw new Error("Invalid process environment");
  }
  env.set("TERM", "xterm-256color");
  return Object.fromEntries(env);
}

function ownEnvironment(): Environment {
  const { [DAEMON_TOKEN]: _, ...variables } = process.env;
  return variables as Environment;
}
