import { canonicalDigest } from "@quillmoor/encoding/canonical-digest";
import { AutomationError } from "../ledger/automation-error.ts";
import { automationText } from "./automation.ts";
import type { AutomationCore } from "./automation-core.ts";

/** What a person asked for under a key of theirs. */
interface KeyedRequest {
  readonly actorId: string;
  readonly key: string;
  readonly digest: string;
}

export function keyedRequest(actorId: string, key: unknown, request: readonly unknown[]): KeyedRequest {
  return { actorId, key: automationText(key, 128), digest: canonicalDigest(request) };
}

/** Changes something once: a repeat under the key answers what the first request did, whatever has happened since. */
export function mutation<Result>(core: AutomationCore, request: KeyedRequest, change: () => Result): Result {
  return core.database.transaction(() => {
    const earlier = earlierResult(core, request);
    if (earlier !== null) return earlier as Result;
    const result = change();
    core
      .sql("INSERT INTO automation_mutations (actor_id, key, digest, result) VALUES (?, ?, ?, ?)")
      .run(request.actorId, request.key, request.digest, JSON.stringify(result));
    return result;
  });
}

/** Null while the key is free. */
export function earlierResult(core: AutomationCore, { actorId, key, digest }: KeyedRequest): unknown {
  const earlier = core
    .sql<{ digest: string; result: string }>(
      "SELECT digest, result FROM automation_mutations WHERE actor_id = ? AND key = ?",
    )
    .get(actorId, key);
  if (!earlier) return null;
  if (earlier.digest !== digest) throw new AutomationError("automation_idempotency_conflict", 409);
  return JSON.parse(earlier.result);
}
