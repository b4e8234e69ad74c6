// Lets the person at the terminal write to a bot, and shows what becomes of each message.
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { StandInAgent } from "./agent.ts";
import { Conversation, type SentMessage } from "./conversation.ts";
import { NetworkSide } from "./network-side.ts";
import { pipedText } from "./piped-text.ts";
import { Screen } from "./screen.ts";
import { openingFailure, TerminalFailure } from "./terminal-failure.ts";

const HELP = `Opens a Quillmoor server directory, or creates one, and lets you write to a bot there.

  npm start                           in .quillmoor/
  npm start -- --directory <path>     in another directory
  echo "Good morning" | npm start     sends one message, waits for its turn and ends`;
const EXAMPLE = "Good morning";
const SHOWN_LENGTH = 500;

try {
  const { directory, help } = readArguments();
  if (help) console.log(HELP);
  else await run(resolve(directory));
} catch (error) {
  console.error(error instanceof TerminalFailure ? error.message : error);
  process.exitCode = 1;
}

function readArguments() {
  try {
    return parseArgs({
      options: { directory: { type: "string", default: ".quillmoor" }, help: { type: "boolean", short: "h" } },
    }).values;
  } catch (error) {
    throw new TerminalFailure(`${(error as Error).message}\n\n${HELP}`);
  }
}

async function run(directory: string): Promise<void> {
  // Aborted with the error because of which the program can't go on, or with null when it is simply to end.
  const stop = new AbortController();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => stop.abort(null));
  // Whoever read the output has gone.
  process.stdout.on("error", () => stop.abort(null));

  const agent = new StandInAgent(join(directory, "engine-host.jsonl"));
  const network = await NetworkSide.open(directory, agent.host, {
    onFailure: (error) => stop.abort(error),
  }).catch((error) => {
    throw openingFailure(directory, error);
  });
  const converse = async () => {
    const conversation = await Conversation.open(network);
    const working = agent.work(network.collaboration, conversation.bot, stop.signal);
    working.catch((error) => stop.abort(error));
    if (process.stdin.isTTY) await talk(directory, conversation, stop);
    else await sendOnce(conversation, stop.signal);
    stop.abort(null);
    await working;
  };
  await closeAll([converse, () => network.close()]);
}

async function talk(directory: string, conversation: Conversation, stop: AbortController): Promise<void> {
  const screen = new Screen("You: ", stop.signal);
  const print = (line: string) => screen.print(line);
  const follow = (message: SentMessage) => {
    conversation.follow(message, print, stop.signal).catch((error) => stop.abort(error));
  };
  const { messages } = await conversation.latest();
  print(`This is the Quillmoor server in ${directory}. You are signed in, and Helper is your bot.`);
  print("Write to it and press Enter. Ctrl-C ends; the conversation stays.\n");
  for (const { sender, text } of messages) print(`${sender.isSelf ? "You" : sender.displayName}: ${shortened(text)}`);
  for (const message of conversation.waiting(messages)) follow(message);

  for await (const text of screen.lines) {
    if (text.trim() === "") continue;
    try {
      follow(await conversation.send(text));
    } catch (error) {
      print(`  Not sent: ${(error as Error).message}`);
    }
  }
  if (stop.signal.reason) throw stop.signal.reason;
}

async function sendOnce(conversation: Conversation, stop: AbortSignal): Promise<void> {
  const text = (await pipedText()).trim() || EXAMPLE;
  console.log(`You: ${shortened(text)}`);
  const isAnswered = await conversation.follow(await conversation.send(text), console.log, stop);
  if (!isAnswered) throw stop.reason ?? new TerminalFailure("The message was not answered.");
}

function shortened(text: string): string {
  return text.length > SHOWN_LENGTH ? `${text.slice(0, SHOWN_LENGTH)}… (${text.length} characters)` : text;
}
