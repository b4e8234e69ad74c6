import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { enginesIn, realRuntime, run } from "../real-runtime.fixture.ts";
import type { EnginePartition } from "./partition.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html>",
    "/sign-out": (_request, response) => response.setHeader("set-cookie", "session=; Max-Age=0").end("signed out"),
    "/odd": (_request, response) =>
      response.setHeader("set-cookie", ["__Host-a=1; Path=/", "b=1; Domain=other.example", "=c", "d=1"]).end("odd"),
    "/sign-in": (_request, response) => response.setHeader("set-cookie", "session=1; HttpOnly").end("signed in"),
  });
});
after(() => site.close());

const nameOf = (digit: string) => `persist:quillmoor-server-${digit.repeat(64)}`;
const sent = () => site.requests.at(-1)?.headers.cookie;

test("who signed in stays signed in when the partition's last page has closed and its engine ended", async (t) => {
  const partition = real.runtime.partition(nameOf("a"));
  const page = await real.openPage(t, site.url("/sign-in"), { partition });
  // The engine takes such a cookie only from a page.
  await run(page, `document.cookie = "theme=dark; Secure; Partitioned"`);
  page.window?.destroy();
  await (partition as EnginePartition).end();
  await real.openPage(t, site.url("/"), { partition });
  assert.equal(sent(), "session=1");
});

test("clearing takes what sites have kept, and the open pages stay where they are", async (t) => {
  const partition = real.runtime.partition(nameOf("b"));
  const page = await real.openPage(t, site.url("/sign-in"), { partition });
  await run(page, `localStorage.setItem("draft", "text")`);
  await partition.clear();
  assert.equal(page.destroyed, false);
  assert.equal(page.url(), site.url("/sign-in"));
  page.debugger.attach("1.3");
  assert.equal(await run(page, `localStorage.getItem("draft")`), null);
});

test("the browser's name doesn't say that nobody sees its windows", async () => {
  const userAgent = await real.runtime.partition().userAgent();
  assert.match(userAgent, /Chrome\/\d/);
  assert.doesNotMatch(userAgent, /Headless/);
});

test("a server signs out by a cookie that has expired, and sets none that a page couldn't get from it", async () => {
  const partition = real.runtime.partition(nameOf("c"));
  const get = async (path: string) => {
    await partition.fetch(site.url(path), { headers: {}, signal: new AbortController().signal });
    return partition.cookies(site.url("/"));
  };
  assert.deepEqual(await get("/sign-in"), [{ name: "session", value: "1" }]);
  assert.deepEqual(await get("/sign-out"), []);
  assert.deepEqual(await get("/odd"), [{ name: "d", value: "1" }]);
  assert.deepEqual(await partition.cookies("http://other.example/"), []);
});

test("a cookie starts no engine, and the next one has it", async () => {
  const partition = real.runtime.partition(nameOf("e")) as EnginePartition;
  const cookie = { url: site.url("/"), name: "owner", value: "proof", httpOnly: true, sameSite: "strict" } as const;
  await partition.setCookie(cookie);
  assert.deepEqual(enginesIn(partition.storagePath), []);
  assert.deepEqual(await partition.cookies(site.url("/")), [{ name: "owner", value: "proof" }]);
  const ended = partition.end();
  await partition.setCookie({ ...cookie, value: "new proof" });
  await ended;
  assert.deepEqual(await partition.cookies(site.url("/")), [{ name: "owner", value: "new proof" }]);
});

test("clearing twice at once clears once, and each page has one engine's page", async (t) => {
  const partition = real.runtime.partition(nameOf("d"));
  const page = await real.openPage(t, site.url("/"), { partition });
  await Promise.all([partition.clear(), partition.clear()]);
  assert.deepEqual([page.destroyed, page.url()], [false, site.url("/")]);
});
