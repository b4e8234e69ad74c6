import { cpSync } from "node:fs";
import { join } from "node:path";
import type { HumanLogin } from "@quillmoor/access-control/identity/logins/human-accounts";
import type { ExecutionIntent, SendResult } from "@quillmoor/access-control/ledger/sends";
import type { OrchestrationTransport } from "@quillmoor/access-control/orchestration/client/orchestration-runtime-contract";
import { nodeOrchestrationTransport } from "@quillmoor/access-control/orchestration/client/orchestration-transports";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { type EngineHostOptions, type HostEvent, readHostJournal, StandInEngineHost } from "../engine-host.ts";
import { NetworkSide, type NetworkSideOptions } from "../network-side.ts";

const DAY = 86_400_000;

/** A server directory, on a copy of another one if it is given, that ends with the test. */
export function createDirectory(test: { after(cleanUp: () => void): void }, original?: string): string {
  const directory = temporaryDirectory(test);
  if (original) cpSync(original, directory, { recursive: true });
  return directory;
}

/** A server with its engine host, which keeps its journal in the same directory. */
export class TestServer {
  readonly network: NetworkSide;
  readonly host: StandInEngineHost;

  static async start(
    directory: string,
    hostOptions?: EngineHostOptions,
    networkOptions?: NetworkSideOptions,
  ): Promise<TestServer> {
    const host = new StandInEngineHost(journalOf(directory), hostOptions);
    return new TestServer(await NetworkSide.open(directory, host, networkOptions), host);
  }

  private constructor(network: NetworkSide, host: StandInEngineHost) {
    this.network = network;
    this.host = host;
  }

  /** Ann signs in and makes a bot that works for her in an engine thread. */
  async introduce(): Promise<People> {
    const { network } = this;
    const expiresAt = Date.now() + DAY;
    const login = await network.signIn(
      parsePrincipal({ provider: "directory", subject: "ann", displayName: "Ann", expiresAt }),
    );
    const ann = login.context;
    const { id: helperId } = await network.administer(login, (core, fence) =>
      core.createSession(fence, "Helper", ann.actorId),
    );
    for (const action of ["message.send", "execution.queue", "execution.steer"]) {
      await network.setGrant(login, ann.actorId, helperId, action, true);
    }
    await network.collaboration.bind(helperId, "thread-1", 0, () => {});
    return { login, ann, helperId };
  }

  /** Ann writes to Helper, who is to work on it. */
  send({ ann, helperId }: People, message: TestMessage, method = "send"): Promise<SendResult> {
    const { key, execution = { mode: "queue" } } = message;
    const params = { targetActorId: helperId, content: `Message ${key}`, idempotencyKey: key, execution };
    return this.network.collaboration.communicate(ann, method, params) as Promise<SendResult>;
  }

  /** Has a whole pass over the requests that are there now. One that is under way may have begun before them. */
  async deliver(): Promise<void> {
    await this.network.collaboration.pump();
    await this.network.collaboration.pump();
  }
}

export interface People {
  /** Ann's. */
  readonly login: HumanLogin;
  readonly ann: ActorContext;
  readonly helperId: string;
}

export interface TestMessage {
  readonly key: string;
  readonly execution?: ExecutionIntent;
}

export function hostEvents(directory: string): HostEvent[] {
  return readHostJournal(journalOf(directory));
}

function journalOf(directory: string): string {
  return join(directory, "engine-host.jsonl");
}

/** The storage as a worker of its own, beside the server-core worker. */
export const ownStorageWorker: NonNullable<NetworkSideOptions["storage"]> = (_core, database) =>
  nodeOrchestrationTransport(database);

/** Calls `reach` before and after every request, which goes on when that has settled. */
export function watchedTransport(
  transport: OrchestrationTransport,
  reach: (step: string) => unknown,
): OrchestrationTransport {
  return {
    capacity: transport.capacity,
    ready: transport.ready,
    close: () => transport.close(),
    async request(method, payload) {
      // Of a write to a request counts which state it brings.
      const step = method === "updateExecution" ? (payload as { state: string }).state : method;
      await reach(`before ${step}`);
      const result = await transport.request(method, payload);
      await reach(`after ${step}`);
      return result;
    },
  };
}
