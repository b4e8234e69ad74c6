import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { testEngine } from "@quillmoor/desktop-runtime/testing/test-engine";
import { readFileIfPresent } from "@quillmoor/private-files/private-files";

// Sits at the desktop in the place of a person: it sees what assistive technology sees, and its clicks count as a
// person's. The product has no door for it. The engine that the desktop finds on PATH opens one.

/** How long something may take to appear. */
const PATIENCE_MS = 60_000;
const LOOK_MS = 30;
/** A document that goes away takes its answers with it. */
const ANSWER_MS = 10_000;

/** What the system would open or ask outside the engine, which writes it down instead. */
const STUBS = ["xdg-open", "zenity"];

/**
 * A PATH on which the desktop finds an engine that can be driven, and no program that shows anything.
 * @param installed the engine, if not the tests' own: one that opens windows
 */
export async function drivenPath(directory: string, installed?: string): Promise<string> {
  const engine = installed ?? join(await testEngine(), "chromium");
  mkdirSync(directory, { recursive: true });
  const script = (name: string, line: string) =>
    writeFileSync(join(directory, name), `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  script("chromium", `exec "${engine}" --remote-debugging-port=0 "$@"`);
  for (const name of STUBS) script(name, `echo "$@" >> "${join(directory, name)}.log"`);
  return [directory, process.env.PATH].join(delimiter);
}

/** What a program outside the engine was asked to show, one call a line. */
export function shownOutside(directory: string, name: "xdg-open" | "zenity"): string[] {
  const log = readFileIfPresent(join(directory, `${name}.log`))?.toString() ?? "";
  return log.split("\n").slice(0, -1);
}

export class DrivenPage {
  /** The errors on the page's console, from its beginning. */
  readonly errors: string[] = [];
  readonly #socket: WebSocket;
  readonly #answers = new Map<number, (answer: Answer) => void>();
  #sessionId: string | undefined;
  #lastId = 0;

  /** Waits for a page of the engine that keeps its data in the directory. */
  static open(engineDirectory: string, url: RegExp): Promise<DrivenPage> {
    return until(`page at ${url} in ${engineDirectory}`, async () => {
      // Anew each time: the engine that was found may be on its way out.
      const socket = await connect(engineDirectory);
      if (!socket) return undefined;
      const page = new DrivenPage(socket);
      if (await page.#attach(url).catch(() => false)) return page;
      page.close();
      return undefined;
    });
  }

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.addEventListener("message", ({ data }) => {
      const { id, method, params, ...answer } = JSON.parse(data);
      if (id !== undefined) this.#settle(id, answer);
      else if (isError[method]?.(params)) this.errors.push(JSON.stringify(params));
    });
    socket.addEventListener("close", () => {
      const error = { message: "The engine has ended" };
      for (const id of this.#answers.keys()) this.#settle(id, { result: null, error });
    });
  }

  /** Waits for what has this role and name. */
  find(role: string, name?: string): Promise<DrivenElement> {
    return until(`${role} "${name ?? ""}"`, async () => {
      const { root } = await this.#send<{ root: { backendNodeId: number } }>("DOM.getDocument", { depth: 0 });
      const asked = { backendNodeId: root.backendNodeId, role, ...(name !== undefined && { accessibleName: name }) };
      const { nodes } = await this.#send<{ nodes: AccessibleNode[] }>("Accessibility.queryAXTree", asked);
      const backendNodeId = nodes.find((node) => !node.ignored)?.backendDOMNodeId;
      return backendNodeId === undefined ? undefined : { backendNodeId };
    });
  }

  async click(role: string, name?: string): Promise<void> {
    const element = await this.find(role, name);
    await this.#send("DOM.scrollIntoViewIfNeeded", element);
    const { quads } = await this.#send<{ quads: number[][] }>("DOM.getContentQuads", element);
    const [left = 0, top = 0, , , right = 0, bottom = 0] = quads[0] ?? [];
    const at = { x: (left + right) / 2, y: (top + bottom) / 2, button: "left", clickCount: 1, timestamp: soon() };
    for (const type of ["mousePressed", "mouseReleased"]) await this.#send("Input.dispatchMouseEvent", { ...at, type });
  }

  async focus(role: string, name?: string): Promise<void> {
    await this.#send("DOM.focus", { ...(await this.find(role, name)) });
  }

  /** Writes where the focus is. */
  async write(text: string): Promise<void> {
    await this.#send("Input.insertText", { text });
  }

  async pressEnter(): Promise<void> {
    const key = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13, text: "\r", timestamp: soon() };
    for (const type of ["keyDown", "keyUp"]) await this.#send("Input.dispatchKeyEvent", { ...key, type });
  }

  /** Runs in the page's own world, and waits for a promise. */
  async evaluate<Value>(expression: string, patience = PATIENCE_MS): Promise<Value> {
    const asked = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.#send<Evaluation<Value>>("Runtime.evaluate", asked, patience);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Waits until an expression holds in the page. */
  async holds(expression: string): Promise<void> {
    await until(expression, async () => (await this.evaluate<boolean>(expression, ANSWER_MS)) || undefined);
  }

  /** Ends the page's process. */
  crash(): void {
    this.#send("Page.crash").catch(() => {}); // Nobody is left to answer.
  }

  async setColourScheme(scheme: "light" | "dark"): Promise<void> {
    await this.#send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value: scheme }] });
  }

  /** An engine without a screen has small windows. */
  async setSize(width: number, height: number): Promise<void> {
    await this.#send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
  }

  /** A picture of the page, as PNG. */
  async picture(): Promise<Buffer> {
    const { data } = await this.#send<{ data: string }>("Page.captureScreenshot");
    return Buffer.from(data, "base64");
  }

  close(): void {
    this.#socket.close();
  }

  async #attach(url: RegExp): Promise<boolean> {
    const { targetInfos } = await this.#send<{ targetInfos: TargetInfo[] }>("Target.getTargets");
    const targetId = targetInfos.find((target) => target.type === "page" && url.test(target.url))?.targetId;
    if (targetId === undefined) return false;
    const attached = await this.#send<{ sessionId: string }>("Target.attachToTarget", { targetId, flatten: true });
    this.#sessionId = attached.sessionId;
    await Promise.all([this.#send("Runtime.enable"), this.#send("Log.enable")]);
    return true;
  }

  async #send<Result>(method: string, params: object = {}, patience = ANSWER_MS): Promise<Result> {
    const id = ++this.#lastId;
    const answered = new Promise<Answer>((resolve) => this.#answers.set(id, resolve));
    const timer = setTimeout(() => this.#settle(id, { result: null, error: { message: "No answer" } }), patience);
    this.#socket.send(JSON.stringify({ id, method, params, ...(this.#sessionId && { sessionId: this.#sessionId }) }));
    const { result, error } = await answered;
    clearTimeout(timer);
    if (error) throw new Error(`${method}: ${error.message}`);
    return result as Result;
  }

  #settle(id: number, answer: Answer): void {
    this.#answers.get(id)?.(answer);
    this.#answers.delete(id);
  }
}

/** When a person would do something about what has just appeared: the desktop's questions pass over who is faster. */
function soon(): number {
  return Date.now() / 1000 + 1;
}

/** The events of the engine that may tell of an error. */
const isError: Readonly<Record<string, (params: ConsoleEvent) => boolean>> = {
  "Runtime.exceptionThrown": () => true,
  "Runtime.consoleAPICalled": ({ type }) => type === "error",
  "Log.entryAdded": ({ entry }) => entry?.level === "error",
};

interface ConsoleEvent {
  readonly type?: string;
  readonly entry?: { readonly level: string };
}

interface DrivenElement {
  readonly backendNodeId: number;
}

interface Answer {
  readonly result: unknown;
  readonly error?: { readonly message: string };
}

interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
}

interface AccessibleNode {
  readonly ignored: boolean;
  readonly backendDOMNodeId?: number;
}

interface Evaluation<Value> {
  readonly result: { readonly value: Value };
  readonly exceptionDetails?: { readonly text: string; readonly exception?: { readonly description?: string } };
}

/** An engine writes down where it listens as soon as it does. */
async function connect(engineDirectory: string): Promise<WebSocket | undefined> {
  const found = readFileIfPresent(join(engineDirectory, "DevToolsActivePort"))?.toString();
  const [port, path] = found?.split("\n") ?? [];
  if (!port || !path) return undefined;
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`);
  return new Promise((resolve) => {
    socket.addEventListener("open", () => resolve(socket));
    // An engine from before has left the file behind.
    socket.addEventListener("error", () => resolve(undefined));
  });
}

/** Looks again and again, also after a failure: the page may be loading. */
async function until<Found>(what: string, look: () => Promise<Found | undefined>): Promise<Found> {
  const patience = AbortSignal.timeout(PATIENCE_MS);
  for (;;) {
    let cause: unknown;
    try {
      const found = await look();
      if (found !== undefined) return found;
    } catch (error) {
      cause = error;
    }
    if (patience.aborted) throw new Error(`There is no ${what}`, { cause });
    await pause(LOOK_MS);
  }
}
