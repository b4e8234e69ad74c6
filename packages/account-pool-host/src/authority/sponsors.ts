import { walkChain } from "../chains.ts";
import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import { identifier } from "../rules.ts";

/** The person who pays for a thread; fixed by the first `bind`. */
export function sponsor(core: LedgerCore, thread: string): string | null {
  const stored = core
    .sql<{ actor: string }>("SELECT actor FROM gateway_sponsors WHERE thread = ?")
    .get(identifier(thread));
  return stored?.actor ?? null;
}

export function bind(core: LedgerCore, thread: string, actor: string | null, parent: string | null): string {
  identifier(thread);
  if (actor !== null) identifier(actor);
  if (parent !== null) identifier(parent);
  return core.transaction(() => {
    if (actor !== null) join(core, thread, actor, parent);
    const bound = sponsor(core, thread);
    if (bound !== null) return bound;
    const inherited = parent === null ? actor : sponsor(core, parent);
    if (parent !== null && inherited === null) throw new ModelGatewayError("gateway_parent_sponsor_missing", 403);
    if (inherited === null || inherited === "*") throw new ModelGatewayError("gateway_human_sponsor_required", 403);
    const now = core.now();
    core
      .sql("INSERT INTO gateway_sponsors (thread, actor, parent, created_at) VALUES (?, ?, ?, ?)")
      .run(thread, inherited, parent, now);
    core.audit(inherited, "bind", thread, { parent }, now);
    return inherited;
  });
}

/** A person may not join a thread where somebody else's personal key is in use, here or further up. */
function join(core: LedgerCore, thread: string, actor: string, parent: string | null): void {
  walkAncestry(core, thread, parent, (visited) => {
    const locked = core
      .sql<{ actor: string }>("SELECT actor FROM gateway_private_threads WHERE thread = ?")
      .get(visited);
    if (locked && locked.actor !== actor) throw new ModelGatewayError("gateway_personal_key_forbidden", 403);
  });
  core
    .sql("INSERT INTO gateway_thread_humans (thread, actor) VALUES (?, ?) ON CONFLICT (thread, actor) DO NOTHING")
    .run(thread, actor);
}

/** Keeps a thread and those above it to the owner of a personal key; refuses where another person has joined. */
export function lockToKeyOwner(core: LedgerCore, thread: string, owner: string): void {
  walkAncestry(core, thread, null, (visited) => {
    const joined = core
      .sql("SELECT 1 FROM gateway_thread_humans WHERE thread = ? AND actor <> ? LIMIT 1")
      .get(visited, owner);
    if (joined) throw new ModelGatewayError("gateway_personal_key_forbidden", 403);
    core
      .sql("INSERT INTO gateway_private_threads (thread, actor) VALUES (?, ?) ON CONFLICT (thread) DO NOTHING")
      .run(visited, owner);
  });
}

/** Visits the thread and all that it inherited its sponsor from; `parent` stands in for a thread that isn't bound yet. */
function walkAncestry(core: LedgerCore, thread: string, parent: string | null, visit: (thread: string) => void): void {
  const ended = walkChain(thread, (visited) => {
    visit(visited);
    if (visited === thread && parent !== null) return parent;
    const stored = core
      .sql<{ parent: string | null }>("SELECT parent FROM gateway_sponsors WHERE thread = ?")
      .get(visited);
    return stored?.parent ?? null;
  });
  if (!ended) throw new ModelGatewayError("gateway_sponsor_cycle", 403);
}
