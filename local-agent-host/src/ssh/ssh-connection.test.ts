/*
 * Checks the rules for connection input, host key lines and client connections as plain function
 * calls, with no store, file or network. `input` and `BLOB` are samples that pass, and the
 * refusals mostly spoil one thing in them. Both tables are walked while the module loads, so each
 * row becomes a test of its own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  hostKeyFingerprint,
  parseSshConnectionInput,
  pinsHost,
  type SshConnection,
  validateSshConnection,
} from "./ssh-connection.ts";

const input = {
  displayName: "Build box",
  hostname: "build.example",
  port: 22,
  username: "ann",
  enabled: true,
  workspaceBrowseRoots: ["/srv"],
};

test("an input is kept as it is but for the blanks around its name", () => {
  const roots = Array.from({ length: 16 }, (_, index) => `/${index}`);
  for (const given of [
    input,
    { ...input, password: "secret", hideFromNewChat: false },
    { ...input, hostname: "2001:db8::1", username: "_".repeat(64), port: 65_535, workspaceBrowseRoots: roots },
  ]) {
    // Members are read by name, so the order in which they arrive must not matter.
    const reversed = Object.fromEntries(Object.entries(given).reverse());
    assert.deepEqual(parseSshConnectionInput(reversed), given);
  }
  // 98 letters and two blanks make exactly 100 characters. The limit counts before trimming:
  // below, 100 letters and one blank are refused, though 100 would remain.
  const name = ` ${"n".repeat(98)} `;
  assert.equal(parseSshConnectionInput({ ...input, displayName: name }).displayName, name.trim());
});

// `Array(1)` holds a gap, which `every` would pass over without the copy in `isRoots`.
// `identityFile` stands for a member that input may not have, whatever its value.
for (const [field, values] of [
  ["displayName", ["  ", `${"n".repeat(100)} `, "a\nb"]],
  ["hostname", ["", "-oProxyCommand=x", "a b", "a/b", "h".repeat(254)]],
  ["port", [0, 65_536, 22.5, "22"]],
  ["username", ["", "-l", "a@b", "u".repeat(65)]],
  ["enabled", [1]],
  ["workspaceBrowseRoots", [["srv"], ["/a\0"], Array(1), Array.from({ length: 17 }, () => "/"), "/"]],
  ["password", ["", "a\nb", "p".repeat(4097), null]],
  ["hideFromNewChat", [null]],
  ["identityFile", ["/key"]],
] as const) {
  test(`an input is refused for its ${field}`, () => {
    for (const value of values) {
      const refused = { name: "SshManagementError", code: "invalid", status: 400 };
      // The last argument names the value that was wrongly accepted, as a row holds several.
      assert.throws(() => parseSshConnectionInput({ ...input, [field]: value }), refused, JSON.stringify(value));
    }
  });
}

const BLOB = "AAAAC3NzaC1lZDI1NTE5AAAAIAEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEB";

test("a host key has the fingerprint that SSH programs show", () => {
  const fingerprint = "SHA256:RXm/ruZ0eTzRXKwi1AQEDynB0VgHQ2ac9KPSFdf/YnA";
  for (const line of [`h ssh-ed25519 ${BLOB}`, `h\tssh-ed25519  ${BLOB} \r\n`]) {
    assert.equal(hostKeyFingerprint(line), fingerprint);
  }
});

// Two line ends fail because `fieldsOf` strips just one, and the other stays in the key field. A
// no-break space splits nothing, so that line has no type.
for (const [why, line] of [
  ["has a comment", `h ssh-ed25519 ${BLOB} ann@home`],
  ["is of another type", `h ssh-rsa ${BLOB}`],
  ["is no text", undefined],
  ["lacks its key", "h ssh-ed25519"],
  ["has a key that is too long", `h ssh-ed25519 ${BLOB}AAAA`],
  ["has a key with characters that don't count", `h ssh-ed25519 ${BLOB.slice(0, 30)}!${BLOB.slice(30)}`],
  ["has a key with other lengths inside", `h ssh-ed25519 ${BLOB.replace("AAAAC", "AAAAD")}`],
  ["has blanks that SSH doesn't know", `h\u00a0ssh-ed25519\u00a0${BLOB}`],
  ["ends with two lines", `h ssh-ed25519 ${BLOB}\n\n`],
] as const) {
  test(`a host key line is refused when it ${why}`, () => {
    assert.throws(() => hostKeyFingerprint(line), { code: "trust", status: 400 });
  });
}

test("a host key is pinned for one port of one host", () => {
  // Port 22 is written as the bare host, others as `[host]:port`. A leading blank leaves an empty
  // first field, although `hostKeyFingerprint` would trim it.
  const ports = { "h ssh": 22, "[h]:2222 ssh": 2222 };
  for (const [line, port] of Object.entries(ports)) {
    assert.equal(pinsHost(line, { hostname: "h", port }), true);
    assert.equal(pinsHost(line, { hostname: "h", port: port + 1 }), false);
    assert.equal(pinsHost(` ${line}`, { hostname: "h", port }), false);
  }
});

test("an SSH client gets no connection that could mean something else to it", () => {
  const resolvePassword = async () => "";
  const connection: SshConnection = {
    hostname: "h",
    port: 22,
    username: "u".repeat(100),
    knownHostsFile: "/known",
    authentication: { kind: "password", resolvePassword },
  };
  validateSshConnection(connection);
  const withKey = (identityFile: string) => ({ ...connection, authentication: { kind: "key", identityFile } as const });
  validateSshConnection(withKey("/key"));
  assert.throws(() => validateSshConnection(withKey("key")), { message: "SSH identity file must be absolute" });
  for (const change of [{ hostname: "-h" }, { username: "-l" }, { port: 0 }, { knownHostsFile: "known" }]) {
    const message = "Invalid SSH endpoint or trust configuration";
    // The relative key path is wrong too, but the endpoint is checked first, so its message wins.
    assert.throws(() => validateSshConnection({ ...withKey("key"), ...change }), { message });
  }
});
