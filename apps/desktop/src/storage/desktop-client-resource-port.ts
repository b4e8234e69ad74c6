/*
 * Stands between callers whose arguments have unknown types and the store of client resources, and
 * lets through a fixed set of names. Keys are checked for name and authority first and then
 * parsed; records are validated and matched against the format that their authority allows. The
 * store is asked for anew on each call, so nothing is opened when the port is created.
 */
import {
  type ClientResourceKey,
  type ClientResourceRecord,
  parseResourceKey,
  type SqliteClientResources,
  validateResourceRecord,
} from "@quillmoor/document-storage/client-resources";
import { isRecord } from "@quillmoor/encoding/value-rules";

const REMOTE_NAME = "thread-catalog";
/**
 * Typed as unknown so that includes can be asked about a name that hasn't been checked yet.
 */
const LOCAL_NAMES: readonly unknown[] = ["conversation-draft", "composer-draft", "conversation-outbox"];

/** What the workbench page may do with client resources: keep the threads that a server told, and texts of its own. */
interface DesktopClientResourcePort {
  read(key: unknown): ClientResourceRecord | null;
  compareAndSet(key: unknown, revision: unknown, record: unknown): boolean;
  clearRemoteNamespace(namespace: unknown): void;
  listLocalKeys(namespace: unknown, name: unknown): ClientResourceKey[];
  clearLocalResource(namespace: unknown, name: unknown): void;
}

export function createDesktopClientResourcePort(getStore: () => SqliteClientResources): DesktopClientResourcePort {
  return {
    read: (key) => getStore().read(admittedKey(key)),
    compareAndSet: (input, revision, record) => {
      const key = admittedKey(input);
      if (typeof revision !== "number" || !isRecord(record)) throw new TypeError("Invalid client resource record");
      // The authority goes along because the size limit depends on it. It comes from the parsed
      // key, not from the raw input.
      const serialized = validateResourceRecord(record, revision, key.authority);
      const supported =
        key.authority === "remote"
          ? serialized.version === 2
          : serialized.version === 1 && (record.value === null || typeof record.value === "string");
      if (!supported) throw new TypeError("Unsupported desktop client resource version");
      return getStore().compareAndSet(key, revision, serialized);
    },
    // The name is fixed here, so a caller can clear the catalog of a namespace but can't name
    // another remote resource.
    clearRemoteNamespace: (namespace) => getStore().clearRemoteResource(namespace, REMOTE_NAME),
    listLocalKeys: (namespace, name) => {
      admit(name, "local");
      return getStore().listLocalKeys(namespace, name);
    },
    clearLocalResource: (namespace, name) => {
      admit(name, "local");
      getStore().clearLocalResource(namespace, name);
    },
  };
}

function admittedKey(input: unknown): ClientResourceKey {
  if (!isRecord(input)) throw new TypeError("Invalid client resource identity");
  // Comes before the parsing, so an unknown name is reported as unsupported even if the id is bad
  // as well.
  admit(input.name, input.authority);
  return parseResourceKey(input);
}

function admit(name: unknown, authority: unknown): void {
  // An authority other than these two makes the whole expression false and is refused like an
  // unknown name.
  const admitted = authority === "remote" ? name === REMOTE_NAME : authority === "local" && LOCAL_NAMES.includes(name);
  if (!admitted) throw new TypeError("Unsupported desktop client resource");
}
