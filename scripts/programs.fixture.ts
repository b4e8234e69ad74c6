// Starts every built worker program as its caller does, on files of its own. The first time each writes something; every
// time this process writes one line with what each of them reads. It then goes on until it is killed.
import { randomUUID } from "node:crypto";
import { on } from "node:events";
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Worker } from "node:worker_threads";
import { openHostDatabase } from "../packages/sqlite-node/src/absent-owners/host-database.ts";
import { openServerDatabase } from "../packages/storage-node/src/server-database.ts";
import { SERVER_DATABASE } from "../packages/storage-node/src/server-directory.ts";
import { type AnyMethods, type OwnerCalls, WorkerOwner } from "../packages/worker-owner/src/client.ts";
import { BINDING } from "../personal-assistant/src/testing/test-assistant.ts";
import { E2B_ORIGINS } from "../plugins/assets/src/deployment.ts";
import { accessTo } from "../plugins/assets/src/testing/proofs.ts";
import { incomingMessage } from "../plugins/im/src/testing/incoming-message.ts";

type Calls = OwnerCalls<AnyMethods>;

interface Program {
  readonly data?: unknown;
  /** Makes the files that others own. */
  readonly prepare?: () => unknown;
  readonly write?: (call: Calls, ready: never) => unknown;
  /** @param told what the write has answered; after a kill, what the program has said at its start */
  readonly read: (call: Calls, told: never) => unknown;
  /** The request to a program that isn't made for `WorkerOwner`. */
  readonly ask?: (method: string, args: readonly unknown[]) => object;
}

const [, , built, files, assistants] = process.argv as string[];

/** What every program can do that owns a server directory. */
const serverOwner = {
  write: (call) => call.compareAndSetAccountModelDefaults!("ann", "host", 0, { model: "large" }),
  read: (call) => call.readAccountModelDefaults!("ann", "host"),
} satisfies Omit<Program, "data">;
const prepareServer = (name: string) => async () => (await openServerDatabase(own(name))).close();

const HOST_KEY = "build.example ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIAcHBwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcH";
const ANN = "actor:human://local/ann";
const parent = { serverId: "server", threadId: "parent" };

const PROGRAMS: Readonly<Record<string, Program>> = {
  "assets-configuration": {
    data: { directory: own("assets") },
    prepare: prepareServer("assets"),
    write: (call) => {
      const credential = { name: "Mine", apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox, apiKey: "key" };
      return call.update!(accessTo(ANN), { action: "save-credential", revision: 0, ...credential });
    },
    read: (call) => call.snapshot!(accessTo(ANN)),
  },
  "desktop-account-owner": { data: { directory: own("account") }, ...serverOwner },
  "hub-state": {
    data: { path: own("hub/hub.json") },
    write: async (call, ready: { state: object }) => {
      const state = { ...ready.state, revision: 7 };
      await call.save!(state);
      return { state };
    },
    read: (_, { state }: { state: object }) => state,
  },
  lock: {
    // Whoever is killed holds nothing any more.
    read: (call) => call.exclusive!(own("document.lock")),
  },
  "login-admission": {
    data: { path: own("admission.sqlite") },
    write: (call) => call.publish!("staff", 0, "rules", "ann", 10, ""),
    read: (call) => call.load!("staff"),
  },
  "memory-browser-offline": {
    read: (call) => call.read!(assistants, BINDING, { action: "list" }),
  },
  "orchestration-runtime": {
    data: { path: join(own("runtime"), SERVER_DATABASE) },
    prepare: prepareServer("runtime"),
    ask: (method, [payload]) => ({ method, payload }),
    // Records the child's policy once, and from then on answers what is recorded.
    read: (call) => call.inheritChildCreator!({ parent, child: { ...parent, threadId: "child" } }),
  },
  "server-core": { data: { directory: own("server") }, ...serverOwner },
  "server-core-owner": { data: { directory: own("owner") }, ...serverOwner },
  "server-spaces": {
    data: { directory: own("spaces") },
    ask: (action, [command]) => ({ method: "command", command: { action, ...(command as object) } }),
    write: (call) => call.create!({ name: "team" }),
    read: (call) => call.list!(),
  },
  "ssh-connections": {
    data: { directory: own("ssh") },
    write: async (call) => {
      const server = { displayName: "Build box", hostname: "build.example", port: 22, username: "ann", enabled: true };
      const input = { ...server, workspaceBrowseRoots: [], password: "secret" };
      return { records: [await call.save!(null, 0, input, HOST_KEY)] };
    },
    read: (_, { records }: { records: object[] }) => records,
  },
  switchboard: {
    data: { path: own("im.sqlite") },
    write: (call) => call.accept!(incomingMessage("m1")),
    read: (call) => call.message!("m1"),
  },
  "terminal-admission": {
    data: { directory: own("terminals") },
    prepare: () => mkdirSync(own("terminals"), { mode: 0o700 }),
    write: (call) => call.reserve!("remote", "ann", "resource", "operation"),
    read: (call) => call.reserve!("remote", "ann", "resource", "operation").catch(({ message }: Error) => message),
  },
  "thread-participants": {
    data: { path: own("host.sqlite") },
    prepare: () => openHostDatabase(own("host.sqlite")).database.close(),
    write: (call) => call.recordCreator!("thread", "ann"),
    read: (call) => call.load!(["thread"]),
  },
  "transcript-cache-storage": {
    data: { directory: own("transcripts"), schema: 3 },
    ask: (method, args) => ({ method, args }),
    write: (call) => {
      const turn = { id: "turn", status: "completed", startedAt: 1, items: [] };
      const source = { position: 10, identity: "1:2", path: "/transcript" };
      return call.snapshot!("thread", [turn], source, "watermark", undefined, true);
    },
    read: (call) => call.readPage!("thread", null, 10, "full", "asc"),
  },
};

const isFirst = !existsSync(files!);
mkdirSync(files!, { recursive: true });
const reads = await Promise.all(
  Object.entries(PROGRAMS).map(async ([name, program]) => {
    const { prepare, write, read } = program;
    if (isFirst) await prepare?.();
    const { call, ready } = await start(name, program);
    const told = isFirst ? await write?.(call, ready as never) : ready;
    return [name, await read(call, told as never)];
  }),
);
console.log(JSON.stringify(Object.fromEntries(reads)));
setInterval(() => {}, 60_000);

async function start(name: string, { data: workerData, ask }: Program): Promise<{ call: Calls; ready?: unknown }> {
  const entry = pathToFileURL(join(built!, `${name}-worker.mjs`));
  if (ask === undefined) {
    const { owner, ready } = await WorkerOwner.open(entry, { name, workerData });
    return { call: owner.call, ready };
  }
  const worker = new Worker(entry, { workerData });
  const request = async (method: string, args: unknown[]) => {
    const id = randomUUID();
    worker.postMessage({ id, ...ask(method, args) });
    for await (const [reply] of on(worker, "message")) {
      if (reply.error) throw new Error(`${name}: ${reply.error.message}`);
      if (reply.id === id) return reply.result;
    }
  };
  const call = new Proxy(
    {},
    {
      get:
        (_, method: string) =>
        (...args: unknown[]) =>
          request(method, args),
    },
  );
  return { call: call as Calls };
}

function own(name: string): string {
  return join(files!, name);
}
