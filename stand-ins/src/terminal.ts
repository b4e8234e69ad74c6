// Lets the person at the terminal write to a bot, and shows what becomes of each message.
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { MAX_CONTENT } from "@quillmoor/access-control/ledger/fields";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { StandInAgent } from "./agent.ts";
import { Conversation, type SentMessage } from "./conversation.ts";
import type { NetworkSide } from "./network-side.ts";
import { openDirectory, PlainFailure } from "./open-directory.ts";
import { pipedText } from "./piped-text.ts";
import { Screen } from "./screen.ts";

const HELP = `Opens a Quillmoor server directory, or creates one, and lets you write to a bot there.

  npm start                           in .quillmoor/
  npm start -- --directory <path>     in another directory
  echo "Good morning" | npm start     sends one message, waits for its turn and ends`;
const INSTRUCTIONS = `You are signed in, and Helper is your bot. Write to it and press Enter.
Ctrl-C ends the program; the conversation stays.`;
const YOU = "You";
const EXAMPLE = "Good morning";
const SHOWN_LENGTH = 500;

try {
  const { directory, help } = readArguments();
  if (help) console.log(HELP);
  else await run(resolve(directory));
} catch (error) {
  console.error(error instanceof PlainFailure ? error.message : error);
  process.exitCode = 1;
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
  const working = agent.work(network.collaboration, conversation.bot, stop.signal);
  working.catch((error) => stop.abort(error));
  const talk = process.stdin.isTTY ? writeLines : writeOnce;
  await closeAll([() => talk(conversation, stop), () => stop.abort(null), () => working]);
}

/** Sends each line that the person writes, until they end the program. */
async function writeLines(conversation: Conversation, stop: AbortController): Promise<void> {
  console.log(`${INSTRUCTIONS}\n`);
  const waiting = await showLatest(conversation);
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
async function writeOnce(conversation: Conversation, { signal }: AbortController): Promise<void> {
  const waiting = await showLatest(conversation);
  const text = (await pipedText()).trim() || EXAMPLE;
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
  for (const { sender, text } of messages) showMessage(sender.isSelf ? YOU : sender.displayName, text);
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
