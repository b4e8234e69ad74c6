import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { verifyDesktopServer } from "./verify-desktop-server.ts";

const JSON_TYPE = { "content-type": "application/json" };

for (const [what, answer, expected] of [
  ["redirects", new Response(null, { status: 302, headers: { location: "/login" } }), { name: "ServerSignInRequired" }],
  [
    "is another web site",
    new Response("<h1>Hello</h1>"),
    { message: "Server execution interface unavailable (HTTP 200)" },
  ],
  [
    "wants an upgrade in words",
    new Response("Upgrade!", { status: 426 }),
    { message: "Server execution interface unavailable (HTTP 426)" },
  ],
  [
    "wants another upgrade",
    new Response('{"error":"TLS required"}', { status: 426, headers: JSON_TYPE }),
    { message: "Unsupported server execution interface" },
  ],
  [
    "packs a long text into a short answer",
    new Response(`{"error":"WebSocket upgrade required"}${" ".repeat(65_536)}`, { status: 426, headers: JSON_TYPE }),
    { message: "Unsupported server execution interface" },
  ],
  [
    "says no JSON",
    new Response("{", { status: 426, headers: JSON_TYPE }),
    { message: "Unsupported server execution interface" },
  ],
] as const) {
  test(`a server that ${what} is none for us`, async () => {
    const partition = new FakeRuntime({ web: () => answer }).partition();
    await assert.rejects(verifyDesktopServer("https://server.example", partition), expected);
  });
}
