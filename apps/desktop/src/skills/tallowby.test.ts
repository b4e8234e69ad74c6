import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { after, test } from "node:test";
import { gzipSync } from "node:zlib";
import { TALLOWBY_ARTIFACT_ORIGIN, TALLOWBY_ORIGIN } from "../product/identity.ts";
import { desktopTallowbyPublicError, requestDesktopTallowby } from "./tallowby.ts";

const redirect = (location?: string) => (_request: IncomingMessage, response: ServerResponse) => {
  response.writeHead(302, location === undefined ? {} : { location }).end("moved");
};

/** The catalogue and its storage in one server. */
const answers: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {
  "/api/skills?q=a": (request, response) => {
    response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(request.headers));
  },
  "/api/missing": (_request, response) => response.writeHead(404, { "content-type": "application/json" }).end("{}"),
  "/api/package": redirect(`${TALLOWBY_ARTIFACT_ORIGIN}/package.zip`),
  "/package.zip": (_request, response) => response.end(Buffer.alloc(2 << 20, 7)),
  "/api/nowhere": redirect(),
  "/api/elsewhere": redirect("/api/missing"),
  "/api/password": redirect(TALLOWBY_ARTIFACT_ORIGIN.replace("//", "//me:secret@")),
  "/api/twice": redirect(`${TALLOWBY_ARTIFACT_ORIGIN}/again`),
  "/again": redirect("/package.zip"),
  "/api/away": redirect(`${TALLOWBY_ARTIFACT_ORIGIN}/back`),
  "/back": redirect(TALLOWBY_ORIGIN),
  "/api/declared": (_request, response) => {
    response.writeHead(200, { "content-length": (2 << 20) + 1 }).flushHeaders();
  },
  "/api/endless": (_request, response) => {
    const more = () => {
      while (!response.destroyed && response.write(Buffer.alloc(65_536)));
    };
    response.on("drain", more);
    more();
  },
  "/api/packed": (_request, response) => {
    response.writeHead(200, { "content-encoding": "gzip" }).end(gzipSync(Buffer.alloc((2 << 20) + 1)));
  },
  "/api/silent": () => {},
  "/api/stalled": (_request, response) => response.writeHead(200).write("{"),
  "/api/broken": (_request, response) => {
    response.writeHead(200, { "content-length": 9 });
    response.write("{", () => response.destroy());
  },
};
const server = createServer((request, response) => answers[request.url!]!(request, response)).listen(0, "127.0.0.1");
await once(server, "listening");
after(() => {
  server.close();
  server.closeAllConnections();
});

/** Reaches the server in the place of both origins; what never comes fails after a moment instead of 15 s. */
const request: typeof fetch = (input, init) => {
  const { pathname, search } = new URL(String(input));
  const { port } = server.address() as AddressInfo;
  const patience = pathname === "/api/silent" || pathname === "/api/stalled" ? [AbortSignal.timeout(20)] : [];
  const signal = AbortSignal.any([init!.signal!, ...patience]);
  return fetch(`http://127.0.0.1:${port}${pathname}${search}`, { ...init, signal });
};
const get = async (path: unknown) => {
  try {
    return await requestDesktopTallowby(path, request);
  } catch (error) {
    throw desktopTallowbyPublicError(error);
  }
};

test("the catalogue is asked without anything of the page, and its failures are answers too", async () => {
  const { status, contentType, body } = await get("/api/skills?q=a");
  assert.deepEqual([status, contentType], [200, "application/json"]);
  const headers = JSON.parse(Buffer.from(body).toString());
  assert.equal(headers.accept, "application/json, text/plain;q=0.9, */*;q=0.1");
  assert.equal(headers.cookie, undefined);
  assert.deepEqual(await get("/api/missing"), {
    status: 404,
    contentType: "application/json",
    body: new TextEncoder().encode("{}"),
  });
});

test("a package comes from the storage, up to 2 MiB", async () => {
  assert.deepEqual(await get("/api/package"), {
    status: 200,
    contentType: null,
    body: new Uint8Array(2 << 20).fill(7),
  });
});

for (const [message, ...paths] of [
  ["Tallowby 请求格式无效。", "", 7, `/api/${"a".repeat(4092)}`],
  ["Tallowby 请求地址无效。", "https://["],
  [
    "桌面客户端不支持此 Tallowby 请求。",
    "/api",
    "/apix",
    "//other.example/api/",
    "https://other.example/api/",
    "/api/a#b",
    "/api/../admin",
    "/api/%2e%2e/admin",
    "/api/..\\admin",
  ],
  ["Tallowby 返回了无效的下载地址。", "/api/nowhere"],
  ["Tallowby 返回了不受支持的下载地址。", "/api/elsewhere", "/api/password", "/api/away"],
  ["Tallowby 下载重定向次数过多。", "/api/twice"],
  ["Tallowby 响应过大，无法读取。", "/api/declared", "/api/endless", "/api/packed"],
  ["Tallowby 请求超时，请检查网络后重试。", "/api/silent", "/api/stalled"],
  ["无法连接 Tallowby，请稍后重试。", "/api/broken"],
] as const) {
  for (const path of paths) {
    test(`${String(path).slice(0, 30) || "nothing"} gives the person "${message}"`, () =>
      assert.rejects(get(path), { name: "Error", message }));
  }
}

test("the connection of an answer that isn't read is ended", { timeout: 60_000 }, async () => {
  const asked = once(server, "request") as Promise<[IncomingMessage, ServerResponse]>;
  await assert.rejects(get("/api/declared"));
  const [, response] = await asked;
  if (!response.closed) await once(response, "close");
});
