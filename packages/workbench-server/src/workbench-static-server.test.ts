/*
 * Starts one real server over a temporary directory and checks its answers as an HTTP client sees
 * them. The hooks fill the directory before the server starts and remove it after the server has
 * closed, and one helper sends the plain requests to the port that the system chose. Console
 * errors are mocked for the whole run, so tests can read the last logged call or compare counts;
 * that works because they run one after another.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { type IncomingHttpHeaders, request } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { after, before, mock, test } from "node:test";
import { format } from "node:util";
import { createWorkbenchStaticServer, type WorkbenchStaticServer } from "./workbench-static-server.ts";

const PAGE = { accept: "text/html,*/*" };
const root = mkdtempSync(join(tmpdir(), "quillmoor-workbench-"));
const errors = mock.method(console, "error", () => {});
let server: WorkbenchStaticServer;
let port: number;

before(async () => {
  mkdirSync(join(root, "assets"));
  writeFileSync(join(root, "index.html"), "<h1>Workbench</h1>");
  writeFileSync(join(root, "assets/main-1a2B3c4d.js"), "start()");
  writeFileSync(join(root, "assets/main.js"), "start()");
  writeFileSync(join(root, "assets/main.js.map"), "{}");
  server = await createWorkbenchStaticServer({ root });
  ({ port } = await server.listen());
});
after(async () => {
  await server.close();
  rmSync(root, { recursive: true });
});

interface Answer {
  status: number | undefined;
  headers: IncomingHttpHeaders;
  body: string;
}

/** The path goes out as it stands; a browser would mend it first. */
async function ask(path: string, headers: Record<string, string> = {}, method = "GET", body?: string): Promise<Answer> {
  const asked = request({ port, path, method, headers, agent: false });
  asked.end(body);
  const [reply] = await once(asked, "response");
  return { status: reply.statusCode, headers: reply.headers, body: await text(reply) };
}

test("a browser keeps hashed assets, asks again for others, and always fetches the page", async () => {
  const policy = async (path: string) => (await ask(path)).headers["cache-control"];
  assert.equal(await policy("/assets/main-1a2B3c4d.js"), "public, max-age=31536000, immutable");
  assert.equal(await policy("/assets/main.js"), "no-cache");
  assert.equal(await policy("/?pair=1"), "no-store, max-age=0");

  const { headers, body } = await ask("/assets/main.js");
  assert.deepEqual(
    [body, headers["content-type"], headers["x-content-type-options"]],
    ["start()", "text/javascript; charset=utf-8", "nosniff"],
  );
  const tag = headers.etag!;
  // Each form must match: the tag as sent, the tag without its first two characters (the W/ of a
  // weak tag), a list that contains it, and the star for anything that exists. A 304 carries
  // neither length nor body.
  for (const known of [tag, tag.slice(2), `"other", ${tag}`, "*"]) {
    const unchanged = await ask("/assets/main.js", { "if-none-match": known });
    assert.deepEqual([unchanged.status, unchanged.headers["content-length"], unchanged.body], [304, undefined, ""]);
  }
  assert.equal((await ask("/assets/main.js", { "if-none-match": 'W/"7-0"' })).status, 200);
  assert.equal((await ask("/", { "if-none-match": "*" })).status, 200);
  const head = await ask("/assets/main.js", {}, "HEAD");
  assert.deepEqual([head.headers["content-length"], head.body], ["7", ""]);
});

// The rows leave the route at different points. /assets/none.js asks for the page and still gets
// 404, because it has an extension and isn't a place of the page; /settings/a.b is such a place,
// but its accept header is missing. A bare // can't be parsed as a URL, and that error ends in the
// general 500.
for (const [what, path, headers, method, status, error] of [
  ["an escape that stands for nothing", "/%zz", {}, "GET", 400, "Invalid path"],
  ["a NUL character", "/a%00b", {}, "GET", 400, "Invalid path"],
  ["a way out of the directory", "/assets/..%2f..%2f..%2fetc%2fpasswd", {}, "GET", 400, "Invalid path"],
  ["a source map", "/assets/main.js.map", {}, "GET", 404, "Source maps are not public"],
  ["a file that isn't there", "/assets/none.js", PAGE, "GET", 404, "Not found"],
  ["a place below a file", "/index.html/x", {}, "GET", 404, "Not found"],
  ["a directory", "/assets", {}, "GET", 404, "Not found"],
  ["a place of the page without wanting the page", "/settings/a.b", {}, "GET", 404, "Not found"],
  ["a change of a file", "/assets/main.js", {}, "POST", 405, "GET or HEAD required"],
  ["a report by GET", "/__quillmoor_runtime_error", {}, "GET", 405, "POST required"],
  ["an address without a host", "//", {}, "GET", 500, "Internal server error"],
] as const) {
  test(`${what} is refused`, async () => {
    const answer = await ask(path, headers, method);
    assert.deepEqual([answer.status, answer.body], [status, `{"ok":false,"error":"${error}"}\n`]);
  });
}

