import { randomBytes, randomUUID } from "node:crypto";
import { accessSync, closeSync, constants, lstatSync, mkdirSync, openSync, type Stats, writeFileSync } from "node:fs";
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
import { createSchemaValidator } from "@quillmoor/sqlite-node/schema";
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
  readonly #put: SqlStatement<never>;
  readonly #delete: SqlStatement<never>;

  static async open(directory: string): Promise<SshConnectionStore> {
    const home = privateDirectory(directory);
    const path = join(home, DATABASE_FILE);
    const key = await credentialKey(home, isNew(path))
    try {
      ...
    }
  }
