import assert from "node:assert/strict";
import { test } from "node:test";
import type { Protocol } from "devtools-protocol";
import { cookieFromServer, cookiesFor } from "./cookies.ts";

const cookie = (name: string, rest: Partial<Protocol.Network.Cookie> = {}) =>
  ({ name, domain: "example.com", path: "/", secure: false, sourcePort: 80, ...rest }) as Protocol.Network.Cookie;

test("an address gets the cookies of its host, path, scheme and port, the longest path first", () => {
  const all = [
    cookie("b"),
    cookie("a"),
    cookie("deep", { path: "/docs" }),
    cookie("beside", { path: "/do" }),
    cookie("secure", { secure: true }),
    cookie("shared", { domain: ".example.com" }),
    cookie("above", { domain: ".com.example" }),
    cookie("other-port", { sourcePort: 8080 }),
  ];
  const names = (url: string, portBound: boolean) => cookiesFor(url, all, portBound).map(({ name }) => name);
  assert.deepEqual(names("http://example.com/docs/1", true), ["deep", "a", "b", "shared"]);
  assert.deepEqual(names("https://example.com/", false), ["a", "b", "other-port", "secure", "shared"]);
  assert.deepEqual(names("http://sub.example.com/", false), ["shared"]);
});

for (const [header, expected] of [
  ["a=1", { path: "/docs", secure: false, httpOnly: false }],
  ["a=1; Path=/; HttpOnly; Secure; SameSite=Lax", { path: "/", secure: true, httpOnly: true, sameSite: "Lax" }],
  ["a=1; Domain=example.com; Path=x", { domain: ".example.com", path: "/docs", secure: false, httpOnly: false }],
  [
    "a=1; Expires=Thu, 01 Jan 2032 00:00:00 GMT",
    { expires: 1956528000, path: "/docs", secure: false, httpOnly: false },
  ],
  ["a=1; Max-Age=0", { expires: 0, path: "/docs", secure: false, httpOnly: false }],
] as const) {
  test(`a server sets the cookie "${header}"`, () => {
    const url = "https://example.com/docs/1";
    assert.deepEqual(cookieFromServer(url, header), { url, name: "a", value: "1", sourcePort: 443, ...expected });
  });
}
