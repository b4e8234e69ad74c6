import { setTimeout as pause } from "node:timers/promises";
import type { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { StandInEngineHost } from "./engine-host.ts";

/** How long an input waits for its turn, and a turn lasts, so that a person can watch. */
const STEP_MS = 600;
const QUOTE_LENGTH = 24;

/** Takes the place of an agent at work in the engine: it answers each message for which the host starts a turn. */
export class StandInAgent {
  readonly host: StandInEngineHost;
  /** The request whose turn has begun and not ended. */
  #running: string | undefined;

  constructor(journal: string) {
    this.host = new StandInEngineHost(journal, {
      onEvent: (event) => {
        if (event.kind === "started") this.#running = event.requestId;
      },
    });
  }

  /** Works as the given bot until it is stopped. A turn that has begun by then still comes to its end. */
  async work(collaboration: Collaboration, bot: ActorContext, stop: AbortSignal): Promise<void> {
    while (!stop.aborted || this.#running) {
      await pause(STEP_MS, undefined, { signal: stop }).catch(() => {
        // Nobody watches any more.
      });
      if (this.#running) {
        await answer(collaboration, bot, this.#running);
        this.#running = undefined;
      } else if (!stop.aborted) {
        this.host.startNextTurn();
      }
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
  const characters = [...text.replaceAll(/\s+/g, " ")];
  const quote = characters.slice(0, QUOTE_LENGTH).join("") + (characters.length > QUOTE_LENGTH ? "…" : "");
  return `I have read "${quote}". A real engine would get to work now.`;
}
