/*
 * Sends real HTTP requests to a local server that passes them on to
 * `SandboxConfigurations.handle`, and checks the status, the body and that refused requests store
 * nothing. One server serves all the tests, while the configurations and the sign-in counter
 * behind it are renewed before each. The server's handler reads both variables anew at each
 * request, so a test can change them between two requests.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, beforeEach, test } from "node:test";
import { E2B_ORIGINS } from "../deployment.ts";
import { openTestVault } from "../testing/test-vault.ts";
import type { SandboxConfigurationsSnapshot } from "./configurations-snapshot.ts";
import { SandboxConfigurations } from "./sandbox-configurations.ts";

const ANN = "actor:human://local/ann";
const credential = { revision: 0, action: "save-credential", name: "Mine", apiKey: "secret-key" };
const action = JSON.stringify({ ...credential, apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox });

let configurations: SandboxConfigurations;
/** How often the account is still the one that is signed in. */
let current: number;
beforeEach(() => {
  configurations = new SandboxConfigurations(openTestVault().vault);
  // Infinity less one is still Infinity, so the account stays signed in unless a test sets a
  // number.
  current = Number.POSITIVE_INFINITY;
});

const server = createServer((request, response) => {
  // Each check uses up one: with `current` at 1 the first check passes and the second fails.
  const context = { scope: ANN, current: () => current-- > 0, allowCustomEndpoints: () => false };
  void configurations.handle(request, response, context);
}).listen(0, "127.0.0.1");
// Port 0 lets the system choose, so the address is known only once the server listens.
await once(server, "listening");
after(() => server.close());

/**
 * The defaults make a request that is let through; `headers` is spread last, so a case can replace
 * either of them.
 */
function ask(
  method: string,
  body: string | Buffer<ArrayBuffer> | null = null,
  headers: Record<string, string> = {},
): Promise<Response> {
  return fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, {
    method,
    body,
    headers: { "x-quillmoor-account-scope": ANN, "content-type": "application/json", ...headers },
  });
}

test("the settings page sees its account's settings, and changes them", async () => {
  const changed = await ask("POST", action);
  assert.equal(changed.status, 200);
  assert.equal(changed.headers.get("cache-control"), "private, no-store");
  const shown = (await (await ask("GET")).json()) as SandboxConfigurationsSnapshot;
  // The reply to the change has to equal what the page gets when it loads again.
  assert.deepEqual(shown, await changed.json());
  assert.equal(shown.canManagePlatform, false);
  assert.equal(configurations.read(ANN).revision, 1);
});

// The spaces bring a valid action to 16,385 bytes, one more than allowed. With 3,000,000 bytes the
// refusal comes while most of the body is still on its way, and the reply must arrive all the
// same. The byte 0xff never occurs in UTF-8, so that body is refused although it would be proper
// JSON in Latin-1.
for (const [status, error, method, body, headers] of [
  [409, "account_changed", "GET", null, { "x-quillmoor-account-scope": "actor:human://local/bob" }],
  [405, "method_not_allowed", "PUT", action, {}],
  [415, "json_required", "POST", action, { "content-type": "application/json; charset=utf-8" }],
  [413, "too_large", "POST", `${" ".repeat(16_385 - action.length)}${action}`, {}],
  [413, "too_large", "POST", " ".repeat(3_000_000), {}],
  [400, "invalid", "POST", "{", {}],
  [400, "invalid", "POST", Buffer.from('{"source":"\xff"}', "latin1"), {}],
  [409, "conflict", "POST", '{"revision":7}', {}],
] as const) {
  test(`a request is answered with ${status} ${error}: ${method} ${body?.length ?? 0}`, async () => {
    const response = await ask(method, body, headers);
    assert.deepEqual([response.status, await response.json()], [status, { error }]);
    assert.equal(configurations.read(ANN).revision, 0);
  });
}

test("a request changes nothing once its account has signed out", async () => {
  // With 0 the request fails at once. With 1 it passes the first check and fails the second, which
  // comes after the body is read and before the change.
  for (const times of [0, 1]) {
    current = times;
    assert.equal((await ask("POST", action)).status, 403);
  }
  assert.equal(configurations.read(ANN).revision, 0);
});

test("a failure inside says no more than that", async () => {
  configurations.vault.writeDocument(ANN, "document-sandbox-configurations", 0, { secret: "secret-key" });
  // Reading now fails inside the vault, and the reply must carry nothing of the cause.
  configurations.vault.close();
  const response = await ask("GET");
  assert.deepEqual([response.status, await response.json()], [503, { error: "unavailable" }]);
});
