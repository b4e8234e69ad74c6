import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { styleText } from "node:util";
import type {
  ChannelMessageView,
  ChannelSummary,
  MessagePage,
} from "@quillmoor/access-control/channels/channel-records";
import type { ExecutionRequestView } from "@quillmoor/access-control/collaboration/core/request-lookups";
import type { HumanLogin } from "@quillmoor/access-control/identity/logins/human-accounts";
import { MAX_CONTENT } from "@quillmoor/access-control/ledger/fields";
import type { ExecutionState } from "@quillmoor/access-control/ledger/ledger-rows";
import type { SendResult } from "@quillmoor/access-control/ledger/sends";
import { parsePrincipal, type VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { NetworkSide } from "./network-side.ts";
import { PlainFailure } from "./plain-failure.ts";

const BOT_NAME = "Helper";
const THREAD = "helper-thread";
const DAY = 86_400_000;
const LOOK_MS = 50;
const PAGE = 100;

/** A message that asks for a turn. */
export interface SentMessage {
  /** Its place in the ledger. */
  readonly sequence: number;
  readonly messageId: string;
  readonly requestId: string;
}

/** What the person at the terminal and their bot write to each other. All that it knows comes from the server. */
export class Conversation {
  readonly botId: string;
  readonly #network: NetworkSide;
  #person: ActorContext;
  #bot: ActorContext;
  #look: Promise<void> | undefined;

  /** Signs the person in. The first time it also makes the bot. */
  static async open(network: NetworkSide): Promise<Conversation> {
    const login = await signIn(network);
    const person = login.context;
    const { actors, collaboration } = network;
    const made = actors.list().find(({ createdBy }) => createdBy === person.actorId);
    const { id: botId } =
      made ?? (await network.administer(login, (core, fence) => core.createSession(fence, BOT_NAME, person.actorId)));
    // Said again every time: the first start may have ended in between.
    await network.setGrant(login, person.actorId, botId, "message.send", true);
    await network.setGrant(login, person.actorId, botId, "execution.queue", true);
    await network.setGrant(login, botId, person.actorId, "message.send", true);
    if (!collaboration.binding(botId)) await collaboration.bind(botId, THREAD, 0, () => {});
    return new Conversation(network, person, await signInBot(network, login, botId));
  }

  private constructor(network: NetworkSide, person: ActorContext, bot: ActorContext) {
    this.#network = network;
    this.#person = person;
    this.#bot = bot;
    this.botId = bot.actorId;
  }

  /** The bot, whose login ends after some weeks. A daemon may run for longer. */
  async signedInBot(): Promise<ActorContext> {
    const isCurrent = this.#network.actors.isCurrent(this.#bot);
    if (!isCurrent) this.#bot = await signInBot(this.#network, await signIn(this.#network), this.botId);
    return this.#bot;
  }

  /** The latest messages. */
  async latest(): Promise<MessagePage> {
    const channel = await this.#call<ChannelSummary>("quillmoor/channels/direct/open", { actorId: this.botId });
    return this.#call("quillmoor/channels/messages/list", { channelId: channel.id });
  }

  /** Those of the messages whose requests are still on their way to a turn. */
  waiting(messages: readonly ChannelMessageView[]): SentMessage[] {
    return messages.flatMap(({ sequence, messageId, executionRequests = [] }) =>
      executionRequests
        .filter(({ requestId }) => WAITING.has(this.#request(requestId).state))
        .map(({ requestId }) => ({ sequence, messageId, requestId })),
    );
  }

  /** Those of the messages that get no answer any more, because the program was killed during their turn. */
  cutOff(messages: readonly ChannelMessageView[]): ReadonlySet<ChannelMessageView> {
    const answered = new Set(messages.map(({ replyToMessageId }) => replyToMessageId));
    const hasBegun = ({ executionRequests = [] }: ChannelMessageView) =>
      executionRequests.some(({ requestId }) => this.#request(requestId).state === "injected");
    return new Set(messages.filter((message) => !answered.has(message.messageId) && hasBegun(message)));
  }

  async send(content: string): Promise<SentMessage> {
    // A login ends after some hours.
    if (!this.#network.actors.isCurrent(this.#person)) this.#person = (await signIn(this.#network)).context;
    const { messageId, requestId } = await this.#call<SendResult>("send", {
      targetActorId: this.botId,
      content,
      idempotencyKey: randomUUID(),
      execution: { mode: "queue" },
    }).catch((error) => {
      throw notSent(error);
    });
    const { seq: sequence } = this.#network.collaboration.channels.storedMessage(messageId!)!;
    return { sequence, messageId: messageId!, requestId: requestId! };
  }

  /** Tells what becomes of a message until the bot has answered. False when it won't, or is not waited for any more. */
  async follow(message: SentMessage, tell: (line: string) => void, stop: AbortSignal): Promise<boolean> {
    const { sequence, messageId, requestId } = message;
    const tellState = (text: string) => tell(styleText("dim", `  #${sequence} ${text}`));
    let told = 0;
    let seen = sequence;
    while (!stop.aborted) {
      const request = this.#request(requestId);
      // A look may come too late for a state, but the request went through it.
      const reached = ROAD.findIndex(({ state }) => state === request.state) + 1;
      for (; told < reached; told += 1) tellState(ROAD[told]!.tell(request));
      if (request.reason !== null) {
        tellState(`${request.state}: ${request.reason}`);
        return false;
      }
      const later = this.#network.collaboration.messages(this.#person, this.botId, seen, PAGE);
      const answer = later.find(({ reply_to }) => reply_to === messageId);
      if (answer) {
        tell(`${answer.author_display_name}: ${answer.content}`);
        return true;
      }
      seen = later.at(-1)?.seq ?? seen;
      await this.#nextLook();
    }
    return false;
  }

  /** The same for everything that is followed, so that all is told in the order in which it was sent. */
  #nextLook(): Promise<void> {
    this.#look ??= pause(LOOK_MS).then(() => {
      this.#look = undefined;
    });
    return this.#look;
  }

  #request(id: string): ExecutionRequestView {
    return this.#network.collaboration.getRequest(this.#person, id);
  }

  #call<Result>(method: string, params: object): Promise<Result> {
    return this.#network.collaboration.communicate(this.#person, method, params) as Promise<Result>;
  }
}

