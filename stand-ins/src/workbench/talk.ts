import type {
  ChannelMessageView,
  ChannelSyncPage,
  MessagePage,
} from "@quillmoor/access-control/channels/channel-records";
import type { ExecutionState } from "@quillmoor/access-control/ledger/ledger-rows";
import type { SendResult } from "@quillmoor/access-control/ledger/sends";
import { type DaemonLine, LineLost } from "./daemon-line.ts";
import type { KeptText } from "./kept-text.ts";
import type { ShownMessage } from "./message-log.ts";
import type { Texts } from "./texts.ts";

/** A text that was written here. It keeps its key, so that it is recorded once however often it is sent. */
interface Written {
  readonly key: string;
  readonly text: string;
  readonly at: number;
  refusal?: string;
  /** Once it is recorded. */
  messageId?: string;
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
  #written: Written[];
  #bot = { botId: "", botName: "" };
  #channelId = "";
  #cursor: string | undefined;
  #hasEarlier = false;
  /** The turn that is under way. */
  #turnId: string | null = null;
  /** What is sent and read, in turn. */
  #exchange: Promise<void> = Promise.resolve();
  #nextLook: ReturnType<typeof setTimeout> | undefined;

  constructor(line: DaemonLine, outbox: Pick<KeptText, "text" | "keep">, onChange: () => void) {
    this.#line = line;
    this.#outbox = outbox;
    this.#written = JSON.parse(outbox.text || "[]");
    this.#onChange = onChange;
  }

  get botName(): string {
    return this.#bot.botName;
  }

  get hasEarlier(): boolean {
    return this.#hasEarlier;
  }

  get isWorking(): boolean {
    return this.#turnId !== null;
  }

  /** Begins with a bot, or goes on with it once the line is back. */
  async resume(bot: { readonly botId: string; readonly botName: string }): Promise<void> {
    this.#bot = bot;
    // The daemon says right away if a turn is under way.
    this.#turnId = null;
    const channel = await this.#line.ask("quillmoor/channels/direct/open", { actorId: bot.botId });
    this.#channelId = (channel as { id: string }).id;
    await this.look();
  }

  async send(text: string): Promise<void> {
    this.#written.push({ key: crypto.randomUUID(), text, at: Date.now() });
    this.#keepUnsent();
    this.#onChange();
    await this.look();
  }

  /** The person has a refused text back. */
  forget(key: string): void {
    this.#written = this.#written.filter((written) => written.key !== key);
    this.#keepUnsent();
    this.#onChange();
  }

  turnStarted(turnId: string): void {
    this.#turnId = turnId;
    this.#onChange();
  }

  async turnCompleted(turnId: string): Promise<void> {
    // Its answer comes first, or the message would seem to have none.
    await this.#sendAndRead();
    // The next turn may have begun meanwhile.
    if (this.#turnId === turnId) this.#turnId = null;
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

  /** Sends what waits, and reads what is new. */
  async look(): Promise<void> {
    await this.#sendAndRead();
    this.#show();
  }

  shown(texts: Texts): ShownMessage[] {
    const messages = [...this.#messages.values()].sort((one, other) => one.sequence - other.sequence);
    const answered = new Set(messages.map((message) => message.replyToMessageId));
    // The bot works on one after the other: what it has begun before that and not answered was cut off.
    const current = this.isWorking && messages.findLast((message) => this.#requestOf(message)?.state === "injected");
    const written = new Map(this.#written.map((own) => [own.messageId ?? own.key, own]));
    const sending = { steps: 0, text: texts.sending };
    const shown: ShownMessage[] = messages.map((message) => {
      const { messageId, sender, at, text } = message;
      const own = written.get(messageId);
      written.delete(messageId);
      const road = this.#road(message, message === current, texts) ?? (own && sending);
      return {
        key: own?.key ?? messageId,
        isOwn: sender.isSelf,
        author: sender.isSelf ? texts.you : sender.displayName,
        at,
        text,
        road: answered.has(messageId) ? undefined : road,
      };
    });
    for (const { key, text, at, refusal } of written.values()) {
      const isRefused = refusal !== undefined;
      const road = isRefused ? { steps: 0, text: texts.notSent(refusal), failed: true, edit: texts.edit } : sending;
      // A refused text stays where it was written.
      const next = isRefused ? shown.findIndex((later) => later.at > at) : -1;
      shown.splice(next === -1 ? shown.length : next, 0, { key, isOwn: true, author: texts.you, at, text, road });
    }
    return shown;
  }

  #keepUnsent(): void {
    this.#outbox.keep(JSON.stringify(this.#written.filter(({ messageId }) => messageId === undefined)));
  }

  /** One after the other, so that they are recorded in the order in which they were written. */
  async #sendAll(): Promise<void> {
    // A refused text waits for the person.
    const isNext = ({ messageId, refusal }: Written) => messageId === undefined && refusal === undefined;
    for (let next = this.#written.find(isNext); next; next = this.#written.find(isNext)) {
      await this.#send(next);
      this.#keepUnsent();
      this.#onChange();
    }
  }

  async #send(written: Written): Promise<void> {
    try {
      const result = await this.#line.ask("send", {
        targetActorId: this.#bot.botId,
        content: written.text,
        idempotencyKey: written.key,
        execution: { mode: "queue" },
      });
      written.messageId = (result as SendResult).messageId!;
    } catch (error) {
      if (error instanceof LineLost) throw error;
      written.refusal = (error as Error).message;
    }
  }

  /** Looks again soon while something is on its way. */
  #show(): void {
    this.#onChange();
    clearTimeout(this.#nextLook);
    const isMoving = [...this.#requests.values()].some(({ state }) => STEPS[state] !== undefined);
    if (isMoving) this.#nextLook = setTimeout(() => this.look().catch(ignoreLostLine), LOOK_MS);
  }

  #sendAndRead(): Promise<void> {
    const exchange = this.#exchange.then(async () => {
      // Before there is a channel, texts wait, and a turn may end.
      if (this.#channelId === "") return;
      // First, or a text that did arrive would be shown twice.
      await this.#sendAll();
      await this.#readNews();
    });
    this.#exchange = exchange.catch(() => {
      // Its caller hears of it, and the next one begins anew.
    });
    return exchange;
  }

  async #readNews(): Promise<void> {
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
    const known = new Set([...this.#messages.values()].map(({ messageId }) => messageId));
    // What was written here long ago may lie before a new copy.
    this.#written = this.#written.filter(({ messageId }) => messageId === undefined || known.has(messageId));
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
