// Terminals through their owner, held against a bare server of pseudo-terminals. Each is a process of its own.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { reportComparedTimes, reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { TerminalPeer } from "../../testing/terminal-peer.ts";
import { encodeTerminalOwnerFrame } from "./terminal-frames.ts";

const OUTPUT = ["sh", "-c", "head -c 10000000 /dev/zero | tr '\\0' x"];
// The terminal echoes what is typed, and the program prints nothing.
const SILENT = ["sh", "-c", "cat >/dev/null"];
const KEYSTROKES = 500;
const SPAWNS = 200;

/** A socket that only looks for words in what it reads, so that its own work hardly counts. */
class Wire {
  readonly #socket: Socket;
  /**
   * What has arrived and not been matched yet. It is cut down only while a word is awaited.
   */
  #unread = Buffer.alloc(0);
  /**
   * One word at a time: a second hear would replace the first, whose promise would then stay open.
   */
  #awaited: { readonly word: string; readonly heard: () => void } | undefined;

  constructor(path: string) {
    this.#socket = connect(path);
    this.#socket.on("data", (bytes) => {
      this.#unread = Buffer.concat([this.#unread, bytes]);
      this.#look();
    });
  }

  ask(request: string | Buffer, word: string): Promise<void> {
    this.#socket.write(request);
    return this.hear(word);
  }

  hear(word: string): Promise<void> {
    return new Promise((heard) => {
      this.#awaited = { word, heard };
      // The word may have come before anybody asked for it.
      this.#look();
    });
  }

  close(): void {
    this.#socket.destroy();
  }

  #look(): void {
    if (this.#awaited === undefined) return;
    const { word, heard } = this.#awaited;
    const found = this.#unread.indexOf(word);
    // Everything up to the word is dropped. Without a match the last bytes stay, as many as the
    // word has, because its beginning may be among them: for ended, at most five.
    this.#unread = this.#unread.subarray(found === -1 ? -word.length : found + word.length);
    if (found === -1) return;
    this.#awaited = undefined;
    heard();
  }
}

function start(program: string, ...args: string[]) {
  const path = fileURLToPath(new URL(program, import.meta.url));
  return spawn(process.execPath, [path, ...args], { stdio: "inherit" });
}

const directory = mkdtempSync(join(tmpdir(), "pty-bench-"));
const home = join(directory, "home");
mkdirSync(home, { mode: 0o700 });
const endpoint = join(directory, "socket");
const bareEndpoint = join(directory, "bare");
const owner = start("../../main.ts", "--terminal-pty-owner", home, endpoint);
const bare = start("./terminal-owner.bench.fixture.ts", join(directory, "journal"), bareEndpoint);

let lastId = 0;
function request(method: string, params: object) {
  // Ids begin at 1; the owner ends a connection that sends 0.
  lastId += 1;
  const identity = { quotaOwner: "bench", env: { PATH: process.env.PATH } };
  return encodeTerminalOwnerFrame({ id: lastId, method: `process/${method}`, identity, params });
}

const size = { cols: 80, rows: 24 };
const spawnRequest = (processHandle: string, command: string[]) =>
  request("spawn", { processHandle, tty: true, command, size });

async function time(action: () => Promise<void>): Promise<number> {
  const begin = performance.now();
  await action();
  return performance.now() - begin;
}

try {
  // A Wire tries to connect only once, so a peer that attaches and leaves shows first that the
  // owner is listening.
  await (await TerminalPeer.attachTo(owner, endpoint)).close();
  const peer = new Wire(endpoint);
  await peer.ask(encodeTerminalOwnerFrame({ type: "attach", protocol: 1 }), "attached");

  // Each spawn needs a handle of its own. It is named after lastId, which each call of request
  // moves on, so the first is output 0 with request id 1.
  await reportComparedTimes(
    "10 MB of output reach one peer",
    () => peer.ask(spawnRequest(`output ${lastId}`, OUTPUT), "process/exited"),
    async () => {
      const wire = new Wire(bareEndpoint);
      await wire.ask(`${JSON.stringify(OUTPUT)}`, "ended");
      wire.close();
    },
    "bare base64 lines",
    1.3,
  );

  const deltaBase64 = Buffer.from("\n").toString("base64");
  // Encoded once, so the timed loops only write it and wait.
  const keystroke = request("writeStdin", { processHandle: "echo", deltaBase64 });
  await peer.ask(spawnRequest("echo", SILENT), '"result"');
  const typing = new Wire(bareEndpoint);
  // The line feed belongs to the awaited word here. Left unread, it would pass for the first echo
  // below.
  await typing.ask(JSON.stringify(SILENT), "started\n");
  await reportComparedTimes(
    `${KEYSTROKES} keystrokes and their echoes`,
    async () => {
      // Each keystroke waits for its echo before the next, so round trips are timed and not
      // throughput.
      for (let typed = 0; typed < KEYSTROKES; typed += 1) {
        await peer.ask(keystroke, "deltaBase64");
      }
    },
    async () => {
      for (let typed = 0; typed < KEYSTROKES; typed += 1) await typing.ask("\n", "\n");
    },
    "a bare socket on a pseudo-terminal",
    1.3,
  );

  // 100,000 lines make 700,000 bytes, or 933,336 letters of base64, which fits in one frame.
  const paste = Buffer.alloc(700_000, "unread\n").toString("base64");
  await peer.ask(spawnRequest("stuck", ["sleep", "600"]), '"result"');
  await peer.ask(request("writeStdin", { processHandle: "stuck", deltaBase64: paste }), '"result"');
  let slowest = 0;
  for (let typed = 0; typed < KEYSTROKES; typed += 1) {
    // Handle and sequence stand side by side in an output frame, so output of the stuck terminal
    // can't pass for this echo.
    slowest = Math.max(slowest, await time(() => peer.ask(keystroke, '"echo","sequence"')));
  }
  console.log(`slowest echo beside a paste that nobody reads: ${slowest.toFixed(1)} ms, at most 50 ms`);

  // The fastest of 200 starts counts on either side, so a start that other work slowed down
  // doesn't weigh.
  let [ours, plain] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let spawned = 0; spawned < SPAWNS; spawned += 1) {
    const wire = new Wire(bareEndpoint);
    // Connecting is over before the clock starts.
    await wire.hear("hello\n");
    plain = Math.min(plain, await time(() => wire.ask(JSON.stringify(["true"]), "started")));
    await wire.hear("ended");
    wire.close();
    ours = Math.min(ours, await time(() => peer.ask(spawnRequest(`spawn ${spawned}`, ["true"]), '"result"')));
    await peer.hear("process/exited");
  }
  // The journal has a thread of its own, and how soon the two wake each other depends on what else runs.
  reportRatio(
    { what: "start of a terminal", plainly: "a bare one and a replaced file", ratio: ours / plain, limit: 2 },
    `${ours.toFixed(2)} ms`,
  );
} finally {
  bare.kill();
  owner.kill();
  // The owner's home lies in the directory, so it must have ended before that is removed.
  await once(owner, "exit");
  rmSync(directory, { recursive: true });
}
