import { randomBytes, randomUUID } from "node:crypto";
import {
  accessSync,
  closeSync,
  constants,
  ftruncateSync,
  lstatSync,
  mkdirSync,
  openSync,
  type Stats,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isPrivateDirectory, isPrivateFile, readPrivateFile } from "@quillmoor/private-files/private-files";
import { open, seal } from "@quillmoor/secret-storage/aes-gcm";
import { fileKeyMaterial } from "@quillmoor/secret-storage/key-material";
import { changed, type SqlDatabase, type SqlStatement } from "@quillmoor/sql/contract";
import { writeTransaction } from "@quillmoor/sql/write-transaction";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { type ManagedDatabaseOutcome, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { assertRecoveryState } from "@quillmoor/sqlite-node/recovery";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import { SSH_CONNECTION_MIGRATIONS, SSH_CONNECTIONS_TABLE } from "./migrations.ts";
import {
  hostKeyFingerprint,
  knownHostsPath,
  parseSshConnectionInput,
  pinsHost,
  type SshBinding,
  type SshConfiguration,
  type SshConnectionInput,
  type SshConnectionRecord,
  SshManagementError,
  sshBinding,
} from "./ssh-connection.ts";

interface StoredConnection {
  readonly serverId: string;
  readonly revision: number;
  /** JSON text. */
  readonly configuration: string;
  readonly hostKey: string;
  readonly credential: Uint8Array;
}

const DATABASE_FILE = "connections.sqlite";
const KEY_FILE = "credential.key";
const KEY_BYTES = 32;
const MAX_DATABASE_BYTES = 33_554_432;
const MAX_SERVERS = 32;

/**
 * The user's SSH servers in a private directory. The database decides; the known_hosts file of each server is a copy for
 * SSH clients, which every start writes anew.
 */
export class SshConnectionStore {
  readonly outcome: ManagedDatabaseOutcome;
  readonly #directory: string;
  readonly #connection: DatabaseSync;
  readonly #database: SqlDatabase;
  readonly #key: Uint8Array;
  readonly #all: SqlStatement<StoredConnection>;
  readonly #find: SqlStatement<StoredConnection>;
  readonly #put: SqlStatement;
  readonly #delete: SqlStatement;

  static async open(directory: string): Promise<SshConnectionStore> {
    const home = privateDirectory(directory);
    const path = join(home, DATABASE_FILE);
    const key = await credentialKey(home, isNew(path));
    try {
      const { database, outcome } = openManagedDatabase({
        path,
        schemaId: "ssh-connection-store",
        migrations: SSH_CONNECTION_MIGRATIONS,
        legacyPolicy: "reject",
      });
      return new SshConnectionStore(home, database, outcome, key);
    } catch (error) {
      key.fill(0);
      throw error;
    }
  }

  private constructor(directory: string, connection: DatabaseSync, outcome: ManagedDatabaseOutcome, key: Uint8Array) {
    this.outcome = outcome;
    this.#directory = directory;
    this.#connection = connection;
    this.#database = nodeSqlDatabase(connection);
    this.#key = key;
    const select = `SELECT server_id AS serverId, revision, config_json AS configuration, host_key AS hostKey, credential
      FROM ssh_connections`;
    this.#all = this.#database.prepare(`${select} ORDER BY rowid`);
    this.#find = this.#database.prepare(`${select} WHERE server_id = ?`);
    // A changed row keeps its place in the list.
    this.#put = this.#database.prepare(`
      INSERT INTO ssh_connections (server_id, revision, config_json, host_key, credential) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (server_id) DO UPDATE SET revision = excluded.revision, config_json = excluded.config_json,
        host_key = excluded.host_key, credential = excluded.credential`);
    this.#delete = this.#database.prepare("DELETE FROM ssh_connections WHERE server_id = ? AND revision = ?");
  }

  list(): SshConnectionRecord[] {
    return this.#all.all().map((row) => this.record(row));
  }

  get(serverId: string): SshConnectionRecord {
    return this.record(this.#stored(serverId));
  }

  /** Adds a server, or changes the one with the id. */
  save(serverId: string | null, revision: number, input: unknown, trustedHostKey?: string): SshConnectionRecord {
    if (!isWholeNumber(revision)) throw new SshManagementError("invalid");
    const given = parseSshConnectionInput(input);
    return writeTransaction(
      this.#database,
      () =>
        serverId === null
          ? this.#add(revision, given, trustedHostKey)
          : this.#change(this.#stored(serverId), revision, given, trustedHostKey),
      (cause) => new WorkerOwnerFatal("SSH connection write could not be undone", { cause }),
    );
  }

  /** Its known_hosts file stays, and is never used again. */
  remove(serverId: string, revision: number): void {
    const stored = this.get(serverId);
    if (stored.revision !== revision || !changed(this.#delete.run(serverId, revision))) throw conflict();
  }

  /** Only for a server that is enabled, and as it was when the caller read it. */
  password(serverId: string, revision: number): string {
    const stored = this.#stored(serverId);
    if (!this.record(stored).enabled) throw new SshManagementError("unavailable", 409);
    if (stored.revision !== revision) throw conflict();
    return this.decrypt(serverId, stored.credential);
  }

  /** The password is asked for when the client needs it: a change of the server in between refuses it. */
  binding(serverId: string): SshBinding {
    const record = this.get(serverId);
    if (!record.enabled) throw new SshManagementError("unavailable", 409);
    this.writeKnownHosts(serverId);
    return sshBinding(this.#directory, record, async () => this.password(serverId, record.revision));
  }

  writeKnownHosts(serverId: string): void {
    const line = `${this.#stored(serverId).hostKey}\n`;
    const { O_WRONLY, O_CREAT, O_NOFOLLOW = 0 } = constants;
    const handle = openSync(knownHostsPath(this.#directory, serverId), O_WRONLY | O_CREAT | O_NOFOLLOW, 0o600);
    try {
      // Cut to its length only then: on a full disk, an emptied file would stay empty.
      writeFileSync(handle, line);
      ftruncateSync(handle, Buffer.byteLength(line));
    } finally {
      closeSync(handle);
    }
  }

  close(): void {
    closeAllSync([() => this.#connection.close(), () => this.#key.fill(0)]);
  }

  record({ serverId, revision, configuration, hostKey }: StoredConnection): SshConnectionRecord {
    const { password, ...parsed } = parseSshConnectionInput(parseJson(configuration));
    if (password !== undefined || !/^ssh:[a-zA-Z0-9._-]{1,80}$/.test(serverId)) {
      throw new Error("Invalid SSH database record");
    }
    return { ...parsed, serverId, revision, fingerprint: hostKeyFingerprint(hostKey) };
  }

  /** Bound to the server, so that a password opens in no other server's row. */
  encrypt(serverId: string, password: string): Uint8Array {
    return seal(this.#key, Buffer.from(serverId), Buffer.from(password));
  }

  decrypt(serverId: string, credential: Uint8Array): string {
    const clear = open(this.#key, Buffer.from(serverId), credential);
    const password = clear.toString();
    clear.fill(0);
    return password;
  }

  #add(revision: number, { password, ...configuration }: SshConnectionInput, hostKey: unknown): SshConnectionRecord {
    if (revision !== 0) throw missing();
    if (this.#all.all().length >= MAX_SERVERS) throw new SshManagementError("invalid");
    requirePinned(hostKey, configuration);
    if (password === undefined) throw new SshManagementError("invalid");
    const serverId = `ssh:${randomUUID()}`;
    return this.#write(serverId, 1, configuration, hostKey, this.encrypt(serverId, password));
  }

  #change(
    stored: StoredConnection,
    revision: number,
    { password, ...given }: SshConnectionInput,
    trustedHostKey: string | undefined,
  ): SshConnectionRecord {
    if (stored.revision !== revision) throw conflict();
    const { serverId } = stored;
    const { hostname, port, username, hideFromNewChat } = this.record(stored);
    // Another address is another server: the password was not given for that one.
    if (given.hostname !== hostname || given.port !== port || given.username !== username) {
      throw new SshManagementError("invalid");
    }
    const hostKey = trustedHostKey ?? stored.hostKey;
    requirePinned(hostKey, given);
    const configuration = { ...(hideFromNewChat !== undefined && { hideFromNewChat }), ...given };
    const credential = password === undefined ? stored.credential : this.encrypt(serverId, password);
    return this.#write(serverId, revision + 1, configuration, hostKey, credential);
  }

  #write(
    serverId: string,
    revision: number,
    configuration: SshConfiguration,
    hostKey: string,
    credential: Uint8Array,
  ): SshConnectionRecord {
    this.#put.run(serverId, revision, JSON.stringify(configuration), hostKey, credential);
    return this.get(serverId);
  }

  #stored(serverId: string): StoredConnection {
    const stored = this.#find.get(serverId);
    if (stored === undefined) throw missing();
    return stored;
  }
}

function missing(): SshManagementError {
  return new SshManagementError("missing", 404);
}

function conflict(): SshManagementError {
  return new SshManagementError("conflict", 409);
}

function requirePinned(hostKey: unknown, configuration: SshConfiguration): asserts hostKey is string {
  hostKeyFingerprint(hostKey);
  if (!pinsHost(hostKey as string, configuration)) throw new SshManagementError("trust");
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function privateDirectory(directory: string): string {
  // Without a slash at its end, which would lead through a link.
  const home = resolve(directory);
  mkdirSync(home, { recursive: true, mode: 0o700 });
  if (!isPrivateDirectory(lstatSync(home))) throw new Error("Private SSH directory required");
  return home;
}

function refuseForeignFile(stats: Stats, maxBytes: number): void {
  if (!isPrivateFile(stats) || stats.size > maxBytes) throw new Error("Private SSH storage permissions required");
}

/** Whether nothing was ever stored, as after a first start that was killed. */
function isNew(path: string): boolean {
  // Before there is a key: beside the log of a lost database, nothing new may appear.
  assertRecoveryState(path);
  const stats = lstatSync(path, { throwIfNoEntry: false });
  // SQLite makes the file, and only then it is closed to others: a start may have been killed in between.
  if (stats === undefined || (stats.isFile() && stats.size === 0)) return true;
  refuseForeignFile(stats, MAX_DATABASE_BYTES);
  // For writing: what a killed start leaves can't always be read by a reader.
  const connection = openConnection(path);
  try {
    if (connection.prepare("SELECT 1 FROM sqlite_schema").get() === undefined) return true;
    if (!isSupported(connection)) throw new Error("Unsupported SSH database baseline");
    return false;
  } finally {
    connection.close();
  }
}

function isSupported(connection: DatabaseSync): boolean {
  const table = connection.prepare("SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?");
  const servers = table.get("ssh_connections");
  if (servers === undefined || table.get("schema_migrations") === undefined) return false;
  // Later migrations may have changed the table. The opening holds it against the whole history.
  const applied = connection.prepare("SELECT count(*) AS count FROM schema_migrations").get()?.count as number;
  if (applied > SSH_CONNECTION_MIGRATIONS.length) return true;
  if (servers.sql !== SSH_CONNECTIONS_TABLE) return false;
  const version = connection.prepare("PRAGMA user_version").get()?.user_version;
  return version === 1 || (version === 0 && holdsFirstMigrationAlone(connection));
}

function holdsFirstMigrationAlone(connection: DatabaseSync): boolean {
  const ledger = connection.prepare("SELECT version, name, checksum FROM schema_migrations").all();
  const { version, name, sql } = SSH_CONNECTION_MIGRATIONS[0]!;
  return JSON.stringify(ledger) === JSON.stringify([{ version, name, checksum: sha256Hex(sql) }]);
}

async function credentialKey(directory: string, isNewStore: boolean): Promise<Uint8Array> {
  const path = join(directory, KEY_FILE);
  // Stored passwords open with their own key only: a lost one is never replaced.
  if (!isNewStore) accessSync(path);
  const stored = readPrivateFile(path, (stats) => refuseForeignFile(stats, KEY_BYTES));
  // Also for a key that is there: the first start may have been killed, and a copy of the key be left.
  const key =
    stored !== null && !isNewStore
      ? stored
      : await fileKeyMaterial(directory).ensure(KEY_FILE, () => randomBytes(KEY_BYTES));
  if (key.length !== KEY_BYTES) throw new Error("Invalid SSH credential key");
  return key;
}
