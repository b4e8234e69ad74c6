import { isAbsolute, join } from "node:path";
import { decodeBase64, encodeBase64, sha256 } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";

/** One of the user's servers, as it is reached and shown. */
export interface SshConfiguration {
  readonly displayName: string;
  readonly hostname: string;
  readonly port: number;
  readonly username: string;
  readonly enabled: boolean;
  /** Directories of the server in which the user looks for a workspace. */
  readonly workspaceBrowseRoots: readonly string[];
  readonly hideFromNewChat?: boolean;
}

export interface SshConnectionInput extends SshConfiguration {
  /** Without one, a stored server keeps its own. */
  readonly password?: string;
}

export interface SshConnectionRecord extends SshConfiguration {
  readonly serverId: string;
  readonly revision: number;
  /** That of the pinned host key, as SSH programs show it. */
  readonly fingerprint: string;
}

/** How an SSH client reaches a server, and how both prove who they are. */
export interface SshConnection {
  readonly hostname: string;
  readonly port: number;
  readonly username: string;
  readonly knownHostsFile: string;
  readonly authentication:
    | { readonly kind: "password"; readonly resolvePassword: () => Promise<string> }
    | { readonly kind: "key"; readonly identityFile: string };
}

/** What an SSH client is given for one server. */
export interface SshBinding {
  readonly descriptor: Pick<
    SshConnectionRecord,
    "serverId" | "displayName" | "workspaceBrowseRoots" | "hideFromNewChat"
  >;
  readonly connection: SshConnection;
}

/** What callers see: the code is also the message. */
export class SshManagementError extends Error {
  override readonly name = "SshManagementError";
  readonly code: string;
  readonly status: number;

  constructor(code: "invalid" | "trust" | "missing" | "conflict" | "unavailable", status = 400) {
    super(code);
    this.code = code;
    this.status = status;
  }
}

const HOSTNAME = /^[a-zA-Z0-9][a-zA-Z0-9.:-]*$/;
const USERNAME = /^[a-zA-Z0-9_][a-zA-Z0-9_.-]*$/;
const REQUIRED = ["displayName", "hostname", "port", "username", "enabled", "workspaceBrowseRoots"];
const MAX_ROOTS = 16;

const KEY_TYPE = "ssh-ed25519";
/** What stands before the 32 bytes of every such key: the length and text of its type, and its own length. */
const KEY_PREFIX = Buffer.concat([lengthOf(KEY_TYPE.length), Buffer.from(KEY_TYPE), lengthOf(32)]);

/** The input with its members in order and its name trimmed. */
export function parseSshConnectionInput(value: unknown): SshConnectionInput {
  if (!isInput(value)) throw new SshManagementError("invalid");
  const { displayName, hostname, port, username, enabled, workspaceBrowseRoots, password, hideFromNewChat } = value;
  return {
    displayName: displayName.trim(),
    hostname,
    port,
    username,
    enabled,
    workspaceBrowseRoots: [...workspaceBrowseRoots],
    ...(password !== undefined && { password }),
    ...(hideFromNewChat !== undefined && { hideFromNewChat }),
  };
}

function isInput(value: unknown): value is SshConnectionInput {
  return (
    isRecord(value) &&
    hasMembers(value, REQUIRED, ["password", "hideFromNewChat"]) &&
    isText(value.displayName, { max: 100, blank: false, controls: "no NUL, LF or CR" }) &&
    isText(value.hostname, { max: 253 }) &&
    HOSTNAME.test(value.hostname) &&
    isPort(value.port) &&
    isText(value.username, { max: 64 }) &&
    USERNAME.test(value.username) &&
    typeof value.enabled === "boolean" &&
    isRoots(value.workspaceBrowseRoots) &&
    (value.password === undefined || isLine(value.password)) &&
    (value.hideFromNewChat === undefined || typeof value.hideFromNewChat === "boolean")
  );
}

function isPort(value: unknown): value is number {
  return isWholeNumber(value, 1, 65_535);
}

function isRoots(value: unknown): value is string[] {
  if (!Array.isArray(value) || value.length > MAX_ROOTS) return false;
  // A copy has no gaps, which `every` passes over. They would be stored as null, and the connection never read again.
  return [...value].every((root) => isLine(root) && root.startsWith("/"));
}

function isLine(value: unknown): value is string {
  return isText(value, { max: 4096, controls: "no NUL, LF or CR" });
}

/** Refuses a line that pins no Ed25519 key. Whether it is for the right host, `pinsHost` knows. */
export function hostKeyFingerprint(hostKey: unknown): string {
  const [, type, blob, comment] = typeof hostKey === "string" ? fieldsOf(hostKey) : [];
  if (type !== KEY_TYPE || blob === undefined || comment !== undefined) throw new SshManagementError("trust");
  const key = Buffer.from(decodeBase64(blob));
  const isKey = key.length === KEY_PREFIX.length + 32 && key.subarray(0, KEY_PREFIX.length).equals(KEY_PREFIX);
  if (!isKey || encodeBase64(key) !== blob) throw new SshManagementError("trust");
  return `SHA256:${encodeBase64(sha256(key)).replace(/=+$/, "")}`;
}

/** Whether a host key line is for this server, in the very first place of the line. */
export function pinsHost(hostKey: string, { hostname, port }: Pick<SshConfiguration, "hostname" | "port">): boolean {
  const [pattern] = hostKey.split(/[ \t]/, 1);
  return pattern === (port === 22 ? hostname : `[${hostname}]:${port}`);
}

/** As SSH programs read a line: other white space is part of a field. */
function fieldsOf(line: string): string[] {
  return line
    .replace(/\r?\n$/, "")
    .replace(/^[ \t]+|[ \t]+$/g, "")
    .split(/[ \t]+/);
}

function lengthOf(length: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(length);
  return bytes;
}

export function knownHostsPath(directory: string, serverId: string): string {
  return join(directory, `${serverId.slice("ssh:".length)}.known_hosts`);
}

export function sshBinding(
  directory: string,
  { serverId, displayName, workspaceBrowseRoots, hideFromNewChat, hostname, port, username }: SshConnectionRecord,
  resolvePassword: () => Promise<string>,
): SshBinding {
  const connection: SshConnection = {
    hostname,
    port,
    username,
    knownHostsFile: knownHostsPath(directory, serverId),
    authentication: { kind: "password", resolvePassword },
  };
  validateSshConnection(connection);
  return {
    descriptor: {
      serverId,
      displayName,
      workspaceBrowseRoots,
      ...(hideFromNewChat !== undefined && { hideFromNewChat }),
    },
    connection,
  };
}

/** Refuses what could say something else to an SSH client than a server and its files. */
export function validateSshConnection({
  hostname,
  port,
  username,
  knownHostsFile,
  authentication,
}: SshConnection): void {
  if (!HOSTNAME.test(hostname) || !USERNAME.test(username) || !isPort(port) || !isAbsolute(knownHostsFile)) {
    throw new Error("Invalid SSH endpoint or trust configuration");
  }
  if (authentication.kind === "key" && !isAbsolute(authentication.identityFile)) {
    throw new Error("SSH identity file must be absolute");
  }
}
