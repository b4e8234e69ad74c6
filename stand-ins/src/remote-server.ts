import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { randomToken } from "@quillmoor/encoding/digests";
import { WebSocketServer } from "ws";

const SIGN_IN = "/__quillmoor_auth/";

/**
 * Takes the place of a server elsewhere, to which the desktop connects a page. Whoever has signed in there gets back
 * what they send. How it behaves may change at any time.
 */
export class RemoteServer {
  /** Takes requests and never answers. */
  silent = false;
  /** Answers everybody at the execution interface with this status. */
  refusal: 401 | 403 | null = null;
  /** Sets another cookie with each answer of the execution interface. */
  renewsCookies = false;
  /** Signs in whoever comes, without a page that asks, as where the network knows the person. */
  asksNobody = false;
  /** Every request that came in, by method and path. */
  readonly requests: string[] = [];
  readonly #server = createServer((request, response) => this.#answer(request, response));
  readonly #sockets = new WebSocketServer({ noServer: true });
  readonly #session = randomToken();

  static async start(): Promise<RemoteServer> {
    const server = new RemoteServer();
    await new Promise<void>((resolve) => server.#server.listen(0, "127.0.0.1", resolve));
    return server;
  }

  private constructor() {
    this.#server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  close(): Promise<void> {
    for (const socket of this.#sockets.clients) socket.terminate();
    return new Promise((resolve) => {
      this.#server.close(() => resolve());
      this.#server.closeAllConnections();
    });
  }

  #answer(request: IncomingMessage, response: ServerResponse): void {
    const { method, url = "/" } = request;
    this.requests.push(`${method} ${url}`);
    if (this.silent) return;
    if (url === "/appserver") this.#probe(request, response);
    else if (url === SIGN_IN && (method === "POST" || this.asksNobody)) this.#signIn(response);
    else if (url === SIGN_IN) page(response, "Sign in", `<form method="post"><button>Sign in</button></form>`);
    else if (url === "/") page(response, "Remote workbench", "<h1>Remote workbench</h1>");
    else response.writeHead(404).end();
  }

  /** What a desktop gets that asks whether this is a server, and whether it knows the person. */
  #probe(request: IncomingMessage, response: ServerResponse): void {
    if (this.renewsCookies) response.setHeader("set-cookie", `visit=${randomToken()}; Path=/; HttpOnly`);
    response.setHeader("content-type", "application/json");
    const status = this.#refusalOf(request) ?? 426;
    const error = status === 426 ? "WebSocket upgrade required" : "refused";
    response.writeHead(status).end(JSON.stringify({ error }));
  }

  #signIn(response: ServerResponse): void {
    const cookie = `session=${this.#session}; Path=/; HttpOnly; SameSite=Lax`;
    response.writeHead(303, { location: "/", "set-cookie": cookie }).end();
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.requests.push(`UPGRADE ${request.url}`);
    socket.on("error", () => {});
    if (this.silent) return;
    const status = request.headers.origin === this.origin ? this.#refusalOf(request) : 403;
    if (status !== null) {
      socket.end(`HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (client) => {
      client.on("message", (data, isBinary) => client.send(data, { binary: isBinary }));
    });
  }

  #refusalOf({ headers }: IncomingMessage): 401 | 403 | null {
    if (this.refusal !== null) return this.refusal;
    return headers.cookie?.split("; ").includes(`session=${this.#session}`) ? null : 401;
  }
}

function page(response: ServerResponse, title: string, body: string): void {
  response.setHeader("content-type", "text/html; charset=utf-8");
  response.end(`<!doctype html><html lang="en"><title>${title}</title><body>${body}`);
}
