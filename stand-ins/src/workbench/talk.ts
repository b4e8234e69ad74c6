import type {
  ChannelMessageView,
  ChannelSyncPage,
  MessagePage,
} from "@quillmoor/access-control/channels/channel-records";
import type { ExecutionState } from "@quillmoor/access-control/ledger/ledger-rows";
import { type DaemonLine, LineLost } from "./daemon-line.ts";
import type { KeptText } from "./kept-text.ts";
import type { ShownMessage } from "./message-log.ts";
import type { Texts } from "./texts.ts";

/** A text that the daemon hasn't confirmed. It keeps its key, so that it is recorded once however often it is sent. */
interface Unsent {
  readonly key: string;
  readonly text: string;
  readonly at: number;
  refusal?: string;
}

interface Request {
  readonly state: ExecutionState;
  readonly reason: string | null;
}

const LOOK_MS = 300;
/** The states in which a request goes on by itself, with the steps that it has behind it. */
const STEPS: Partial<Record<ExecutionState, number>> = { accepted: 1, transferring: 1, queued: 2, submitted: 2 };

/** The conversation with a bot, as the page knows it. */
export class Talk {
  readonly #line: DaemonLine;
  readonly #outbox: Pick<KeptText, "text" | "keep">;
  readonly #onChange: () => void;
  readonly #messages = new Map<number, ChannelMessageView>();
  readonly #requests = new Map<string, Request>();
  #unsent: Unsent[];
  #bot = { botId: "", botName: "" };
  #channelId = "";
  #cursor: string | undefined;
  #hasEarlier = false;
  #isWorking = false;
  #isSending = false;
  /** What is read, in turn. */
  #reading: Promise<void> = Promise.resolve();
  #nextLook: ReturnType<typeof setTimeout> | undefined;

  constructor(line: DaemonLine, outbox: Pick<KeptText, "text" | "keep">, onChange: () => void) {
    this.#line = line;
    this.#outbox = outbox;
    this.#unsent = JSON.parse(outbox.text || "[]");
    this.#onChange = onChange;
  }

  get botName(): string {
    return this.#bot.botName;
  }

  get hasEarlier(): boolean {
    return this.#hasEarlier;
  }

  get isWorking(): boolean {
    return this.#isWorking;
  }

  /** Begins with a bot, or goes on with it once the line is back. */
  async resume(bot: { readonly botId: string; readonly botName: string }): Promise<void> {
    this.#bot = bot;
    // The daemon says right away if a turn is under way.
    this.#isWorking = false;
    const channel = await this.#line.ask("quillmoor/channels/direct/open", { actorId: bot.botId });
    this.#channelId = (channel as { id: string }).id;
    // First, so that a text that did arrive isn't shown twice.
    await this.#sendAll();
    await this.look();
  }

  async send(text: string): Promise<void> {
    this.#unsent.push({ key: crypto.randomUUID(), text, at: Date.now() });
    this.#keepUnsent();
    this.#onChange();
    await this.#sendAll();
  }

  /** The person has a refused text back. */
  forget(key: string): void {
    this.#unsent = this.#unsent.filter((unsent) => unsent.key !== key);
    this.#keepUnsent();
    this.#onChange();
  }

  turnStarted(): void {
    this.#isWorking = true;
    this.#onChange();
  }

  async turnCompleted(): Promise<void> {
    // Its answer comes first, or the message would seem to have none.
    await this.#read();
    this.#isWorking = false;
    this.#onChange();
  }

