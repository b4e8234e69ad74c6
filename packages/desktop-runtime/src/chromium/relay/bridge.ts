/// <reference lib="dom" />
import { CALL_EVENT, DESKTOP_EVENT } from "../page-events.ts";
import { firstWord } from "../pieces.ts";
import { onDesktop, tellDesktop } from "./line.ts";

/** Carries what the bridge script and the desktop say to each other, and keeps the page's ports. */
export function listenToPage(): void {
  const ports = new Map<number, MessagePort>();
  /** What has come for the desktop before it started the port. */
  const waiting = new Map<number, string[]>();
  let lastPort = 0;

  const keep = (port: MessagePort): number => {
    const id = ++lastPort;
    ports.set(id, port);
    waiting.set(id, []);
    // This starts the port: one that isn't started never learns that the other end has closed.
    port.onmessage = ({ data }) => {
      const text = jsonText(data);
      if (text === undefined) return;
      const held = waiting.get(id);
      if (held === undefined) tellDesktop("message", `${id} ${text}`);
      else held.push(text);
    };
    port.addEventListener("close", () => {
      if (ports.delete(id)) tellDesktop("closed", String(id));
    });
    return id;
  };

  addEventListener(CALL_EVENT, (event) => {
    const { data, ports } = event as MessageEvent<string>;
    tellDesktop("call", `${ports.map(keep).join(",")} ${data}`);
  });

  onDesktop("page", (data) => dispatchEvent(new MessageEvent(DESKTOP_EVENT, { data })));
  onDesktop("start", (id) => {
    for (const text of waiting.get(Number(id)) ?? []) tellDesktop("message", `${id} ${text}`);
    waiting.delete(Number(id));
  });
  onDesktop("message", (rest) => {
    const [id, text] = firstWord(rest);
    ports.get(Number(id))?.postMessage(JSON.parse(text));
  });
  onDesktop("close", (id) => {
    ports.get(Number(id))?.close();
    ports.delete(Number(id));
  });
}

/** Nothing for what JSON can't say: such a message is dropped. */
function jsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
