import assert from "node:assert/strict";
import { test } from "node:test";
import { openRemoteServer } from "../testing/open-remote-server.ts";

test("a server that knows the person is connected without a window, each time under the same key", async (context) => {
  const { runtime, server, prepare, validate, signIn } = await openRemoteServer(context);
  await signIn();
  const connection = await prepare("first");
  assert.equal(connection?.origin, server.origin);
  assert.match(connection.accountKey, /^[0-9a-f]{64}$/);
  assert.deepEqual(await prepare("second", `${server.origin}/`), connection);
  assert.equal(runtime.windows.length, 1);

  const asked = server.requests.length;
  assert.deepEqual(await validate(connection), connection);
  assert.equal(server.requests.length, asked);
});

test("a sign-in ends with the connection, and the server's workbench never loads in its window", async (context) => {
  const { runtime, server, prepare, signIn, signInWindow } = await openRemoteServer(context);
  const prepared = prepare("sign-in");
  const window = await signInWindow();
  assert.equal(window.title, "Sign in to your server");
  await signIn();
  await window.page.follow(`${server.origin}/`);
  assert.equal((await prepared)?.origin, server.origin);
  assert.equal(runtime.windows.length, 1);
  assert.equal(server.requests.includes("GET /"), false);
});

test("the sign-in window goes to secure addresses and its own server alone", async (context) => {
  const { runtime, server, prepare, signInWindow } = await openRemoteServer(context);
  const prepared = prepare("sign-in");
  const { page } = await signInWindow();
  const start = page.url();
  for (const refused of [`${server.origin}/index.html`, "http://elsewhere.example/", "quillmoor://pair/x"]) {
    await page.follow(refused);
    page.openWindow(refused);
    assert.equal(page.url(), start, refused);
  }
  page.openWindow("https://accounts.example/choose");
  while (page.url() === start) await new Promise(setImmediate);
  assert.deepEqual([page.url(), runtime.windows.length], ["https://accounts.example/choose", 2]);
  page.window?.close();
  assert.equal(await prepared, null);
});

test("a sign-in goes on when a link is pressed twice, before all of the first page is there", async (context) => {
  const { runtime, server, prepare, signIn } = await openRemoteServer(context);
  const prepared = prepare("sign-in");
  while (runtime.windows.length < 2) await new Promise(setImmediate);
  const { page } = runtime.windows[1]!;
  assert.equal(page.loading, true);
  for (const _ of ["first", "second"]) page.openWindow("https://accounts.example/choose");
  await signIn();
  assert.equal((await prepared)?.origin, server.origin);
});

test("a server without a sign-in page lets the person in at once, or the sign-in fails", async (context) => {
  const { server, prepare } = await openRemoteServer(context);
  server.asksNobody = true;
  assert.equal((await prepare("known"))?.origin, server.origin);
  server.refusal = 401;
  await assert.rejects(prepare("unknown"), { message: "Server sign-in could not load" });
});

test("a server that sets a cookie with each answer isn't asked again and again", async (context) => {
  const { server, prepare, signInWindow } = await openRemoteServer(context);
  server.renewsCookies = true;
  const began = performance.now();
  const prepared = prepare("sign-in");
  const window = await signInWindow();
  // One for the preparation, two for the page that has loaded, and then one each half a second.
  while (server.requests.filter((request) => request === "GET /appserver").length < 4) {
    await new Promise(setImmediate);
  }
  assert.ok(performance.now() - began > 450);
  window.close();
  assert.equal(await prepared, null);
});

test("a new attempt takes the place of the last one, and a reload of them all", async (context) => {
  const { desktop, runtime, page, prepare, signInWindow } = await openRemoteServer(context);
  const first = prepare("first");
  await signInWindow();
  await assert.rejects(prepare("first"), { message: "Invalid server configuration attempt" });
  await assert.rejects(prepare("second", "http://elsewhere.example"), {
    message: "Use an HTTPS server origin or a loopback HTTP origin",
  });
  assert.equal(await first, null);

  const third = prepare("third");
  await signInWindow();
  desktop.servers.releaseRenderer();
  assert.equal(await third, null);
  const fourth = prepare("fourth");
  await signInWindow();
  await page.side.invoke("quillmoor:server-cancel", "fourth");
  assert.deepEqual([await fourth, runtime.windows.length], [null, 1]);

  desktop.servers.close();
  await assert.rejects(prepare("fifth"), { message: "Invalid server configuration attempt" });
});

test("what a server refuses fails the preparation, but only ends a stored connection", async (context) => {
  const { server, prepare, validate } = await openRemoteServer(context);
  const stored = { origin: server.origin, accountKey: "0".repeat(64) };
  assert.equal(await validate(stored), null);
  server.refusal = 403;
  assert.equal(await validate(stored), null);
  await assert.rejects(prepare("denied"), { message: "" });
  await assert.rejects(validate({ ...stored, origin: `${server.origin}/` }), {
    message: "Invalid desktop server origin",
  });
});
