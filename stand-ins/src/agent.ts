import { setTimeout as pause } from "node:timers/promises";
import type { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { StandInEngineHost } from "./engine-host.ts";

/** How long an input waits for its turn, and a turn lasts, so that a person can watch. */
const STEP_MS = 600;
const QUOTE_LENGTH = 80;

export interface Turn {
  readonly turnId: string;
  readonly requestId: string;
}

/** Takes the place of an agent at work in the engine: it answers each message for which the host starts a turn. */
export class StandInAgent {
  readonly host: StandInEngineHost;
  readonly #onTurn: (turn: Turn, phase: "started" | "completed") => void;
  readonly #stepMs: number;
  #running: Turn | undefined;

  constructor(
    journal: string,
    onTurn: (turn: Turn, phase: "started" | "completed") => void = () => {},
    stepMs: number = STEP_MS,
  ) {
    this.#onTurn = onTurn;
    this.#stepMs = stepMs;
    this.host = new StandInEngineHost(journal, {
      onEvent: (event) => {
        if (event.kind !== "started") return;
        this.#running = event;
        onTurn(event, "started");
      },
    });
  }

  /** The turn that has begun and not ended. */
  get running(): Turn | undefined {
    return this.#running;
  }

  /** Works as the bot until it is stopped. A turn that has begun by then still comes to its end. */
  async work(collaboration: Collaboration, signedInBot: () => Promise<ActorContext>, stop: AbortSignal): Promise<void> {
    while (!stop.aborted || this.#running) {
      await pause(this.#stepMs, undefined, { signal: stop }).catch(() => {
        // Nobody watches any more.
      });
      const turn = this.#running;
      if (turn) {
        await answer(collaboration, await signedInBot(), turn.requestId);
        this.#running = undefined;
        this.#onTurn(turn, "completed");
      }
      // What waits begins at once: between two turns, the bot would seem idle, and nobody be asked before it ends.
      if (!stop.aborted) this.host.startNextTurn();
    }
  }
}

async function answer(collaboration: Collaboration, bot: ActorContext, requestId: string): Promise<void> {
  const [messageId] = collaboration.getRequest(bot, requestId).messageIds;
  const message = collaboration.channels.storedMessage(messageId!)!;
  await collaboration.communicate(bot, "send", {
    targetActorId: message.author_id,
    content: answerTo(message.content),
    replyTo: message.id,
    idempotencyKey: requestId,
  });
}

function answerTo(text: string): string {
  const characters = [...text.trim().replaceAll(/\s+/g, " ")];
  const quote = characters.slice(0, QUOTE_LENGTH).join("") + (characters.length > QUOTE_LENGTH ? "…" : "");
  const next = text.trimEnd().endsWith("?") ? "What should I know first?" : "A real engine would get to work now.";
  const stop = /[.!?…]$/.test(quote) ? "" : ".";
  return `I have read "${quote}"${stop} ${next}`;
}
