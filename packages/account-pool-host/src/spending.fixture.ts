// A process of its own that uses up the budget of one thread after another until it is killed. Every request uses all
// that it held. The process says on its standard output which requests it has settled.
import { ModelGatewayError } from "./gateway-error.ts";
import { openModelGatewayStore } from "./open.ts";

const [path, now, ...threads] = process.argv.slice(2) as [string, string, ...string[]];
const gateway = openModelGatewayStore(path, () => Number(now));
// The death of a process loses nothing that it has written; only a power failure would.
gateway.db.exec("PRAGMA synchronous = OFF");

for (const thread of threads) {
  while (spend(thread, Math.random() < 0.2 ? "configured/key/m" : "m")) {}
}

function spend(thread: string, model: string): boolean {
  try {
    const { id, reservedTokens } = gateway.reserve(thread, model);
    gateway.dispatched(id, model);
    if (Math.random() < 0.2) gateway.finish(id, null);
    gateway.finish(id, reservedTokens);
    gateway.finish(id, reservedTokens);
    console.log(id);
    return true;
  } catch (error) {
    if (error instanceof ModelGatewayError && error.status === 429) return false;
    throw error;
  }
}
