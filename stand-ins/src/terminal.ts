// Lets the person at the terminal write to a bot, and shows what becomes of each message.
import { fstatSync } from "node:fs";
import { join } from "node:path";
import { styleText } from "node:util";
import { WorkerOwnerUnavailable } from "@quillmoor/worker-owner/client";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { StandInAgent } from "./agent.ts";
import { Conversation, type SentMessage } from "./conversation.ts";
import { NetworkSide } from "./network-side.ts";
import { PipedText } from "./piped-text.ts";
import { cannotOpen, isDiskFull, PlainFailure } from "./plain-failure.ts";
import { serverOfProfile } from "./profile.ts";
import { Screen } from "./screen.ts";
import { TerminalLine } from "./terminal-line.ts";

const INSTRUCTIONS = `You are signed in, and Helper is your bot. Write to it and press Enter.
Ctrl-C ends the program; the conversation stays.`;
const KEPT = "What was accepted is kept for the next start.";
const YOU = "You";
const EXAMPLE = "Good morning";
const SHOWN_LENGTH = 500;
const SILENCE_MS = 5000;
const PATIENCE_MS = 60_000;

/** Runs the conversation of a profile until the person ends it, or until what came in through a pipe is answered. */
export async function talkAtTerminal(profile: string): Promise<void> {
  try {
    await run(profile);
  } catch (error) {
    throw plainFailure(error);
  }
}

/** One line for what happens to people. Any other failure is one of the program, and shows where. */
function plainFailure(error: unknown): unknown {
  if (error instanceof WorkerOwnerUnavailable) {
    return new PlainFailure(`The server can't go on: ${error.message}. ${KEPT}`, { cause: error });
  }
  if (isDiskFull(error)) return new PlainFailure(`The server can't go on: the disk is full. ${KEPT}`, { cause: error });
  return error;
}

async function run(profile: string): Promise<void> {
  // Aborted with the error because of which the program can't go on, or with null when it is simply to end.
  const stop = new AbortController();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => stop.abort(null));
  // Whoever read the output has gone.
  process.stdout.on("error", () => stop.abort(null));

  const server = serverOfProfile(profile);
  const agent = new StandInAgent(join(server, "engine-host.jsonl"));
  const onFailure = (error: Error) => stop.abort(error);
  let network: NetworkSide;
  try {
    network = await NetworkSide.open(server, agent.host, { onFailure });
  } catch (error) {
    const line = await TerminalLine.open(server, stop.signal);
    if (line === null) throw cannotOpen(profile, error);
    return writeToDaemon(line, stop).finally(() => line.close());
  }
  console.log(`This is the Quillmoor server in ${server}.`);
  await closeAll([() => converse(network, agent, stop), () => network.close()]);
}

async function converse(network: NetworkSide, agent: StandInAgent, stop: AbortController): Promise<void> {
  const conversation = await Conversation.open(network);
  if (process.stdin.isTTY) console.log(`${INSTRUCTIONS}\n`);
  // The engine host may have begun a turn right before an earlier start ended, and the server not have heard of it.
  await network.collaboration.pump();
  // While the bot isn't at work yet: a turn that has begun is one of an earlier start.
  const waiting = await showLatest(conversation);
  const working = agent.work(network.collaboration, () => conversation.signedInBot(), stop.signal);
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
      follow(await conversation.send(text));
    } catch (error) {
      print((error as Error).message);
    }
  }
  if (stop.signal.reason) throw stop.signal.reason;
}

/** Sends what comes in through a pipe, and waits for the answer to everything that has none yet. */
async function writeOnce(
  conversation: Conversation,
  waiting: readonly SentMessage[],
  { signal }: AbortController,
): Promise<void> {
  const unanswered = [...waiting];
  for await (const text of pipedMessages(signal)) {
    unanswered.push(await conversation.send(text));
    showMessage(YOU, text);
    const answered = await Promise.all(
      unanswered.splice(0).map((message) => conversation.follow(message, console.log, signal)),
    );
    if (answered.includes(false)) throw signal.reason ?? notAnswered();
  }
  if (signal.reason) throw signal.reason;
}

/** The same while a daemon has the server. It may have been left by a desktop that was killed. */
async function writeToDaemon(line: TerminalLine, stop: AbortController): Promise<void> {
  console.log("Quillmoor is open. If it has a window, that shows this too.");
  if (process.stdin.isTTY) return writeLinesToDaemon(line, stop);
  const { signal } = stop;
  for await (const text of pipedMessages(signal)) {
    showMessage(YOU, text);
    if (!(await line.send(text, console.log))) throw signal.reason ?? notAnswered();
  }
  if (signal.reason) throw signal.reason;
}

async function writeLinesToDaemon(line: TerminalLine, stop: AbortController): Promise<void> {
  console.log(`${INSTRUCTIONS}\n`);
  const screen = new Screen(`${YOU}: `, stop.signal);
  const left = line.follow((text) => screen.print(text));
  left.then(() => stop.abort(new PlainFailure(`Quillmoor has closed. ${KEPT}`)));
  for await (const text of screen.lines) if (text.trim() !== "") line.write(text);
  if (stop.signal.reason) throw stop.signal.reason;
}

/** What was written, as one message. */
async function* pipedMessages(signal: AbortSignal): AsyncGenerator<string> {
  if (fstatSync(process.stdin.fd).isCharacterDevice()) {
    console.log("Nobody can write anything here, so this is an example:");
    yield EXAMPLE;
    return;
  }
  const piped = new PipedText(signal);
  try {
    let hasBegun = await piped.begins(SILENCE_MS);
    if (!hasBegun && piped.isOpen) {
      console.log("Nothing is written yet. What comes within a minute is sent.");
      hasBegun = await piped.begins(PATIENCE_MS);
    }
    if (!hasBegun) throw signal.reason ?? new PlainFailure("Nothing was written, so no message was sent.");
    const text = await piped.read();
    if (signal.aborted) throw signal.reason ?? new PlainFailure("No message was sent.");
    yield text;
  } finally {
    piped.close();
  }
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

function notAnswered(): PlainFailure {
  return new PlainFailure("Not every message was answered.");
}
