/*
 * Runs the SSH connection worker and store against the machine's own SSH programs and an SSH
 * server inside the test process. Connections are saved through the worker or the store, and the
 * known-hosts file and password that come back must then be enough for `ssh-keygen` and `ssh`.
 * Workers, stores, servers and directories are cleaned up by hooks on the test context, so they go
 * even when an assertion fails. Tests that start an SSH program are skipped on a machine without
 * one.
 */
import assert from "node:assert/strict";
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import ssh2 from "ssh2";
import { knownHostsPath, type SshConnection, type SshConnectionRecord, SshManagementError } from "./ssh-connection.ts";
import { SshConnectionStore } from "./ssh-connection-store.ts";
import type { SshConnectionMethods } from "./ssh-connections.worker.ts";

/**
 * `spawnSync` reports a program that can't be started in `error` instead of throwing. The value is
 * `false` when `ssh` starts, so nothing is skipped, and otherwise the reason that the runner
 * shows.
 */
const withoutSsh = spawnSync("ssh", ["-V"]).error !== undefined && "there is no ssh on this machine";

const input = {
  displayName: "Build box",
  hostname: "127.0.0.1",
  port: 22,
  username: "ann",
  enabled: true,
  workspaceBrowseRoots: [],
  password: "secret",
};

/** With a blank in its path, as a user's may have. */
function makeDirectory(t: TestContext): string {
  const parent = mkdtempSync(join(tmpdir(), "ssh connections "));
  t.after(() => rmSync(parent, { recursive: true }));
  // Only the parent exists so far; the store is handed a path that has yet to be made.
  return join(parent, "ssh");
}

async function startWorker(t: TestContext, directory: string) {
  const { owner, ready } = await WorkerOwner.open<SshConnectionMethods, { records: SshConnectionRecord[] }>(
    ownerEntry(import.meta.url, "ssh-connections"),
    { name: "SSH connections", workerData: { directory }, errors: [SshManagementError] },
  );
  t.after(() => owner.close());
  return { owner, records: ready.records };
}

/**
 * Builds a known-hosts line, with brackets only for a port other than 22: `Build.Example` on 2222
 * gives `[Build.Example]:2222` before the key, while `2001:db8::1` on 22 stays bare.
 */
function hostKeyOf({ hostname, port }: { hostname: string; port: number }, publicKey: string): string {
  return `${port === 22 ? hostname : `[${hostname}]:${port}`} ${publicKey}`;
}

const endpoints = [
  { hostname: "build.example", port: 22 },
  { hostname: "Build.Example", port: 2222 },
  { hostname: "2001:db8::1", port: 22 },
];

test("SSH programs find each server in its file, which every start writes anew", { skip: withoutSsh }, async (t) => {
  const directory = makeDirectory(t);
  const first = await startWorker(t, directory);
  for (const endpoint of endpoints) {
    const hostKey = hostKeyOf(endpoint, ssh2.utils.generateKeyPairSync("ed25519").public);
    const { serverId } = await first.owner.call.save(null, 0, { ...input, ...endpoint }, hostKey);
    // With the file from the save gone, the lookups below succeed only if the second start writes
    // it again from the stored record.
    rmSync(knownHostsPath(directory, serverId));
  }
  await first.owner.close();

  const { records } = await startWorker(t, directory);
  assert.equal(records.length, endpoints.length);
  for (const { hostname, port, serverId, fingerprint } of records) {
    const host = port === 22 ? hostname : `[${hostname}]:${port}`;
    // `-F` searches the file for the host and `-l` prints the fingerprint of its key. A host that
    // isn't found makes the program fail, and `execFileSync` then throws.
    const found = execFileSync("ssh-keygen", ["-lF", host, "-f", knownHostsPath(directory, serverId)], {
      encoding: "utf8",
    });
    assert.ok(found.includes(`ED25519 ${fingerprint}`), found);
  }
});

test("callers of the worker learn why a server was refused", async (t) => {
  const { owner } = await startWorker(t, makeDirectory(t));
  const refused = { name: "SshManagementError", code: "missing", status: 404 };
  await assert.rejects(owner.call.password("ssh:other", 1), refused);
});

/** An SSH server that lets Ann in with her password and answers with the command that she runs. */
async function startServer(t: TestContext) {
  const key = ssh2.utils.generateKeyPairSync("ed25519");
  const passwords: string[] = [];
  const server = new ssh2.Server({ hostKeys: [key.private] }, (client) => {
    client.on("authentication", (attempt) => {
      if (attempt.method !== "password") return attempt.reject(["password"]);
      // Noted before it is judged, so that the list also holds passwords that were refused.
      passwords.push(attempt.password);
      if (attempt.username === "ann" && attempt.password === "secret") attempt.accept();
      else attempt.reject();
    });
    client.on("session", (accept) => {
      accept().on("exec", (acceptCommand, _reject, { command }) => {
        const channel = acceptCommand();
        channel.write(`ran ${command}`);
        channel.exit(0);
        channel.end();
      });
    });
    // A client that breaks off during the handshake can raise an error here, which would be thrown
    // if nobody listened.
    client.on("error", () => {});
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  return { passwords, publicKey: key.public, port: (server.address() as AddressInfo).port };
}

/** Runs a command with the machine's own SSH client, which gets the password when it asks for it. */
async function runOver({ hostname, port, username, knownHostsFile, authentication }: SshConnection, directory: string) {
  assert.ok(authentication.kind === "password");
  const askPass = join(directory, "ask-pass");
  // The script reads the password from its environment, so the file itself never contains it.
  writeFileSync(askPass, '#!/bin/sh\necho "$TEST_PASSWORD"\n', { mode: 0o700 });
  // `-F none` and the missing global file keep the machine's own settings out, so that the store's
  // file alone decides about the host key. The inner quotes keep a path with a blank from being
  // read as two files.
  const client = spawn(
    "ssh",
    [
      ...["-F", "none", "-p", `${port}`, "-l", username],
      ...["-o", `UserKnownHostsFile="${knownHostsFile}"`, "-o", "GlobalKnownHostsFile=none"],
      ...["-o", "StrictHostKeyChecking=yes", "-o", "NumberOfPasswordPrompts=1"],
      ...[hostname, "hostname"],
    ],
    {
      stdio: ["ignore", "pipe", "pipe"],
      env: {
        ...process.env,
        SSH_ASKPASS: askPass,
        SSH_ASKPASS_REQUIRE: "force",
        TEST_PASSWORD: await authentication.resolvePassword(),
      },
    },
  );
  // Both pipes are read at once, as a full one that nobody reads would stall the client.
  const [output, errors] = await Promise.all([text(client.stdout), text(client.stderr)]);
  return { output, errors };
}

test("an SSH client gets in by what the store hands it, and tells no other machine the password", {
  skip: withoutSsh,
}, async (t) => {
  const directory = makeDirectory(t);
  const store = await SshConnectionStore.open(directory);
  t.after(() => store.close());
  const [server, impostor] = await Promise.all([startServer(t), startServer(t)]);
  const connectTo = ({ port }: { port: number }) => {
    const endpoint = { ...input, port };
    // The real server's key is saved for either port, so the impostor's own key can't match it.
    const { serverId } = store.save(null, 0, endpoint, hostKeyOf(endpoint, server.publicKey));
    return runOver(store.binding(serverId).connection, directory);
  };
  assert.deepEqual(await connectTo(server), { output: "ran hostname", errors: "" });
  assert.match((await connectTo(impostor)).errors, /Host key verification failed/);
  // SSH checks the host key before it authenticates, so not even a refused password may turn up
  // here.
  assert.deepEqual(impostor.passwords, []);
});
