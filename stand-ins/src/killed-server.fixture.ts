// A server that takes one message on its way to a turn, and kills itself at one step of it.
import { coreOrchestrationTransport } from "@quillmoor/access-control/orchestration/client/orchestration-transports";
import {
  ownStorageWorker,
  type People,
  type TestMessage,
  TestServer,
  watchedTransport,
} from "./testing/test-server.ts";

export interface Journey {
  readonly directory: string;
  readonly people: People;
  readonly message: TestMessage;
  /**
   * "before" or "after" and what the storage is asked for, an operation or the new state of a request; or "host" and
   * what the host did; or "in send", for the transaction of the command.
   */
  readonly killAt: string;
  /** Ends only the server-core worker there. */
  readonly endsWorker?: boolean;
  readonly cancels?: boolean;
  readonly ownStorageWorker?: boolean;
}

const journey: Journey = JSON.parse(process.argv[2]!);
const { people, message, killAt } = journey;
const kill = () => process.kill(process.pid, "SIGKILL");
const endWorker = () => server.network.collaboration.communicate(people.ann, "test/end-worker");
const end = journey.endsWorker ? endWorker : kill;
const reach = (step: string) => (step === killAt ? end() : undefined);
const openStorage = journey.ownStorageWorker ? ownStorageWorker : coreOrchestrationTransport;

const server: TestServer = await TestServer.start(
  journey.directory,
  { onEvent: ({ kind }) => reach(`host ${kind}`) },
  {
    storage: (core, database) => watchedTransport(openStorage(core, database), reach),
    extensionModule: import.meta.resolve("./communication-extension.fixture.ts"),
    onFailure: kill,
  },
);
const { collaboration } = server.network;
const { requestId } = await server.send(people, message, killAt === "in send" ? "test/send-and-be-killed" : "send");
await server.deliver();
if (journey.cancels) await collaboration.cancel(people.ann, requestId!, () => {});
server.host.startTurns();
await server.deliver();
await server.network.close();
