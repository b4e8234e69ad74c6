import assert from "node:assert/strict";
import { test } from "node:test";
import { writtenAddress } from "./written-address.ts";

test("an address without a scheme leads where it does in any browser", () => {
  const schemes = {
    https: ["example.com", "example.com/a:1", "example.com?at=localhost:1", "bücher.example", "xn--e1afmkfd.xn--p1ai"],
    http: [
      "localhost",
      "shop.localhost",
      "devbox:3000",
      "example.com:8080/x",
      "192.168.1.1",
      "[::1]:80",
      "printer.local",
    ],
  };
  for (const [scheme, addresses] of Object.entries(schemes)) {
    assert.deepEqual(
      addresses.map(writtenAddress),
      addresses.map((address) => `${scheme}://${address}`),
    );
  }
  assert.equal(writtenAddress(" http://example.com "), "http://example.com");
});
