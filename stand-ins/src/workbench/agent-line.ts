/// <reference lib="dom" />

import type { BrowserContextResult, BrowserInspectResult } from "@quillmoor/browser-cdp/observe";
import type { AutomationMethod } from "@quillmoor/browser-cdp/requests";
import type { BrowserAutomationReply, DesktopBridge } from "./desktop-bridge.ts";
import { element } from "./element.ts";
import { setText } from "./message-log.ts";
import type { Texts } from "./texts.ts";

type Send = <Value>(method: AutomationMethod, input: object) => Promise<Value>;

/** What each operation makes of the line that the person has written, and what its answer says. */
const OPERATIONS: { readonly [Method in AutomationMethod]: (send: Send, line: string) => Promise<string | undefined> } =
  {
    readContext: async (send) => {
      const { title, content } = await send<BrowserContextResult>("readContext", {});
      return `${title}\n${content}`;
    },
    inspect: async (send) => {
      const { elements } = await send<BrowserInspectResult>("inspect", {});
      return elements.map(({ role, name, value = "" }) => `${role} "${name}" ${value}`).join("\n");
    },
    click: async (send, line) => send("click", await find(send, line)),
    fill: async (send, line) => {
      const [name = "", ...value] = line.split("=");
      return send("fill", { ...(await find(send, name.trim())), value: value.join("=").trim() });
    },
    press: (send, line) => send("press", { key: line }),
    scroll: (send, line) => send("scroll", { x: 0, y: Number(line) }),
    wait: (send, line) => send("wait", { text: line, timeoutMs: 10_000 }),
  };

/** Lets the person do in a page what agents can do there. */
export class AgentLine {
  readonly #browser: DesktopBridge["browser"];
  readonly #guest: () => HTMLElement | undefined;
  readonly #method = element<HTMLSelectElement>("method");
  readonly #line = element<HTMLInputElement>("line");
  readonly #reply = element("reply");
  #texts: Texts;

  constructor(browser: DesktopBridge["browser"], texts: Texts, guest: () => HTMLElement | undefined) {
    this.#browser = browser;
    this.#texts = texts;
    this.#guest = guest;
    for (const method of Object.keys(OPERATIONS)) this.#method.add(new Option("", method));
    this.#method.addEventListener("change", () => this.speak(this.#texts));
    this.#line.form!.addEventListener("submit", async (event) => {
      event.preventDefault();
      this.#reply.textContent = "…";
      try {
        this.#reply.textContent = (await this.#act()) ?? this.#texts.done;
      } catch (error) {
        this.#reply.textContent = (error as Error).message;
      }
    });
  }

  speak(texts: Texts): void {
    this.#texts = texts;
    this.#method.ariaLabel = texts.agentDoes;
    for (const option of this.#method.options) setText(option, texts.operations[option.value as AutomationMethod]);
    this.#line.ariaLabel = texts.whereAndWhat;
    this.#line.placeholder = texts.whatToWrite[this.#method.value as AutomationMethod];
    // Some operations need no words.
    this.#line.disabled = this.#line.placeholder === "";
    setText(element("act"), texts.letAgentAct);
  }

  async #act(): Promise<string | undefined> {
    const guest = this.#guest();
    const id = Number(guest?.getAttribute("guest-id"));
    // Agents may only act where the person is.
    guest?.focus();
    const { lease } = this.#valueOf<{ lease: string }>(await this.#browser.connectAutomation(id));
    const send: Send = async (method, input) =>
      this.#valueOf(await this.#browser.invokeAutomation(id, lease, crypto.randomUUID(), method, input));
    try {
      return await OPERATIONS[this.#method.value as AutomationMethod](send, this.#line.value.trim());
    } finally {
      await this.#browser.releaseAutomation(id, lease);
    }
  }

  #valueOf<Value>(reply: BrowserAutomationReply): Value {
    if (reply.ok) return reply.value as Value;
    const { message, outcome } = reply.error;
    throw new Error(outcome === "unknown" ? `${message}. ${this.#texts.mayHaveChanged}` : message);
  }
}

async function find(send: Send, name: string): Promise<{ ref: string; expectedRevision: number }> {
  const { elements, revision } = await send<BrowserInspectResult>("inspect", {});
  const found = elements.find((candidate) => candidate.name === name);
  return { ref: found?.ref ?? name, expectedRevision: revision };
}
