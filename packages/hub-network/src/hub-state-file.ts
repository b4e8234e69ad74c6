import { mkdirSync } from "node:fs";
import { basename, dirname, isAbsolute } from "node:path";
import type { StateDocumentStore } from "@quillmoor/document-storage/state";
import { fileStateDocumentStore } from "@quillmoor/document-storage/state-file";
import { removeTemporaryFiles } from "@quillmoor/private-files/private-files";
import { acquireProcessWriter } from "@quillmoor/sqlite-node/writer-lock";
import type { WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import { hubId } from "./hub-identity.ts";
import { type HubStateDocument, initialState, parseHubState } from "./hub-state.ts";

export const HUB_STATE_DOCUMENT = "hub-network.json";
const MAX_STATE_BYTES = 1_048_576;

interface HubStateStore {
  /** The stored state; the first time, that of a new hub. */
  open(): Promise<HubStateDocument>;
  /** The last save wins; only a hub's own state takes the place of its state. */
  save(state: HubStateDocument): Promise<void>;
}

export function documentHubStore(documents: StateDocumentStore, key = HUB_STATE_DOCUMENT): HubStateStore {
  return {
    async open() {
      const stored = await documents.read(key);
      if (stored !== null) return parseHubState(stored);
      const fresh = initialState();
      const state = await documents.update<unknown>(key, (current) =>
        // Whoever created the hub meanwhile was first, and its key stands.
        current === null ? { result: fresh, next: fresh } : { result: current },
      );
      return parseHubState(state);
    },
    async save(state) {
      // A copy, since the caller may go on with its own while this one waits for its turn; and judged as it will be read.
      const next = parseHubState(JSON.parse(JSON.stringify(state)));
      await documents.update(key, (current) => {
        if (current === null) throw new Error("Hub state disappeared");
        if ((current as HubStateDocument).publicKey !== next.publicKey) throw otherIdentity();
        return { result: undefined, next };
      });
    },
  };
}

/** A hub's state in a file that this process alone writes, from the opening to the end of the close. */
export class HubStateFile {
  /** As it was when the file was opened. */
  readonly state: HubStateDocument;
  readonly id: string;
  readonly #store: HubStateStore;
  readonly #release: () => void;
  readonly #saves = new Set<Promise<void>>();
  #closing: Promise<void> | undefined;

  static async open(path: string): Promise<HubStateFile> {
    if (!isAbsolute(path)) throw new Error("Hub state requires an absolute path");
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    const release = acquireProcessWriter(`${path}.lock`);
    try {
      // A hub that was killed while it saved has left its private key there.
      removeTemporaryFiles(path);
      const documents = fileStateDocumentStore(dirname(path), {
        // The usual name is taken by the lock of the owner.
        lockfilePath: (document) => `${document}.state-lock`,
        private: { maxBytes: MAX_STATE_BYTES },
      });
      const store = documentHubStore(documents, basename(path));
      return new HubStateFile(await store.open(), store, release);
    } catch (error) {
      try {
        release();
      } catch {
        // Why the file didn't open tells more.
      }
      throw error;
    }
  }

  private constructor(state: HubStateDocument, store: HubStateStore, release: () => void) {
    this.state = state;
    this.id = hubId(state.publicKey);
    this.#store = store;
    this.#release = release;
  }

  async save(state: HubStateDocument): Promise<void> {
    if (this.#closing) throw new Error("Hub store is closed");
    if (hubId(state.publicKey) !== this.id) throw otherIdentity();
    const save = this.#store.save(state);
    this.#saves.add(save);
    try {
      await save;
    } finally {
      this.#saves.delete(save);
    }
  }

  /** Waits for the saves that have begun. */
  close(): Promise<void> {
    this.#closing ??= Promise.allSettled(this.#saves).then(() => this.#release());
    return this.#closing;
  }
}

function otherIdentity(): Error {
  return new Error("Hub state belongs to another Hub identity");
}

export type HubStateMethods = Awaited<ReturnType<typeof openHubState>>["methods"];

export async function openHubState({ path }: { readonly path: string }) {
  const file = await HubStateFile.open(path);
  return {
    ready: { state: file.state },
    methods: { save: file.save.bind(file) },
    close: () => file.close(),
  } satisfies WorkerOwnerDefinition;
}
