/// <reference lib="dom" />
// Gives the bridge script its `desktop`. Runs in the page's own world, before the page's code.
import { parse, stringify } from "devalue";
import type { Off } from "../../contract/events.ts";
import type { PageSide } from "../../contract/page-side.ts";
import { ASK_PATH, CALL_EVENT, DESKTOP_EVENT } from "../page-world/page-events.ts";

declare function runBridgeScript(desktop: PageSide): void;

type FromDesktop = ["result", id: number, value: unknown] | ["failure" | "event", key: number | string, value: unknown];

if (self === top) runBridgeScript(pageSide());

function pageSide(): PageSide {
  const open = new Map<number, PromiseWithResolvers<unknown>>();
  const listeners = new Map<string, Set<{ call(value: unknown): void }>>();
  let lastId = 0;

  const tell = (message: unknown[], ports: MessagePort[] = []) =>
    dispatchEvent(new MessageEvent(CALL_EVENT, { data: stringify(message), ports }));

  addEventListener(DESKTOP_EVENT, (event) => {
    const [kind, key, value] = parse((event as MessageEvent<string>).data) as FromDesktop;
    if (kind === "event") {
      for (const listener of [...(listeners.get(key as string) ?? [])]) listener.call(value);
      return;
    }
    const call = open.get(key as number);
    open.delete(key as number);
    if (kind === "result") call?.resolve(value);
    else call?.reject(new Error(value as string));
  });

  return {
    async invoke(channel, ...args) {
      const id = ++lastId;
      const call = Promise.withResolvers<unknown>();
      tell(["invoke", id, channel, args]);
      open.set(id, call);
      return call.promise;
    },
    post(channel, value, ports) {
      tell(["post", channel, value], ports);
    },
    ask(channel) {
      const request = new XMLHttpRequest();
      request.open("GET", ASK_PATH + encodeURIComponent(channel), false);
      request.send();
      if (request.status !== 200) throw new Error(request.responseText);
      return parse(request.responseText);
    },
    on(channel, listener): Off {
      const entry = { call: listener };
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(entry));
      return () => void all.delete(entry);
    },
  };
}