  async showEarlier(): Promise<void> {
    const before = Math.min(...this.#messages.keys());
    const page = await this.#line.ask("quillmoor/channels/messages/list", { channelId: this.#channelId, before });
    const { messages, hasEarlier } = page as MessagePage;
    for (const message of messages) this.#messages.set(message.sequence, message);
    this.#hasEarlier = hasEarlier;
    await this.look();
  }

  /** Reads what is new. */
  async look(): Promise<void> {
    await this.#read();
    this.#show();
  }

  shown(texts: Texts): ShownMessage[] {
    const messages = [...this.#messages.values()].sort((one, other) => one.sequence - other.sequence);
    const answered = new Set(messages.map((message) => message.replyToMessageId));
    // The bot works on one after the other: what it has begun before that and not answered was cut off.
    const current = this.#isWorking && messages.findLast((message) => this.#requestOf(message)?.state === "injected");
    const shown: ShownMessage[] = messages.map((message) => ({
      key: message.messageId,
      isOwn: message.sender.isSelf,
      author: message.sender.isSelf ? texts.you : message.sender.displayName,
      at: message.at,
      text: message.text,
      road: answered.has(message.messageId) ? undefined : this.#road(message, message === current, texts),
    }));
    for (const { key, text, at, refusal } of this.#unsent) {
      const isRefused = refusal !== undefined;
      const road = isRefused
        ? { steps: 0, text: texts.notSent(refusal), failed: true, edit: texts.edit }
        : { steps: 0, text: texts.sending };
      // A refused text stays where it was written.
      const next = isRefused ? shown.findIndex((later) => later.at > at) : -1;
      shown.splice(next === -1 ? shown.length : next, 0, { key, isOwn: true, author: texts.you, at, text, road });
    }
    return shown;
  }

  /** One after the other, so that they are recorded in the order in which they were written. */
  async #sendAll(): Promise<void> {
    if (this.#isSending || this.#channelId === "") return;
    this.#isSending = true;
    try {
      for (let next = this.#nextToSend(); next; next = this.#nextToSend()) await this.#send(next);
    } finally {
      this.#isSending = false;
    }
  }

  /** A refused text waits for the person. */
  #nextToSend(): Unsent | undefined {
    return this.#unsent.find(({ refusal }) => refusal === undefined);
  }

  #keepUnsent(): void {
    this.#outbox.keep(JSON.stringify(this.#unsent));
  }

  async #send(unsent: Unsent): Promise<void> {
    try {
      await this.#line.ask("send", {
        targetActorId: this.#bot.botId,
        content: unsent.text,
        idempotencyKey: unsent.key,
        execution: { mode: "queue" },
      });
      await this.#read();
      this.#unsent = this.#unsent.filter((other) => other !== unsent);
    } catch (error) {
      if (error instanceof LineLost) throw error;
      unsent.refusal = (error as Error).message;
    }
    this.#keepUnsent();
    this.#show();
  }

  /** Looks again soon while something is on its way. */
  #show(): void {
    this.#onChange();
    clearTimeout(this.#nextLook);
    const isMoving = [...this.#requests.values()].some(({ state }) => STEPS[state] !== undefined);
    if (isMoving) this.#nextLook = setTimeout(() => this.look().catch(ignoreLostLine), LOOK_MS);
  }

  #read(): Promise<void> {
    const reading = this.#reading.then(() => this.#readNews());
    this.#reading = reading.catch(() => {
      // Its caller hears of it, and the next one reads anew.
    });
    return reading;
  }

  async #readNews(): Promise<void> {
    // A turn may end before there is a channel, which is read once it is there.
    if (this.#channelId === "") return;
    let page: ChannelSyncPage;
    do {
      const from = { channelId: this.#channelId, cursor: this.#cursor };
      page = (await this.#line.ask("quillmoor/channels/sync", from)) as ChannelSyncPage;
      if (page.kind === "snapshot") {
        this.#messages.clear();
        this.#hasEarlier = page.hasEarlier;
      }
      for (const message of page.messages) this.#messages.set(message.sequence, message);
      this.#cursor = page.cursor;
    } while (page.kind === "delta" && page.hasMore);
    await Promise.all([...this.#openRequests()].map((requestId) => this.#readRequest(requestId)));
  }

  /** The requests whose end isn't known yet. */
  *#openRequests(): Generator<string> {
    const messages = [...this.#messages.values()];
    const answered = new Set(messages.map((message) => message.replyToMessageId));
    for (const { messageId, sender, executionRequests = [] } of messages) {
      for (const { requestId } of executionRequests) {
        const known = this.#requests.get(requestId);
        const isOpen = known === undefined ? !answered.has(messageId) : STEPS[known.state] !== undefined;
        if (sender.isSelf && isOpen) yield requestId;
      }
    }
  }

  async #readRequest(requestId: string): Promise<void> {
    this.#requests.set(requestId, (await this.#line.ask("request/get", { requestId })) as Request);
  }

  #requestOf({ executionRequests = [] }: ChannelMessageView): Request | undefined {
    return this.#requests.get(executionRequests[0]?.requestId ?? "");
  }

  #road(message: ChannelMessageView, isCurrent: boolean, texts: Texts): ShownMessage["road"] {
    const request = this.#requestOf(message);
    if (!request) return undefined;
    const steps = STEPS[request.state];
    if (steps !== undefined) return { steps, text: steps === 1 ? texts.recorded : texts.queued };
    if (request.state !== "injected") {
      return { steps: 0, text: texts.notTaken(request.reason ?? request.state), failed: true };
    }
    return isCurrent
      ? { steps: 3, text: texts.isOnIt(this.botName) }
      : { steps: 0, text: texts.unanswered, failed: true };
  }
}

/** A line that is lost comes back, and what was asked is asked again then. */
export function ignoreLostLine(error: unknown): void {
  if (!(error instanceof LineLost)) throw error;
}
