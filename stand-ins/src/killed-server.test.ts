/*
 * Kills a server at one step of a message's way to a turn and checks what the next server on the
 * same directory makes of it. Each row names the step and how the outcome differs from `arrived`.
 * A child process runs the fixture until it dies, then `recover` starts a server in this process,
 * repeats the message and sums up the request and the host's journal. The two tests after the
 * suite do without a kill: one server closes while the host refuses the input, the other closes
 * before the host forgets it.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { after, suite, test } from "node:test";
import { fileURLToPath } from "node:url";
import type { Journey } from "./killed-server.fixture.ts";
import { createDirectory, hostEvents, type People, type TestMessage, TestServer } from "./testing/test-server.ts";

/**
 * The usual way needs two rounds, since the first sees "queued" and starts the turn and the second
 * sees "injected". The others would show a late change or a second hand-over.
 */
const DELIVERIES = 5;

/** What a server finds that is started after the end of another one, and makes of it. */
interface Recovery {
  /** Whether the sender's repeated message was known. */
  readonly replayed: boolean;
  readonly messages: number;
  /** What the request went through from then on. */
  readonly states: readonly string[];
  readonly reason: string | null;
  /**
   * Counts the "taken" events of both servers, because the journal stays in the directory. The
   * host writes one for each hand-over, so a repeated one would make 2.
   */
  readonly handOvers: number;
  /**
   * Turns that were started or joined, since both kinds of event carry a turn id.
   */
  readonly turns: number;
}

const arrived: Recovery = {
  replayed: true,
  messages: 1,
  states: ["queued", "injected"],
  reason: null,
  handOvers: 1,
  turns: 1,
};
/** Whether the host took the input can't be known any more, so it is never handed over again. */
const unconfirmed: Partial<Recovery> = { states: ["unknown"], reason: "handoff_unconfirmed", turns: 0 };

interface Row extends Omit<Journey, "directory" | "people" | "message"> {
  readonly when: string;
  readonly mode?: "steer";
  /** Whether the host loses its queue too. */
  readonly forgets?: boolean;
  /**
   * Only what differs from `arrived`. A given `states` replaces the whole list.
   */
  readonly recovery: Partial<Recovery>;
}

/**
 * The announcement divides the outcomes. Killed before "transferring", the request is handed over
 * as usual; killed after it, with nothing in the journal, it ends as "unknown" with 0 hand-overs.
 * At "host taken" the line already stands in the journal, so the restarted host still has the
 * input and the request goes on, unless the host forgets.
 */
const rows: Row[] = [
  { when: "in the transaction of the message", killAt: "in send", recovery: { replayed: false } },
  { when: "after the commit, before the sender knows", killAt: "after communication", recovery: {} },
  { when: "before the hand-over is announced", killAt: "before transferring", recovery: {} },
  { when: "before the announced hand-over", killAt: "after transferring", recovery: { ...unconfirmed, handOvers: 0 } },
  { when: "as soon as the host has the input", killAt: "host taken", recovery: {} },
  { when: "and the host loses the input", killAt: "host taken", forgets: true, recovery: unconfirmed },
  { when: "before the input is noted as queued", killAt: "before queued", recovery: {} },
  { when: "as soon as the turn has begun", killAt: "host started", recovery: { states: ["injected"] } },
  { when: "before the turn is noted", killAt: "before injected", recovery: { states: ["injected"] } },
  {
    when: "before it is noted that the input joined a turn",
    killAt: "before injected",
    mode: "steer",
    recovery: { states: ["injected"] },
  },
  {
    when: "because its worker ended before the input was noted",
    killAt: "before queued",
    endsWorker: true,
    recovery: {},
  },
  {
    when: "before it is noted that the input was withdrawn",
    killAt: "host discarded",
    cancels: true,
    recovery: { states: ["rejected"], reason: "queue_discarded", turns: 0 },
  },
];
/**
 * Adds two rows, one for each of these steps; the one in which the host forgets is left out.
 */
const onceMore = rows
  .filter(({ killAt, forgets }) => !forgets && (killAt === "after transferring" || killAt === "host taken"))
  .map((row) => ({ ...row, when: `${row.when}, with a storage worker of its own`, ownStorageWorker: true }));

