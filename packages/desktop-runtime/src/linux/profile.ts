import { once } from "node:events";
import { rmSync } from "node:fs";
import { createConnection, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { LineSplitter } from "@quillmoor/encoding/line-splitter";
import { acquireProcessWriter } from "@quillmoor/sqlite-node/writer-lock";
import type { Veto } from "../contract/events.ts";

const LOCK = "quillmoor-desktop.lock";

const RETRY_MS = 100;

/** No system passes more to a program. */
const MAX_ARGUMENTS_BYTES = 4 * 1024 * 1024;

/** By these, programs find the screen that the person sits at, and the session around it. */
const SCREEN_VARIABLES = ["DISPLAY", "WAYLAND_DISPLAY", "XAUTHORITY", "XDG_RUNTIME_DIR", "DBUS_SESSION_BUS_ADDRESS"];

const NOT_ALLOWED = "You may not write there.";

/** What no waiting mends. */
const HOPELESS: Readonly<Record<string, string>> = {
  ENOSPC: "There is no space left on the disk.",
  EDQUOT: "There is no space left for you on the disk.",
  EROFS: "The disk is read-only.",
  EACCES: NOT_ALLOWED,
  EPERM: NOT_ALLOWED,
  ENAMETOOLONG: "Its path is too long.",
  INVALID_OWNER: `Its ${LOCK}.owner.json is damaged, or open to others. Delete that file if no Quillmoor runs there.`,
};

/** Gives the profile back. The end of the process does the same. */
export type ReleaseProfile = () => void;

/** Hears of a launch, and may go on at its screen. */
type SecondLaunch = (argv: string[], moveToItsScreen: () => void) => Veto;

/**
 * Makes the profile this process's own, or hands its arguments to the process that has it and gives null. While that one
 * is quitting, or doesn't answer, this one waits for the profile instead.
 */
export async function takeProfile(
  directory: string,
  endpoint: string,
  secondLaunch: SecondLaunch,
  patience = 30_000,
): Promise<ReleaseProfile | null> {
  const deadline = AbortSignal.timeout(patience);
  for (;;) {
    const lock = tryLock(directory);
    if (typeof lock === "function") return listen(endpoint, lock, secondLaunch);
    if (await handOver(endpoint, deadline)) return null;
    const { message, cause } = lock as { message: string; cause?: NodeJS.ErrnoException };
    const hopeless = HOPELESS[cause?.code ?? ""];
    if (hopeless !== undefined || deadline.aborted) {
      const reason = hopeless ?? (cause === undefined ? message : `${message}: ${cause.message}`);
      throw new Error(`The profile ${directory} can't be opened. ${reason}`, { cause: lock });
    }
    await setTimeout(RETRY_MS);
  }
}

function tryLock(directory: string): (() => void) | Error {
  try {
    return acquireProcessWriter(join(directory, LOCK));
  } catch (error) {
    return error as Error;
  }
}

async function listen(endpoint: string, unlock: () => void, secondLaunch: SecondLaunch): Promise<ReleaseProfile> {
  const removeSocket = () => rmSync(endpoint, { force: true });
  // Whoever has the lock may remove what a killed process has left.
  removeSocket();
  const server = createServer((socket) => void answer(socket, secondLaunch));
  const release = () => {
    process.off("exit", removeSocket);
    // The socket goes with the server, before the next holder makes its own.
    server.close();
    unlock();
  };
  process.on("exit", removeSocket);
  try {
    server.listen(endpoint);
    await once(server, "listening");
  } catch (error) {
    release();
    throw error;
  }
  return release;
}

async function answer(socket: Socket, secondLaunch: SecondLaunch): Promise<void> {
  socket.on("error", () => socket.destroy());
  const texts = parseTexts(await firstLine(socket));
  if (texts === null) {
    socket.destroy();
    return;
  }
  const argv = texts.filter((text) => !isScreenVariable(text));
  const isQuitting = secondLaunch(argv, () => moveToScreen(texts.filter(isScreenVariable)));
  socket.end(isQuitting ? "quitting\n" : "taken\n");
}

/** What this process starts from now on appears there. A launch without a screen changes nothing. */
function moveToScreen(variables: string[]): void {
  if (!variables.some((variable) => /^(WAYLAND_)?DISPLAY=/.test(variable))) return;
  for (const name of SCREEN_VARIABLES) delete process.env[name];
  for (const variable of variables) {
    const [name = ""] = variable.split("=", 1);
    process.env[name] = variable.slice(name.length + 1);
  }
}

function isScreenVariable(text: string): boolean {
  return SCREEN_VARIABLES.some((name) => text.startsWith(`${name}=`));
}

/** True when the process that has the profile took our arguments. */
async function handOver(endpoint: string, deadline: AbortSignal): Promise<boolean> {
  const socket = createConnection({ path: endpoint, signal: deadline });
  socket.on("error", () => socket.destroy());
  // All in one list, as it was when there were only arguments: during an update, the other side may be older.
  const screen = SCREEN_VARIABLES.filter((name) => process.env[name]).map((name) => `${name}=${process.env[name]}`);
  socket.write(`${JSON.stringify([...process.argv.slice(2), ...screen])}\n`);
  const answer = await firstLine(socket);
  socket.destroy();
  return answer === "taken";
}

/** Null when the other side ends before its line does. */
function firstLine(socket: Socket): Promise<string | null> {
  return new Promise((resolve) => {
    const lines = new LineSplitter();
    socket.on("data", (bytes) => {
      const [line] = lines.push(bytes as Buffer);
      if (line !== undefined) resolve(line.toString());
      else if (lines.held > MAX_ARGUMENTS_BYTES) socket.destroy();
    });
    socket.on("close", () => resolve(null));
  });
}

function parseTexts(line: string | null): string[] | null {
  try {
    const value: unknown = JSON.parse(line ?? "");
    return Array.isArray(value) && value.every((text) => typeof text === "string") ? value : null;
  } catch {
    return null;
  }
}
