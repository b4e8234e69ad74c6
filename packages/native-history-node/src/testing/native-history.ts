import type { TranscriptTurn } from "../turn-projection.ts";

/** Turns as an engine tells them, the newest first, with outputs on both sides of what a turn's line holds. */
export function nativeHistory(turnCount: number, run = ""): TranscriptTurn[] {
  return Array.from({ length: turnCount }, (_, index) => {
    const id = `turn-${index}`;
    return {
      id,
      status: "completed",
      startedAt: index,
      items: [
        { id: `${id}-question`, type: "userMessage", text: `${run} Question ${index}` },
        {
          id: `${id}-command`,
          type: "commandExecution",
          status: "completed",
          command: "ls",
          aggregatedOutput: `${index} `.padEnd(1000 + (index % 50), "é"),
          results: index % 3 ? null : [{ text: "x".repeat(index * 20) }],
        },
        // The same output in every seventh turn.
        { id: `${id}-tool`, type: "dynamicToolCall", output: "y".repeat(2000 + (index % 7)) },
        { id: `${id}-answer`, type: "agentMessage", text: `Answer ${index}` },
      ],
    };
  }).reverse();
}
