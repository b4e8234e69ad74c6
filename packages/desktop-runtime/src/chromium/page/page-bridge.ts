import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { parse, stringify } from "devalue";
import type { BridgeChannels } from "../../bridge-channels.ts";
import type { Caller } from "../../contract/bridge.ts";
import type { Page } from "../../contract/page.ts";
import { pageScript } from "../../page-script.ts";
import type { Session } from "../engine/pipe-client.ts";
import { ASK_PATH } from "../page-world/page-events.ts";
import { firstWord } from "../page-world/pieces.ts";
import type { PageDocument, PageDocuments } from "./page-document.ts";
import { PagePort } from "./page-port.ts";

type FromPage = ["invoke", id: number, channel: string, args: unknown[]] | ["post", channel: string, value: unknown];

/** Joins a document of a page with the desktop's channels. */
export function bridgeDocument(page: Page, document: PageDocument, channels: BridgeChannels): void {
  const caller: Caller = { page, mainFrame: true, frameUrl: document.url };
  const ports = new Map<string, PagePort>();

  document.on("call", (rest) => {
    const [ids, text] = firstWord(rest);
    const handedOver = ids
      .split(",")
      .filter((id) => id !== "")
      .map(receivePort);
    const message = parseCall(text);
    if (message === null) return;
    if (message[0] === "invoke") void answer(message[1], message[2], message[3]);
    else channels.post(caller, message[1], message[2], handedOver);
  });
  document.on("message", (rest) => {
    const [id, text] = firstWord(rest);
    ports.get(id)?.hear(text);
  });
  document.on("closed", (id) => ports.get(id)?.end());
  document.on("caughtUp", () => {
    for (const port of ports.values()) port.emit("caughtUp");
  });
  document.on("left", () => {
    for (const port of ports.values()) port.end();
  });

  function receivePort(id: string): PagePort {
    const port = new PagePort(document, id, () => ports.delete(id));
    ports.set(id, port);
    return port;
  }

  async function answer(id: number, channel: string, args: unknown[]): Promise<void> {
    let reply: string;
    try {
      reply = stringify(["result", id, await channels.invoke(caller, channel, args)]);
    } catch (error) {
      reply = stringify(["failure", id, messageOf(error)]);
    }
    document.say("page", reply);
  }
}

/** Null for what no bridge script says: any code of the page may try. */
function parseCall(text: string): FromPage | null {
  try {
    const [kind, ...rest] = parse(text) as unknown[];
    const isInvoke =
      kind === "invoke" && isWholeNumber(rest[0]) && typeof rest[1] === "string" && Array.isArray(rest[2]);
    return isInvoke || (kind === "post" && typeof rest[0] === "string") ? ([kind, ...rest] as FromPage) : null;
  } catch {
    return null;
  }
}

/** An event for the bridge script. */
export function sendToPage(document: PageDocument, channel: string, value: unknown): void {
  document.say("page", stringify(["event", channel, value]));
}

/** What runs in the page's own world: the bridge script with its `desktop`. */
export function bridgeSource(script: string): string {
  pageSide ??= pageScript(import.meta.url, "page-side");
  return `(function () {\nfunction runBridgeScript(desktop) {\n${script}\n}\n${pageSide}})();`;
}

let pageSide: string | undefined;

/** Answers the requests on which a page waits. */
export async function answerWaitingPage(
  page: Page,
  documents: PageDocuments,
  session: Session,
  channels: BridgeChannels,
): Promise<void> {
  session.on("Fetch.requestPaused", ({ requestId, request, frameId }) => {
    const document = documents.current;
    let [responseCode, body] = [200, ""];
    try {
      if (document === null || frameId !== session.targetId) throw new Error("This frame has no bridge");
      const channel = decodeURIComponent(request.url.slice(request.url.indexOf(ASK_PATH) + ASK_PATH.length));
      body = stringify(channels.ask({ page, mainFrame: true, frameUrl: document.url }, channel));
    } catch (error) {
      [responseCode, body] = [500, messageOf(error)];
    }
    session
      .send("Fetch.fulfillRequest", { requestId, responseCode, body: Buffer.from(body).toString("base64") })
      .catch(() => {}); // The page has stopped waiting.
  });
  await session.send("Fetch.enable", { patterns: [{ urlPattern: `*${ASK_PATH}*` }] });
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
