import { setTimeout as pause } from "node:timers/promises";
import type { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { StandInEngineHost } from "./engine-host.ts";

/** How long an input waits for its turn, and a turn lasts, so that a person can watch. */
const STEP_MS = 700;
const QUOTE_LENGTH = 40;

/** Takes the place of an agent at work in the engine: it answers each message for which the host starts a turn. */
export class StandInAgent {
  readonly host: StandInEngineHost;
  /** The requests whose turns have begun and not ended. */
  readonly #begun: string[] = [];

  constructor(journal: string) {
    this.host = new StandInEngineHost(journal, {
      onEvent: (event) => {
        if (event.kind === "started") this.#begun.push(event.requestId);
      },
    });
  }

  /** Works as the given bot until it is stopped. A turn that has begun by then still comes to its end. */
  async work(collaboration: Collaboration, bot: ActorContext, stop: AbortSignal): Promise<void> {
    while (!stop.aborted || this.#begun.length > 0) {
      await pause(STEP_MS, undefined, { signal: stop }).catch(() => {
        // Nobody watches any more.
      });
      const requestId = this.#begun.shift();
      if (requestId !== undefined) await answer(collaboration, bot, requestId);
      else if (!stop.aborted) this.host.startTurns();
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
  return `I have read "${quote}" (${[...text].length} characters). A real engine would now get to work.`;
}
