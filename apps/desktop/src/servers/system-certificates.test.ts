import assert from "node:assert/strict";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { verifyDesktopServer } from "./verify-desktop-server.ts";

/** A company's own authority, and at the same time its server on this machine. */
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQguvLfc8P1F5VKHll1
6uqVzU14zCiJvqSNKlaE0fIeIpmhRANCAATErTozs3zaPw7H6Kd8+UMDSUePKk9O
6DT351y3GhhN1tQn1DFGjeogvDlc8UgtUgp4/lxe2y7CuoQtLCnlgjpn
-----END PRIVATE KEY-----`;
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBUzCB+6ADAgECAgEBMAoGCCqGSM49BAMCMBIxEDAOBgNVBAMMB0NvbXBhbnkw
IBcNMjAwMTAxMDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMBIxEDAOBgNVBAMMB0Nv
bXBhbnkwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAATErTozs3zaPw7H6Kd8+UMD
SUePKk9O6DT351y3GhhN1tQn1DFGjeogvDlc8UgtUgp4/lxe2y7CuoQtLCnlgjpn
o0AwPjAPBgNVHREECDAGhwR/AAABMAwGA1UdEwQFMAMBAf8wHQYDVR0OBBYEFLH9
BdGFQqjDVtLXM3h8Eubd1A40MAoGCCqGSM49BAMCA0cAMEQCIHabKSBnb1pr0jSZ
h/rrgOID9Jxlz+xaYjNEF3yc7lm+AiBG3gmofikYRhSpjV2YgNvgv58QxwM+nN1M
RrizIZVGvQ==
-----END CERTIFICATE-----`;

const linuxOnly = { skip: process.platform !== "linux" && "only Linux keeps what the system trusts in a file" };
test("a server is trusted when the system trusts its authority", linuxOnly, async (t) => {
  const trusted = join(temporaryDirectory(t), "trusted.pem");
  writeFileSync(trusted, CERTIFICATE);
  process.env.SSL_CERT_FILE = trusted;
  const server = createServer({ key: KEY, cert: CERTIFICATE }, (_request, response) => {
    response.writeHead(426, { "content-type": "application/json" }).end('{"error":"WebSocket upgrade required"}');
  }).listen(0, "127.0.0.1");
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  await once(server, "listening");
  const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  assert.equal(await verifyDesktopServer(origin, new FakeRuntime({ web: fetch }).partition()), origin);
});