function notSent(error: NodeJS.ErrnoException): PlainFailure {
  const { code, message } = error;
  const reason = code === "invalid_field" ? `${MAX_CONTENT} characters are the most, without control codes` : message;
  return new PlainFailure(`The message was not sent: ${reason}.`, { cause: error });
}

function signIn(network: NetworkSide): Promise<HumanLogin> {
  return network.signIn(thePerson());
}

async function signInBot(network: NetworkSide, operator: HumanLogin, botId: string): Promise<ActorContext> {
  const { token } = await network.administer(operator, (core, fence) =>
    core.issueCredential(fence, botId, Date.now() + 30 * DAY, operator.context.actorId),
  );
  return network.actors.authenticateSession(token)!;
}

/** Whoever sits at this machine, be it at its terminal or before its window. */
export function thePerson(): VerifiedPrincipal {
  const expiresAt = Date.now() + DAY;
  return parsePrincipal({ provider: "terminal", subject: "person", displayName: "Person at this machine", expiresAt });
}

/** The states of a request that fares well, in their order, as the terminal tells them. */
const ROAD: readonly { readonly state: ExecutionState; readonly tell: (request: ExecutionRequestView) => string }[] = [
  { state: "accepted", tell: () => "accepted: the message is recorded, and with it the request to work on it" },
  { state: "queued", tell: () => "queued: the engine host has the request" },
  { state: "injected", tell: ({ turn_id }) => `injected: ${turn_id} has begun with the message` },
];

const WAITING: ReadonlySet<ExecutionState> = new Set(["accepted", "transferring", "queued"]);