/**
 * Takes the file-wide `after` rather than that of one test, as every test here starts from this
 * directory.
 */
const original = createDirectory({ after });
const people = await introducePeople(original);

suite("nothing is lost or done twice when the server is killed", { concurrency: 4 }, () => {
  // What is left in `journey` goes to the child; the other fields are for this process only.
  for (const { when, mode, forgets = false, recovery, ...journey } of [...rows, ...onceMore]) {
    test(when, async (t) => {
      const directory = createDirectory(t, original);
      // The host passes over "steer" inputs when it starts turns. It notes the turn id that it is
      // given, so a joined turn counts as 1 in `turns` though none was started.
      const execution = mode ? { mode, expectedTurnId: "turn" } : { mode: "queue" as const };
      const message = { key: "the only one", execution };
      await runUntilKilled({ ...journey, directory, people, message });
      assert.deepEqual(await recover(directory, message, forgets), { ...arrived, ...recovery });
    });
  }
});

test("an input that the host refuses while the server closes is handed over after the next start", async (t) => {
  const directory = createDirectory(t, original);
  // `offered` tells the test that the host has been asked, and `admitted` holds back its answer.
  const [offered, admitted] = [Promise.withResolvers<void>(), Promise.withResolvers<boolean>()];
  const admit = () => {
    offered.resolve();
    return admitted.promise;
  };
  const server = await TestServer.start(directory, { admit });
  const message = { key: "refused" };
  await server.send(people, message);
  await offered.promise;
  // Not awaited yet, so that the refusal falls into the closing. It leaves no "taken" event, which
  // is why `recover` must find exactly 1 hand-over.
  const closed = server.network.close();
  admitted.resolve(false);
  await closed;
  assert.deepEqual(await recover(directory, message), arrived);
});

test("an input that the host has lost is not handed over again", async (t) => {
  const directory = createDirectory(t, original);
  const server = await TestServer.start(directory);
  const message = { key: "forgotten" };
  await server.send(people, message);
  await server.deliver();
  await server.network.close();
  // There is still 1 hand-over, because forgetting appends an event and leaves the earlier "taken"
  // line in the journal.
  assert.deepEqual(await recover(directory, message, true), { ...arrived, ...unconfirmed });
});

async function introducePeople(directory: string): Promise<People> {
  const server = await TestServer.start(directory);
  const introduced = await server.introduce();
  await server.network.close();
  return introduced;
}

async function runUntilKilled(journey: Journey): Promise<void> {
  const program = fileURLToPath(import.meta.resolve("./killed-server.fixture.ts"));
  const child = spawn(process.execPath, [program, JSON.stringify(journey)], { stdio: "inherit" });
  // A process ended by a signal has no exit code. A fixture that never reaches its step would run
  // to its end and fail here, so a misspelt `killAt` can't pass unnoticed.
  assert.deepEqual(await once(child, "exit"), [null, "SIGKILL"]);
}

/** Starts the server again. The sender repeats the message, and the host starts what turns it may. */
async function recover(directory: string, message: TestMessage, hostForgets = false): Promise<Recovery> {
  const server = await TestServer.start(directory);
  const { collaboration } = server.network;
  if (hostForgets) server.host.forget();
  const { replayed, requestId } = await server.send(people, message);
  const states: string[] = [];
  for (let count = 0; count < DELIVERIES; count += 1) {
    await server.deliver();
    const { state } = collaboration.getRequest(people.ann, requestId!);
    // Read before `startTurns`, or "queued" could be missed. Repeated states are noted once.
    if (state !== states.at(-1)) states.push(state);
    server.host.startTurns();
  }
  const { reason, turn_id: turnId } = collaboration.getRequest(people.ann, requestId!);
  const messages = collaboration.messages(people.ann, people.helperId, 0, 100).length;
  await server.network.close();

  const events = hostEvents(directory);
  const turns = events.flatMap((event) => ("turnId" in event ? event.turnId : []));
  // The service must name the very turn that stands in the journal, or none if there was none.
  assert.equal(turnId, turns[0] ?? null);
  const handOvers = events.filter(({ kind }) => kind === "taken").length;
  return { replayed, messages, states, reason, handOvers, turns: turns.length };
}
