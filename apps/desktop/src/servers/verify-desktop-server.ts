import { remoteServerOrigin } from "@quillmoor/app-host-protocol/remote-server";
import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import { readBody } from "@quillmoor/encoding/read-body";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { appserverUrl } from "./server-partition.ts";
import { trustSystemCertificates } from "./system-certificates.ts";

const PROBE_MS = 10_000;
const MAX_ANSWER_BYTES = 65_536;

/** The server is there, and wants to know who asks. */
export class ServerSignInRequired extends Error {
  override readonly name = "ServerSignInRequired";
}

/** The server knows who asks, and lets them in nowhere. */
export class ServerAccessDenied extends Error {
  override readonly name = "ServerAccessDenied";
}

/** Asks an address whether a server is there that takes us in, and gives its origin. */
export async function verifyDesktopServer(
  address: string,
  partition: Partition,
  cancelled?: AbortSignal,
): Promise<string> {
  const origin = remoteServerOrigin(address);
  trustSystemCertificates();
  const limit = AbortSignal.timeout(PROBE_MS);
  const signal = cancelled ? AbortSignal.any([cancelled, limit]) : limit;
  const response = await partition.fetch(appserverUrl(origin), {
    headers: { origin, accept: "application/json" },
    signal,
  });
  const { status } = response;
  const isAnswer = status === 426 && response.headers.get("content-type")?.includes("application/json");
  // Nobody reads what a server says besides.
  if (!isAnswer) await response.body?.cancel();
  signal.throwIfAborted();
  if (status === 401 || (status >= 300 && status <= 399)) throw new ServerSignInRequired();
  if (status === 403) throw new ServerAccessDenied();
  if (!isAnswer) throw new Error(`Server execution interface unavailable (HTTP ${status})`);
  const answer = await readBody(response, MAX_ANSWER_BYTES);
  if (answer === null || !asksForWebSocket(await answer.text())) {
    throw new Error("Unsupported server execution interface");
  }
  return origin;
}

function asksForWebSocket(body: string): boolean {
  try {
    const answer: unknown = JSON.parse(body);
    return isRecord(answer) && answer.error === "WebSocket upgrade required";
  } catch {
    return false;
  }
}
