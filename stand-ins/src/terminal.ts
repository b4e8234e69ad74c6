// Lets the person at the terminal write to a bot, and shows what becomes of each message.
import { join, resolve } from "node:path";
import { parseArgs, styleText } from "node:util";
import { MAX_CONTENT } from "@quillmoor/access-control/ledger/fields";
import { WorkerOwnerUnavailable } from "@quillmoor/worker-owner/client";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { StandInAgent } from "./agent.ts";
import { Conversation, type SentMessage } from "./conversation.ts";
import type { NetworkSide } from "./network-side.ts";
import { isDiskFull, openDirectory, PlainFailure } from "./open-directory.ts";
import { pipedText } from "./piped-text.ts";
import { Screen } from "./screen.ts";

const HELP = `Opens a Quillmoor server directory, or creates one, and lets you write to a bot there.

  npm start                           in .quillmoor/
  npm start -- --directory <path>     in another directory
  echo "Good morning" | npm start     sends one message, waits for its turn and ends`;
const INSTRUCTIONS = `You are signed in, and Helper is your bot. Write to it and press Enter.
Ctrl-C ends the program; the conversation stays.`;
const KEPT = "What was accepted is kept for the next start.";
const YOU = "You";
const EXAMPLE = "Good morning";
const SHOWN_LENGTH = 500;

try {
  const { directory, help } = readArguments();
  if (help) console.log(HELP);
  else await run(resolve(directory));
} catch (error) {
  console.error(plainMessage(error) ?? error);
  process.exitCode = 1;
}

/** One line for what happens to people; any other failure is one of the program, and shows where. */
function plainMessage(error: unknown): string | undefined {
  if (error instanceof PlainFailure) return error.message;
  if (error instanceof WorkerOwnerUnavailable) return `The server can't go on: ${error.message}. ${KEPT}`;
  if (isDiskFull(error)) return `The server can't go on: the disk is full. ${KEPT}`;
  return undefined;
}

function readArguments() {
  try {
    return parseArgs({
      options: { directory: { type: "string", default: ".quillmoor" }, help: { type: "boolean", short: "h" } },
    }).values;
  } catch (error) {
    throw new PlainFailure(`${(error as Error).message}\n\n${HELP}`);
  }
}

async function run(directory: string): Promise<void> {
  // Aborted with the error because of which the program can't go on, or with null when it is simply to end.
  const stop = new AbortController();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => stop.abort(null));
  // Whoever read the output has gone.
  process.stdout.on("error", () => stop.abort(null));

  const agent = new StandInAgent(join(directory, "engine-host.jsonl"));
  const network = await openDirectory(directory, agent.host, { onFailure: (error) => stop.abort(error) });
  console.log(`This is the Quillmoor server in ${directory}.`);
  await closeAll([() => converse(network, agent, stop), () => network.close()]);
}

async function converse(network: NetworkSide, agent: StandInAgent, stop: AbortController): Promise<void> {
  const conversation = await Conversation.open(network);
  if (process.stdin.isTTY) console.log(`${INSTRUCTIONS}\n`);
  // While the bot isn't at work yet: a turn that has begun is one of an earlier start.
  const waiting = await showLatest(conversation);
  const working = agent.work(network.collaboration, conversation.bot, stop.signal);
  working.catch((error) => stop.abort(error));
  const talk = process.stdin.isTTY ? writeLines : writeOnce;
  await closeAll([() => talk(conversation, waiting, stop), () => stop.abort(null), () => working]);
}

/** Sends each line that the person writes, until they end the program. */
async function writeLines(
  conversation: Conversation,
  waiting: readonly SentMessage[],
  stop: AbortController,
): Promise<void> {
  const screen = new Screen(`${YOU}: `, stop.signal);
  const print = (line: string) => screen.print(line);
  const follow = (message: SentMessage) => {
    conversation.follow(message, print, stop.signal).catch((error) => stop.abort(error));
  };
  for (const message of waiting) follow(message);
  for await (const text of screen.lines) {
    if (text.trim() === "") continue;
    try {
      follow(await send(conversation, text));
    } catch (error) {
      print((error as Error).message);
    }
  }
  if (stop.signal.reason) throw stop.signal.reason;
}

/** Sends what comes in through a pipe, or an example, and waits for the answer to everything that has none yet. */
async function writeOnce(
  conversation: Conversation,
  waiting: readonly SentMessage[],
  { signal }: AbortController,
): Promise<void> {
  const written = (await pipedText(signal)).trim();
  if (signal.aborted) throw signal.reason ?? new PlainFailure("No message was sent.");
  if (written === "") console.log("Nothing was written, so this is an example:");
  const text = written || EXAMPLE;
  const sent = await send(conversation, text);
  showMessage(YOU, text);
  const answered = await Promise.all(
    [...waiting, sent].map((message) => conversation.follow(message, console.log, signal)),
  );
  if (answered.includes(false)) throw signal.reason ?? new PlainFailure("Not every message was answered.");
}

/** Shows the end of the conversation, and answers the messages in it that still wait for a turn. */
async function showLatest(conversation: Conversation): Promise<SentMessage[]> {
  const { messages } = await conversation.latest();
  const cutOff = conversation.cutOff(messages);
  for (const message of messages) {
    const { sender, sequence, text } = message;
    showMessage(sender.isSelf ? YOU : sender.displayName, text);
    if (cutOff.has(message)) console.log(styleText("dim", `  #${sequence} cut off: the program ended during its turn`));
  }
  return conversation.waiting(messages);
}

function showMessage(author: string, text: string): void {
  const isLong = text.length > SHOWN_LENGTH;
  console.log(`${author}: ${isLong ? `${text.slice(0, SHOWN_LENGTH)}… (${text.length} characters)` : text}`);
}

async function send(conversation: Conversation, text: string): Promise<SentMessage> {
  try {
    return await conversation.send(text);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    const reason = code === "invalid_field" ? `${MAX_CONTENT} characters are the most, without control codes` : message;
    throw new PlainFailure(`The message was not sent: ${reason}.`, { cause: error });
  }
}
