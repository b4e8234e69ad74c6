import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";

export interface PageServer {
  /** Hosts that end in ".localhost" are sites of their own: a frame of another one gets its own process. */
  url(path: string, host?: string): string;
  /** Whatever was asked for since the start, the oldest first. */
  readonly requests: readonly IncomingMessage[];
  close(): Promise<void>;
}

/** Serves pages on a loopback port, each by its path: as HTML, or answered by a function. Other paths answer 404. */
export async function servePages(pages: Readonly<Record<string, string | RequestListener>>): Promise<PageServer> {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    const page = pages[new URL(request.url!, "http://localhost").pathname];
    if (typeof page === "function") return page(request, response);
    response.writeHead(page === undefined ? 404 : 200, { "content-type": "text/html; charset=utf-8" }).end(page);
  });
  // On a busy machine, a test may use a connection again just as the server gives it up.
  server.keepAliveTimeout = 0;
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    url: (path, host = "127.0.0.1") => `http://${host}:${port}${path}`,
    requests,
    close: async () => {
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
}