test("places inside the page show the page", async () => {
  // /settings/a.b passes in spite of its extension because it lies one segment below settings,
  // /settings/a/b because it has no extension. /settings/a/b.c below meets neither condition.
  // /assets is a directory, so no file answers and the page does.
  for (const path of ["/", "/settings/a.b", "/threads/7/", "/settings/a/b", "/assets"]) {
    assert.equal((await ask(path, PAGE)).body, "<h1>Workbench</h1>", path);
  }
  assert.equal((await ask("/settings/a/b.c", PAGE)).status, 404);
});

test("the page's errors are logged, up to a limit at which nothing more is read", async () => {
  // The two quotes count as well: 262,142 letters make a body of exactly 262,144 bytes, the
  // largest that is still accepted.
  const report = (length: number) => ask("/__quillmoor_runtime_error", {}, "POST", `"${"x".repeat(length - 2)}"`);
  assert.equal((await report(262_144)).status, 202);
  assert.equal((await ask("/__quillmoor_runtime_error", {}, "POST", '{"message":"Oops"}')).status, 202);
  assert.deepEqual(errors.mock.calls.at(-1)?.arguments, ["[quillmoor runtime error]", { message: "Oops" }]);
  assert.equal((await ask("/__quillmoor_runtime_error", {}, "POST", "Oops")).status, 500);

  const endless = request({ port, path: "/__quillmoor_runtime_error", method: "POST", agent: false });
  // One byte over the limit, and the request is never ended, so an answer can come only if the
  // server stops reading by itself.
  endless.write("x".repeat(262_145));
  const [reply] = await once(endless, "response");
  assert.equal(reply.statusCode, 500);
  // The server gives up keep-alive for a request it hasn't read to its end, so the connection must
  // close too.
  await once(endless, "close");
  assert.match(String(errors.mock.calls.at(-1)?.arguments[1]), /Request body exceeds the runtime report limit/);
});

// The escape character arrives in three ways: inside valid JSON, in a body whose parse error may
// quote it, and in an address whose name is too long for common file systems, so that looking it
// up raises an error instead of finding nothing.
for (const [what, path, report] of [
  ["report", "/__quillmoor_runtime_error", JSON.stringify("\u001b[2J")],
  ["broken report", "/__quillmoor_runtime_error", "\u001b[2J"],
  ["address", `/%1b[2J${"x".repeat(300)}`, undefined],
] as const) {
  test(`a logged ${what} can't clear the terminal`, async () => {
    const logged = errors.mock.callCount();
    await ask(path, {}, report === undefined ? "GET" : "POST", report);
    assert.equal(errors.mock.callCount(), logged + 1);
    const line = format(...errors.mock.calls.at(-1)!.arguments);
    assert.match(line, /\\x1B\[2J/);
    assert.doesNotMatch(line, /\u001b/);
  });
}

test("a browser that leaves early is no failure", async () => {
  const big = join(root, "big.bin");
  writeFileSync(big, "");
  // Makes the file 100 MB long without writing its bytes, far more than socket buffers take in, so
  // the answer is still under way when the client leaves.
  truncateSync(big, 100_000_000);
  const logged = errors.mock.callCount();
  // Must listen before the request goes out, or the event could pass unseen.
  const left = once(server.server, "request").then(([, response]) => once(response, "close"));
  const asked = request({ port, path: "/big.bin", agent: false }).end();
  const [reply] = await once(asked, "response");
  reply.destroy();
  await left;
  assert.equal((await ask("/__quillmoor_health")).body, `{"ok":true,"staticRoot":${JSON.stringify(root)}}\n`);
  assert.equal(errors.mock.callCount(), logged);
});

test("closing waits for no connection that has never asked for anything", async () => {
  const second = await createWorkbenchStaticServer({ root });
  const socket = connect((await second.listen()).port, "127.0.0.1");
  await once(socket, "connect");
  await second.close();
  // The socket has to be read, or it would not notice the end and never emit its close.
  await once(socket.resume(), "close");
  await assert.rejects(second.close(), { code: "ERR_SERVER_NOT_RUNNING" });
});

test("a directory that isn't there can't be served", async () => {
  await assert.rejects(createWorkbenchStaticServer({ root: join(root, "none") }), { code: "ENOENT" });
});
