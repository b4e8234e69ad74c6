import { join } from "node:path";
import { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";
import { ActorStore } from "@quillmoor/access-control/identity/actors/actor-store";
import { answerPending, serveCommitFence } from "@quillmoor/access-control/identity/fenced-writes/commit-fence";
import {
  HumanAccounts,
  type HumanLogin,
  type IssuedLogin,
} from "@quillmoor/access-control/identity/logins/human-accounts";
import { ThreadAccessStore } from "@quillmoor/access-control/identity/permissions/thread-access";
import { OrchestrationRuntimeClient } from "@quillmoor/access-control/orchestration/client/orchestration-runtime-client";
import type { OrchestrationTransport } from "@quillmoor/access-control/orchestration/client/orchestration-runtime-contract";
import { coreOrchestrationTransport } from "@quillmoor/access-control/orchestration/client/orchestration-transports";
import type { ServerCoreData, ServerCoreMethods } from "@quillmoor/headless-server/server-core.worker";
import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import { type AttachedServerDatabase, attachServerDatabase } from "@quillmoor/storage-node/attach";
import type { ServerOwnerWorkerData } from "@quillmoor/storage-node/owner-entry";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { type OwnerCalls, WorkerOwner, type WorkerOwnerUnavailable } from "@quillmoor/worker-owner/client";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import type { StandInEngineHost } from "./engine-host.ts";

export interface NetworkSideOptions {
  /** How the storage behind the service is reached; through the server-core worker if nothing else is said. */
  readonly storage?: (core: WorkerOwner<ServerCoreMethods>, database: string) => OrchestrationTransport;
  /** The location of a module with a communication extension for the server-core worker. */
  readonly extensionModule?: string;
  /** The server-core worker is lost. No other one gets the directory before this process has ended. */
  readonly onFailure?: (error: WorkerOwnerUnavailable) => void;
}

/**
 * Takes the place of the network thread, which authenticates callers, starts the server-core worker on a server
 * directory, and runs the collaboration service between that and the engine host.
 */
export class NetworkSide {
  readonly actors: ActorStore;
  readonly accounts: HumanAccounts;
  readonly collaboration: Collaboration;
  readonly #core: WorkerOwner<ServerCoreMethods>;
  readonly #database: AttachedServerDatabase;
  /** Reads the actors as they are stored. `actors` learns of a commit only after it. */
  readonly #storedActors: ActorStore;
  /**
   * The logins that hold by them. A provider of local accounts has to be registered here too, or nobody with such an
   * account can administer.
   */
  readonly #storedAccounts: HumanAccounts;
  readonly #conversations: ThreadAccessStore;
  readonly #storage: OrchestrationRuntimeClient;
  readonly #host: StandInEngineHost;
  readonly #stopServing: () => void;
  /** What has to hold when an administrative write commits, by the token under which it was sent. */
  readonly #approvals = new Map<number, () => boolean>();
  #lastToken = 0;

  /** Opens the directory, or creates it, and begins to hand requests over to the host. */
  static async open(
    directory: string,
    host: StandInEngineHost,
    options: NetworkSideOptions = {},
  ): Promise<NetworkSide> {
    const identityFence = new SharedArrayBuffer(16);
    const workerData: ServerOwnerWorkerData = {
      directory,
      data: { identityFence, communicationExtensionModule: options.extensionModule } satisfies ServerCoreData,
    };
    const { owner } = await WorkerOwner.open<ServerCoreMethods>(SERVER_CORE, {
      name: "Server core",
      workerData,
      ...(options.onFailure && { onFailure: options.onFailure }),
    });
    try {
      return new NetworkSide(owner, join(directory, SERVER_DATABASE), identityFence, host, options);
    } catch (error) {
      await owner.close();
      throw error;
    }
  }

  private constructor(
    core: WorkerOwner<ServerCoreMethods>,
    database: string,
    identityFence: SharedArrayBuffer,
    host: StandInEngineHost,
    { storage = coreOrchestrationTransport }: NetworkSideOptions,
  ) {
    const isApproved = (token: number) => this.#approvals.get(token)?.() === true;
    this.#core = core;
    this.#host = host;
    this.#database = attachServerDatabase(database, () => answerPending(identityFence, isApproved));
    this.#stopServing = serveCommitFence(identityFence, isApproved);
    this.#storage = new OrchestrationRuntimeClient(storage(core, database));
    this.actors = new ActorStore(this.#database);
    this.#storedActors = new ActorStore(this.#database, Date.now, { permissionProjection: false });
    this.#storedAccounts = new HumanAccounts(this.#database, this.#storedActors);
    this.accounts = new HumanAccounts(this.#database, this.actors);
    // The storage records conversations too, and nobody tells this thread.
    this.#conversations = new ThreadAccessStore(this.#database, this.actors, { projection: false });
    this.collaboration = new Collaboration(
      this.#database,
      this.actors,
      host,
      Date.now,
      undefined,
      this.#storage,
      (context, { serverId, threadId }) => this.#conversations.allows(serverId, threadId, context),
    );
    host.serve(this.collaboration);
    this.collaboration.start();
  }

  /** Signs in a person whom an identity provider has verified. */
  async signIn(principal: VerifiedPrincipal): Promise<HumanLogin> {
    return (await this.issueLogin(principal)).login;
  }

  /** The same for a browser, which shows the token from then on. */
  async issueLogin(principal: VerifiedPrincipal): Promise<IssuedLogin> {
    const issued = await this.#core.call.issueLogin(principal, null);
    this.actors.ownerCommitted(issued.login.context.actorId);
    return issued;
  }

  revokeLogin(token: string): Promise<void> {
    return this.#core.call.revokeLogin(token);
  }

  /** Lets an actor do something to another one, or no longer. */
  async setGrant(
    administrator: HumanLogin,
    actorId: string,
    resource: string,
    action: string,
    isGranted: boolean,
  ): Promise<void> {
    this.actors.checkGrant(actorId, resource, action, isGranted);
    await this.administer(administrator, (core, fence) =>
      core.setCheckedGrant(fence, actorId, resource, action, isGranted, administrator.context.actorId),
    );
  }

  /**
   * Carries out a write of actors or their rights. Here everyone who has signed in may administer, as long as their
   * login holds when the write commits.
   */
  async administer<Result>(
    administrator: HumanLogin,
    write: (core: OwnerCalls<ServerCoreMethods>, fence: number) => Promise<Result>,
  ): Promise<Result> {
    // Tokens are signed 32-bit numbers.
    this.#lastToken = (this.#lastToken + 1) | 0;
    const token = this.#lastToken;
    this.#approvals.set(token, () => this.#storedAccounts.byDigest(administrator.digest) !== null);
    try {
      const result = await write(this.#core.call, token);
      this.actors.ownerCommitted();
      return result;
    } finally {
      this.#approvals.delete(token);
    }
  }

  close(): Promise<void> {
    return closeAll([
      () => this.#host.serve(undefined),
      () => this.collaboration.close(),
      () => this.#storage.close(),
      () => this.#conversations.close(),
      () => this.accounts.close(),
      () => this.#storedAccounts.close(),
      () => this.#storedActors.close(),
      () => this.actors.close(),
      () => this.#database.close(),
      () => this.#core.close(),
      () => this.#stopServing(),
    ]);
  }
}

const SERVER_CORE = new URL(import.meta.resolve("@quillmoor/headless-server/server-core.worker"));
