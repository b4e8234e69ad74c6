import { once } from "node:events";
import { realpath } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, resolve } from "node:path";
import { inspect } from "node:util";
import { sendJson } from "./json-reply.ts";
import { resolveRequestPath, serveFile } from "./static-files.ts";

export interface WorkbenchStaticServer {
  readonly server: Server;
  /** Where its files lie, without symbolic links. */
  readonly staticRoot: string;
  /** Without a port, the system chooses one. */
  listen(address?: { host?: string; port?: number }): Promise<AddressInfo>;
  close(): Promise<void>;
}

export interface AccountService {
  /** True when it answers the request. */
  handle(request: IncomingMessage, response: ServerResponse): Promise<boolean>;
}

interface Workbench {
  readonly staticRoot: string;
  readonly accountService?: AccountService | undefined;
}

/** In bytes. */
const REPORT_LIMIT = 262_144;

/** Serves the workbench page from the directory `root`, and the pages of the account service on the same origin. */
export async function createWorkbenchStaticServer(options: {
  root: string;
  accountService?: AccountService;
}): Promise<WorkbenchStaticServer> {
  const staticRoot = await realpath(resolve(options.root));
  const workbench = { staticRoot, accountService: options.accountService };
  const server = createServer((request, response) => void answer(workbench, request, response));
  return {
    server,
    staticRoot,
    async listen({ host = "127.0.0.1", port = 0 } = {}) {
      server.listen(port, host);
      await once(server, "listening");
      return server.address() as AddressInfo;
    },
    async close() {
      const closed = new Promise<void>((done, fail) => server.close((error) => (error ? fail(error) : done())));
      // Browsers open some in advance, and would hold us up for a minute.
      server.closeAllConnections();
      await closed;
    },
  };
}

async function answer(workbench: Workbench, request: IncomingMessage, response: ServerResponse): Promise<void> {
  try {
    await route(workbench, request, response);
  } catch (error) {
    // Whoever asked has left: no failure of ours.
    if (response.destroyed && (error as NodeJS.ErrnoException).code === "ERR_STREAM_PREMATURE_CLOSE") return;
    console.error("[quillmoor static server]", loggable(error));
    // What we haven't read of the request isn't read any more.
    if (!request.complete) response.shouldKeepAlive = false;
    if (response.headersSent) response.destroy(error as Error);
    else sendJson(response, 500, { ok: false, error: "Internal server error" });
  }
}

async function route(
  { staticRoot, accountService }: Workbench,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { method, headers } = request;
  const refuse = (status: number, error: string) => sendJson(response, status, { ok: false, error });
  const path = new URL(request.url ?? "/", "http://workbench").pathname;

  if (isAccountRoute(path)) {
    if (!(await accountService?.handle(request, response))) sendJson(response, 404, { error: "missing" });
    return;
  }
  if (path === "/__quillmoor_health") return sendJson(response, 200, { ok: true, staticRoot });
  if (path === "/__quillmoor_runtime_error") {
    if (method !== "POST") return refuse(405, "POST required");
    console.error("[quillmoor runtime error]", loggable(await readJsonBody(request, REPORT_LIMIT)));
    return sendJson(response, 202, { ok: true });
  }
  if (method !== "GET" && method !== "HEAD") return refuse(405, "GET or HEAD required");
  if (path.endsWith(".map")) return refuse(404, "Source maps are not public");
  const file = resolveRequestPath(staticRoot, path);
  if (file === null) return refuse(400, "Invalid path");
  if (await serveFile(request, response, file, path)) return;

  // The page shows its own places under addresses that no file has.
  const wantsPage = headers.accept?.includes("text/html") ?? false;
  if (!wantsPage || !(extname(path) === "" || isWorkbenchApplicationRoute(path))) return refuse(404, "Not found");
  if (!(await serveFile(request, response, join(staticRoot, "index.html"), "/index.html"))) {
    throw new Error(`${staticRoot} has no index.html`);
  }
}

function isAccountRoute(path: string): boolean {
  return path === "/setup" || /^\/__quillmoor_(?:account|auth|assets\/)/.test(path);
}

function isWorkbenchApplicationRoute(path: string): boolean {
  return /^\/(?:local|settings|threads|views)\/[^/]+\/?$/.test(path);
}

/** Any web page may write here. Escaped, its texts can neither clear the terminal nor look like lines of ours. */
function loggable(value: unknown): unknown {
  const text = value instanceof Error ? value.stack : value;
  return typeof text === "string" ? inspect(text) : value;
}

async function readJsonBody(request: IncomingMessage, limit: number): Promise<unknown> {
  const pieces: Buffer[] = [];
  let size = 0;
  // Ending the loop early would by default end the connection too, and with it the answer.
  for await (const piece of request.iterator({ destroyOnReturn: false })) {
    size += piece.length;
    if (size > limit) throw new Error("Request body exceeds the runtime report limit");
    pieces.push(piece);
  }
  return JSON.parse(Buffer.concat(pieces).toString("utf8"));
}
