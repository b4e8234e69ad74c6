/// <reference lib="dom" />

import { onDesktop, tellDesktop } from "./line.ts";
import { CALL_EVENT, DESKTOP_EVENT } from "./page-events.ts";
import { firstWord } from "./pieces.ts";

/** Carries what the bridge script and the desktop say to each other, and keeps the page's ports. */
export function listenToPage(): void {
  const ports = new Map<number, MessagePort>();
  let lastPort = 0;

  const keep = (port: MessagePort): number => {
    const id = ++lastPort;
    ports.set(id, port);
    // This starts the port: one that isn't started never learns that the other end has closed.
    port.onmessage = ({ data }) => {
      const text = jsonText(data);
      if (text !== undefined) tellDesktop("message", `${id} ${text}`);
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
