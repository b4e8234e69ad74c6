/*
 * Serves the spaces from a thread of their own, on a directory whose database it opens as owner or
 * on a database file that another connection owns. Loading the module does the start: it opens the
 * storage, builds the domain and posts one ready message with the projection. Later messages are
 * answered strictly one after another. Whatever the start opens goes into a shared list, from
 * which both a failed start and a close request release it.
 */
import { statSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { parentPort, workerData } from "node:worker_threads";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { installServerMigrationComposition } from "@quillmoor/storage-node/composition-registry";
import { openServerDatabase } from "@quillmoor/storage-node/server-database";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { ActorStore } from "../identity/actors/actor-store.ts";
import type {
  ServerSpacesReady,
  ServerSpacesWorkerData,
  ServerSpacesWorkerReply,
  ServerSpacesWorkerRequest,
} from "./server-spaces-contract.ts";
import { type ServerSpacesDomain, serverSpacesDomain, spaceFailure } from "./server-spaces-domain.ts";

/**
 * How long a joined connection waits for somebody else's write lock before SQLite reports that it
 * is busy.
 */
const BUSY_TIMEOUT_MS = 5000;

/** The one human of a directory that this worker owns. Their login never ends. */
const LOCAL_HUMAN = {
  provider: "desktop",
  subject: "development-owner",
  displayName: "Local user",
  expiresAt: Number.MAX_SAFE_INTEGER,
};

const port = parentPort;
if (!port) throw new Error("Server space storage needs a Worker");

const startData = (workerData ?? {}) as ServerSpacesWorkerData;
/** The latest first, which is the order to close them in. */
const opened: { close(): unknown }[] = [];
/**
 * This needs `opened` and the constants above to be initialized already. A throw here fails the
 * module, and the parent sees it as the worker's "error" event.
 */
const { domain, ready } = await start();

let lastTurn = Promise.resolve();
port.on("message", (message: unknown) => {
  // Closing is asynchronous, so without this chain a message that arrives during it could reach a
  // domain whose database is half closed.
  lastTurn = lastTurn.then(() => answer(message));
});
port.postMessage(ready);

interface StartedSpaces {
  readonly domain: ServerSpacesDomain;
  readonly ready: ServerSpacesReady;
}

async function start(): Promise<StartedSpaces> {
  try {
    // The `await` matters: without it a rejected open would skip the catch, and what was opened so
    // far would stay open.
    return startData.directory === undefined ? joinOwner(startData.path) : await ownDirectory(startData.directory);
  } catch (error) {
    await close();
    throw error;
  }
}

/** Writes beside the owner of the file. Migrating it is for the owner alone. */
function joinOwner(path: string | undefined): StartedSpaces {
  // Without a path the file system says so.
  if (!statSync(path as string).isFile()) throw new Error("Managed Server database unavailable");
  const connection = new DatabaseSync(path as string, {
    timeout: BUSY_TIMEOUT_MS,
    enableForeignKeyConstraints: false,
  });
  // Listed before the check below, so that a refusal still closes the connection.
  opened.unshift(connection);
  if (connection.prepare("PRAGMA journal_mode").get()?.journal_mode !== "wal") {
    throw new Error("Server storage requires managed WAL");
  }
  const domain = serverSpacesDomain(nodeSqlDatabase(connection), startData);
  return { domain, ready: { type: "ready", projection: domain.projection(), outcome: null } };
}

async function ownDirectory(directory: string): Promise<StartedSpaces> {
  const { serverMigrationComposition } = startData;
  if (serverMigrationComposition) installServerMigrationComposition(serverMigrationComposition);
  const owner = await openServerDatabase(directory);
  opened.unshift(owner);
  const actors = new ActorStore(owner, Date.now, { permissionProjection: false });
  // Goes in front of the database, so the store is closed while its database is still open.
  opened.unshift(actors);
  const localContext = actors.resolveHuman(LOCAL_HUMAN);
  if (!localContext) throw new Error("Local human could not be established");
  // The local context makes this human the caller of the requests. `joinOwner` passes none, so
  // there each request has to name its own.
  const domain = serverSpacesDomain(owner.database, startData, localContext);
  const { outcome } = owner;
  return { domain, ready: { type: "ready", projection: domain.projection(), localContext, outcome } };
}

async function answer(message: unknown): Promise<void> {
  // `Object` turns null and undefined into an empty object, so destructuring can't throw and such
  // a message gets an ordinary error reply.
  const { id, method } = Object(message) as ServerSpacesWorkerRequest;
  if (method !== "close") {
    reply({ id, ...domain.receive(message) });
    return;
  }
  try {
    await close();
  } catch (error) {
    // The port stays open after a failed close, so the parent can still ask again.
    reply({ id, error: spaceFailure(error) });
    return;
  }
  reply({ id, result: null });
  // Comes after the reply, which is already posted by then. With the port closed, nothing here
  // keeps the thread running.
  port?.close();
}

function close(): Promise<void> {
  return closeAll(opened.map((resource) => () => resource.close()));
}

function reply(message: ServerSpacesWorkerReply): void {
  port?.postMessage(message);
}
