import type { ChannelChange } from "../channels/channel-records.ts";
import { channelSyncCommand } from "../channels/connections/native-channel-sync.ts";
import type { TestCollaboration } from "./test-collaboration.ts";

/** One run of an outside messaging connection. */
export class OutsideConnection {
  readonly #world: Pick<TestCollaboration, "service" | "database">;
  readonly #run: { readonly connectionId: string; readonly incarnation: string };
  /** What its commands announced so far. */
  readonly changes: ChannelChange[] = [];

  constructor(world: Pick<TestCollaboration, "service" | "database">, incarnation = "run-1", connectionId = "outside") {
    this.#world = world;
    this.#run = { connectionId, incarnation };
  }

  /** Answers as the other thread gets it. */
  // biome-ignore lint/suspicious/noExplicitAny: every command answers something else
  send(method: string, params: object = {}): any {
    const { service, database } = this.#world;
    const packet = channelSyncCommand(service, database, { method, params: { ...this.#run, ...params } });
    this.changes.push(...packet.changes);
    return structuredClone(packet.result);
  }

  /** Begins the run with the groups that it mirrors, by the names of their sources. */
  configure(groups: Readonly<Record<string, string>>, images = true): void {
    const bindings = Object.entries(groups).map(([source, channelId]) => ({ source, channelId }));
    this.send("configure", { bindings, images });
  }
}
