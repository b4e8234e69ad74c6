/*
 * Checks what the page, the desktop and the daemon accept from one another: typed server
 * addresses, stored connections, connect messages and web addresses. The two tables at the top
 * become one test per address, so a failure names its input. Address parsing normalizes what it is
 * given, whereas connection parsing takes only text that is already normal, and the guard for
 * server messages relies on that stricter parsing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isConnectAppHostMessage } from "./app-host.ts";
import { isDesktopServerConnectMessage, parseDesktopServerConnection, remoteServerOrigin } from "./remote-server.ts";
import { webUrl } from "./web-url.ts";

/**
 * Sixty-four hex digits with a letter among them, so that upper-casing gives a different text,
 * which must be refused.
 */
const accountKey = "0a".repeat(32);

// The URL parser lower-cases the host and drops port 443, the default for https; other ports stay
// in the origin.
for (const [address, origin] of [
  ["https://Server.example", "https://server.example"],
  ["https://server.example:443/", "https://server.example"],
  ["https://server.example:8443", "https://server.example:8443"],
  ["http://localhost:8080", "http://localhost:8080"],
  ["http://[::1]:8080/", "http://[::1]:8080"],
] as const) {
  test(`${address} is the server ${origin}`, () => assert.equal(remoteServerOrigin(address), origin));
}

// All of these parse as URLs, so they fail at the later check. Loopback hosts are compared whole,
// which is why a name that merely starts with localhost gets no plain HTTP.
for (const address of [
  "http://10.0.0.1",
  "http://localhost.evil.example",
  "https://me@server.example",
  "https://server.example/path",
  "https://server.example/?query",
  "https://server.example/#fragment",
  "file:///etc/passwd",
]) {
  test(`${address} is no server address`, () => {
    assert.throws(() => remoteServerOrigin(address), {
      message: "Use an HTTPS server origin or a loopback HTTP origin",
    });
  });
}

test("a server address is a text of at most 2,048 characters that parses", () => {
  // The scheme takes 8 characters, so 8 + 2041 = 2049, one too many; length is checked before
  // parsing.
  assert.throws(() => remoteServerOrigin(`https://${"a".repeat(2041)}`), { message: "Invalid server address" });
  assert.throws(() => remoteServerOrigin(null), { message: "Invalid server address" });
  // Here the URL constructor itself throws, and its error passes through unchanged.
  assert.throws(() => remoteServerOrigin("server.example"), { code: "ERR_INVALID_URL" });
});

test("a page's server connection is taken only in the form in which it was given out", () => {
  const connection = { origin: "https://server.example", accountKey };
  assert.deepEqual(parseDesktopServerConnection({ ...connection, extra: true }), connection);
  for (const value of [null, [], { origin: 1, accountKey }, { ...connection, accountKey: accountKey.toUpperCase() }]) {
    assert.throws(() => parseDesktopServerConnection(value), { message: "Invalid desktop server connection" });
  }
  // The first two parse, but differ from their own origin; the third equals its origin and fails
  // for plain HTTP to another host; the last two don't parse.
  for (const origin of [
    "https://server.example/",
    "https://SERVER.example",
    "http://server.example",
    "server",
    "null",
  ]) {
    assert.throws(() => parseDesktopServerConnection({ origin, accountKey }), {
      message: "Invalid desktop server origin",
    });
  }
});

test("connect messages are known by their type, version and fields", () => {
  const host = { type: "quillmoor:connect-app-host", protocolVersion: 2, rendererId: "page-1" };
  assert.ok(isConnectAppHostMessage({ ...host, extra: true }));
  for (const change of [{ type: "x" }, { protocolVersion: 1 }, { protocolVersion: "2" }, { rendererId: "" }]) {
    assert.ok(!isConnectAppHostMessage({ ...host, ...change }));
  }
  const server = { type: "quillmoor:connect-desktop-server", origin: "https://server.example", accountKey };
  assert.ok(isDesktopServerConnectMessage(server));
  assert.ok(!isDesktopServerConnectMessage({ ...server, type: host.type }));
  // The parser's exception becomes false in the guard.
  assert.ok(!isDesktopServerConnectMessage({ ...server, accountKey: "0A".repeat(32) }));
  assert.ok(!isDesktopServerConnectMessage(null));
});

test("a web address has a web scheme and no credentials", () => {
  assert.equal(webUrl("HTTP://a.example/b")?.href, "http://a.example/b");
  // A password without a user name is enough for refusal, as both fields must be empty.
  for (const text of ["javascript:alert(1)", "https://:pass@a.example", "a.example", "", undefined]) {
    assert.equal(webUrl(text), null);
  }
});
