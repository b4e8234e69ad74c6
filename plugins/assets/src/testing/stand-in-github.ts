/*
 * Answers a few requests of GitHub's REST API from memory, so that code which calls it can run
 * against this machine. `start` gives a listening server; a test then fills `accounts` by token
 * and sends its calls there through `fetchFrom`. Each request is noted first, then offered to
 * `intercept`, and only when that gives nothing is it answered from the account of its token. Keys
 * that are added stay with the account and show up in later lists.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { GITHUB } from "../deployment.ts";

interface StandInAccount {
  readonly login: string;
  readonly id: number;
  readonly emails: { readonly email: string; readonly verified: boolean }[];
  readonly keys: { readonly id: number; readonly key: string }[];
}

interface StandInAnswer {
  readonly status: number;
  readonly body?: unknown;
}

/** A server on this machine in the place of GitHub's REST API. */
export class StandInGithub {
  /** By token. */
  readonly accounts = new Map<string, StandInAccount>();
  /** What was asked so far, such as "GET /user". */
  readonly requests: string[] = [];
  /** Called with each request: it may hold the answer back, or give another one. */
  intercept: (request: string) => Promise<StandInAnswer | undefined> | StandInAnswer | undefined = () => undefined;
  readonly #server: Server;

  /**
   * Waits until the server listens, because `origin` needs the port that the system has chosen.
   */
  static async start(): Promise<StandInGithub> {
    const github = new StandInGithub();
    const { promise, resolve } = Promise.withResolvers<void>();
    github.#server.listen(0, "127.0.0.1", resolve);
    await promise;
    return github;
  }

  private constructor() {
    this.#server = createServer(async (request, response) => {
      const { status, body } = await this.#answer(request);
      response.writeHead(status, { "content-type": "application/json" });
      // A string goes out as it is, so `intercept` can also answer with something that isn't JSON.
      // A missing body becomes {}.
      response.end(typeof body === "string" ? body : JSON.stringify(body ?? {}));
    });
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  close(): void {
    this.#server.close();
    // `close` alone only stops new connections and would wait for an answer that is still held
    // back.
    this.#server.closeAllConnections();
  }

  async #answer(request: IncomingMessage): Promise<StandInAnswer> {
    const { pathname, searchParams } = new URL(request.url!, this.origin);
    const name = `${request.method} ${pathname}`;
    // Noted without the query and before anything is decided, so refused and intercepted requests
    // are in the list too.
    this.requests.push(name);
    const intercepted = await this.intercept(name);
    if (intercepted !== undefined) return intercepted;
    const account = this.accounts.get(request.headers.authorization?.replace("Bearer ", "") ?? "");
    if (account === undefined) return { status: 401 };
    // With per_page=2 and page=2, `end` is 4 and the entries at 2 and 3 are given. A page past the
    // last entry is empty, and so is one asked for without these parameters.
    const page = <Entry>(entries: readonly Entry[]): StandInAnswer => {
      const size = Number(searchParams.get("per_page"));
      const end = size * Number(searchParams.get("page"));
      return { status: 200, body: entries.slice(end - size, end) };
    };
    if (name === "GET /user") return { status: 200, body: { login: account.login, id: account.id } };
    if (name === "GET /user/emails") return page(account.emails);
    if (name === "GET /user/ssh_signing_keys") return page(account.keys);
    if (name !== "POST /user/ssh_signing_keys") return { status: 404 };
    const { key } = (await json(request)) as { key: string };
    // The first key of an account without any gets the id 100, the next one 101.
    const created = { id: 100 + account.keys.length, key };
    account.keys.push(created);
    return { status: 201, body: created };
  }
}

/** The platform's `fetch`, but what is meant for GitHub goes to the stand-in, which may take its time on a slow machine. */
export function fetchFrom(origin: string): typeof fetch {
  // Only the origin is replaced, so path and query stay, and other addresses are fetched
  // unchanged. `signal` comes after the spread to override the caller's.
  return (input, init) => fetch(String(input).replace(GITHUB.api, origin), { ...init, signal: null });
}
