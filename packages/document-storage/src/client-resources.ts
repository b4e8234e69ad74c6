import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import type { ManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { DOCUMENT_MAX_BYTES, isDataRevision, serializeDocumentValue } from "./document-value.ts";

/** How many remote resources are kept, over all namespaces together. Local ones all stay. */
const REMOTE_RESOURCE_LIMIT = 64;
const LOCAL_MAX_BYTES = 16 * 1024 * 1024;

export interface ClientResourceKey {
  readonly namespace: string;
  readonly name: string;
  readonly id: string;
  /** Who holds the original: this client, or a server whose answer is kept here. */
  readonly authority: "local" | "remote";
}

export interface ClientResourceRecord {
  readonly revision: number;
  /** Of the value's format; it never goes down. */
  readonly version: number;
  readonly savedAt: number;
  readonly value: unknown;
}

/** What is written: a record that was checked, with its value as the text that is stored. */
interface SerializedResource {
  readonly version: number;
  readonly savedAt: number;
  readonly valueJson: string;
}

export function parseResourceKey(input: unknown): ClientResourceKey {
  if (isRecord(input)) {
    const { namespace, name, id, authority } = input;
    if (
      isText(namespace, { max: 4096 }) &&
      typeof name === "string" &&
      /^[a-z0-9.-]{1,96}$/.test(name) &&
      isText(id, { max: 2048 }) &&
      (authority === "local" || authority === "remote")
    ) {
      return { namespace, name, id, authority };
    }
  }
  throw new TypeError("Invalid client resource identity");
}

/** The text under which a resource is stored. */
function resourceKey(input: unknown): string {
  const { namespace, name, id, authority } = parseResourceKey(input);
  return JSON.stringify([namespace, name, id, authority]);
}

/** Serialises the value once, for the check and for the store. */
export function validateResourceRecord(
  record: Readonly<Record<string, unknown>>,
  revision: unknown,
  authority: ClientResourceKey["authority"],
): SerializedResource {
  const { version, savedAt, value } = record;
  if (!isDataRevision(revision) || !isWholeNumber(version, 1) || !isWholeNumber(savedAt)) {
    throw new TypeError("Invalid client resource record");
  }
  const maxBytes = authority === "local" ? LOCAL_MAX_BYTES : DOCUMENT_MAX_BYTES;
  return { version, savedAt, valueJson: serializeDocumentValue(value, maxBytes) };
}

interface StoredResource extends SerializedResource {
  readonly revision: number;
}

/** What a client keeps of its own, and of what servers told it. A write names the revision that it read; 0 for none. */
export class SqliteClientResources {
  readonly #database: SqlDatabase;
  readonly #find: SqlStatement<StoredResource>;
  readonly #findState: SqlStatement<Pick<StoredResource, "revision" | "version">>;
  readonly #put: SqlStatement<never>;
  readonly #evict: SqlStatement<never>;
  readonly #clear: SqlStatement<never>;
  readonly #list: SqlStatement<{ identity: string }>;

  constructor({ database }: ManagedDatabase) {
    this.#database = nodeSqlDatabase(database);
    this.#find = this.#database.prepare(`
      SELECT revision, version, saved_at AS savedAt, value_json AS valueJson FROM client_resources WHERE identity = ?`);
    this.#findState = this.#database.prepare("SELECT revision, version FROM client_resources WHERE identity = ?");
    this.#put = this.#database.prepare(`
      INSERT INTO client_resources (identity, namespace, authority, revision, version, saved_at, value_json)
      VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (identity) DO UPDATE
      SET revision = excluded.revision, version = excluded.version, saved_at = excluded.saved_at,
          value_json = excluded.value_json`);
    this.#evict = this.#database.prepare(`
      DELETE FROM client_resources WHERE identity IN (
        SELECT identity FROM client_resources WHERE authority = 'remote'
        ORDER BY saved_at DESC, identity LIMIT -1 OFFSET ${REMOTE_RESOURCE_LIMIT})`);
    this.#clear = this.#database.prepare(`
      DELETE FROM client_resources WHERE authority = ? AND namespace = ? AND json_extract(identity, '$[1]') = ?`);
    this.#list = this.#database.prepare(`
      SELECT identity FROM client_resources
      WHERE authority = 'local' AND namespace = ? AND json_extract(identity, '$[1]') = ?
      ORDER BY saved_at DESC, identity`);
  }

  read(key: ClientResourceKey): ClientResourceRecord | null {
    const row = this.#find.get(resourceKey(key));
    if (!row) return null;
    const { revision, version, savedAt } = row;
    const record = { revision, version, savedAt, value: JSON.parse(row.valueJson) };
    validateResourceRecord(record, revision, key.authority);
    return record;
  }

  /** False when the resource has another revision by now. */
  compareAndSet(key: ClientResourceKey, revision: number, record: SerializedResource): boolean {
    const identity = resourceKey(key);
    return this.#database.transaction(() => {
      const current = this.#findState.get(identity);
      if ((current?.revision ?? 0) !== revision) return false;
      if (current && current.version > record.version) throw new Error("Client resource format downgrade rejected");
      const { version, savedAt, valueJson } = record;
      this.#put.run(identity, key.namespace, key.authority, revision + 1, version, savedAt, valueJson);
      this.#evict.run();
      return true;
    });
  }

  clearRemoteResource(namespace: unknown, name: unknown): void {
    this.#clearGroup(groupKey(namespace, name, "remote"));
  }

  clearLocalResource(namespace: unknown, name: unknown): void {
    this.#clearGroup(groupKey(namespace, name, "local"));
  }

  /** The newest first. Their values, which may be long, aren't read. */
  listLocalKeys(namespace: unknown, name: unknown): ClientResourceKey[] {
    const group = groupKey(namespace, name, "local");
    const identities = this.#list.all(group.namespace, group.name);
    return identities.map(({ identity }) => ({ ...group, id: JSON.parse(identity)[2] }));
  }

  #clearGroup({ authority, namespace, name }: ClientResourceKey): void {
    this.#clear.run(authority, namespace, name);
  }
}

/** A key with any id: it stands for all resources of one name in a namespace. */
function groupKey(namespace: unknown, name: unknown, authority: ClientResourceKey["authority"]): ClientResourceKey {
  return parseResourceKey({ namespace, name, id: "namespace", authority });
}
