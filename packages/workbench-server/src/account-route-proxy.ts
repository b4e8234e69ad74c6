import { once } from "node:events";
import { type IncomingMessage, request as openRequest, type ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import type { AccountService } from "./workbench-static-server.ts";

/**
 * Passes requests on to the account service of the daemon, and its answers back, both as they are.
 * @param endpoint the socket on which that service listens at the moment, if it does
 */
export function createAccountRouteProxy(endpoint: () => string | undefined): AccountService {
  return {
    async handle(request, response) {
      const socketPath = endpoint();
      if (socketPath === undefined) sendUnavailable(response);
      else await passOn(socketPath, request, response);
      return true;
    },
  };
}

async function passOn(socketPath: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method, url, rawHeaders } = request;
  // Each has a connection of its own: a kept one may belong to a daemon that has gone.
  const passed = openRequest({ socketPath, agent: false, method, path: url, headers: rawHeaders });
  // Once there is a reply, its own failure tells.
  passed.on("error", () => {});
  response.once("close", () => {
    passed.destroy();
    // A browser sends all of its request first, and hears an early answer only then.
    request.unpipe(passed).resume();
  });
  try {
    request.pipe(passed);
    const [reply] = (await once(passed, "response")) as [IncomingMessage];
    response.writeHead(reply.statusCode ?? 502, reply.rawHeaders);
    await pipeline(reply, response);
  } catch (error) {
    if (response.headersSent) response.destroy(error as Error);
    else sendUnavailable(response);
  }
}

function sendUnavailable(response: ServerResponse): void {
  response.writeHead(503, { "content-type": "application/json", "cache-control": "no-store" });
  response.end('{"error":"account_unavailable"}');
}
