import type { EventEmitter } from "node:events";
import { createConnection, type Socket } from "node:net";
import * as dbus from "@homebridge/dbus-native";

const METHOD_CALL = 1;
const METHOD_RETURN = 2;
const ERROR = 3;
const SIGNAL = 4;
const NO_REPLY_EXPECTED = 1;

const BUS = { destination: "org.freedesktop.DBus", path: "/org/freedesktop/DBus", interface: "org.freedesktop.DBus" };
const PROPERTIES = "org.freedesktop.DBus.Properties";

/** What the library reads and writes. */
interface Message {
  type: number;
  flags?: number;
  serial: number;
  replySerial?: number;
  sender?: string;
  destination?: string;
  path?: string;
  interface?: string;
  member?: string;
  errorName?: string;
  signature?: string;
  body?: unknown[];
}

interface Connection extends EventEmitter {
  message(message: Message): void;
}

/** One interface of an object that somebody offers on the bus. */
export interface Remote {
  destination: string;
  path: string;
  interface: string;
}

/** Results, or a value in a variant, behind their signature. */
export type Typed = [signature: string, ...values: unknown[]];

/** One interface of an object of ours. */
interface Offered {
  methods: Record<string, (...args: never[]) => Typed>;
  properties(): Record<string, Typed>;
}

/** A connection of our own to the bus of the person's session. All that we offer and hold there ends with it. */
export class SessionBus {
  readonly #socket: Socket;
  readonly #connection: Connection;
  readonly #calls = new Map<number, { resolve(results: unknown[]): void; reject(error: Error): void }>();
  readonly #offered = new Map<string, Offered>();
  readonly #owned = new Map<string, (present: boolean) => void>();
  readonly #gone = Promise.withResolvers<void>();
  #lastSerial = 0;
  #closed = false;

  /** Fails when there is no bus. The deadline ends the connection, whatever is under way. */
  static async connect(deadline?: AbortSignal): Promise<SessionBus> {
    const bus = new SessionBus(createConnection(busPath()));
    deadline?.addEventListener("abort", () => bus.close());
    await bus.call(BUS, "Hello");
    return bus;
  }

  private constructor(socket: Socket) {
    this.#socket = socket;
    const native = dbus as unknown as { createConnection(options: { stream: Socket }): Connection };
    this.#connection = native.createConnection({ stream: socket });
    this.#connection.on("message", (message: Message) => this.#receive(message));
    this.#connection.on("error", (error: Error) => this.#end(error));
    socket.on("close", () => this.#end(new Error("The session bus has closed the connection")));
  }

  /** Done when the connection is gone, whoever has ended it. */
  get ended(): Promise<void> {
    return this.#gone.promise;
  }

  call(remote: Remote, member: string, signature = "", ...body: unknown[]): Promise<unknown[]> {
    return new Promise((resolve, reject) => {
      if (this.#closed) throw new Error("The connection to the session bus is closed");
      // Only who waits for an answer keeps the program alive.
      this.#socket.ref();
      this.#calls.set(this.#send({ type: METHOD_CALL, ...remote, member }, signature, body), { resolve, reject });
    });
  }

  async requestName(name: string): Promise<void> {
    await this.call(BUS, "RequestName", "su", name, 0);
  }

  /** Tells when the name gets an owner, another one, or none. */
  async onOwnerChange(name: string, listener: (present: boolean) => void): Promise<void> {
    this.#owned.set(name, listener);
    const rule = `type='signal',sender='${BUS.destination}',member='NameOwnerChanged',arg0='${name}'`;
    await this.call(BUS, "AddMatch", "s", rule);
  }

  offer(path: string, iface: string, offered: Offered): void {
    this.#offered.set(`${path} ${iface}`, offered);
  }

  /** Tells those who watch an object of ours. */
  signal(path: string, iface: string, member: string, signature = "", ...body: unknown[]): void {
    if (!this.#closed) this.#send({ type: SIGNAL, path, interface: iface, member }, signature, body);
  }

  close(): void {
    this.#end(new Error("The connection to the session bus is closed"));
    this.#socket.destroy();
  }

  #send(message: Omit<Message, "serial">, signature: string, body: unknown[]): number {
    const serial = ++this.#lastSerial;
    this.#connection.message({ ...message, serial, ...(signature === "" ? {} : { signature, body }) });
    return serial;
  }

  #receive(message: Message): void {
    const { type, replySerial = 0, body = [] } = message;
    if (type === METHOD_CALL) this.#answer(message);
    else if (type === SIGNAL) this.#hear(message);
    else if (type === METHOD_RETURN) this.#settle(replySerial)?.resolve(body);
    else this.#settle(replySerial)?.reject(new Error(`${message.errorName}: ${body[0] ?? ""}`));
  }

  #settle(serial: number) {
    const call = this.#calls.get(serial);
    this.#calls.delete(serial);
    if (this.#calls.size === 0) this.#socket.unref();
    return call;
  }

  #hear({ sender, member, body = [] }: Message): void {
    // Anybody may send us a signal of this name.
    if (sender !== BUS.destination || member !== "NameOwnerChanged") return;
    const [name, , owner] = body as string[];
    this.#owned.get(name!)?.(owner !== "");
  }

  #answer(message: Message): void {
    const reply = { replySerial: message.serial, destination: message.sender! };
    const silent = ((message.flags ?? 0) & NO_REPLY_EXPECTED) !== 0;
    try {
      const [signature, ...results] = this.#perform(message);
      if (!silent) this.#send({ type: METHOD_RETURN, ...reply }, signature, results);
    } catch (error) {
      const errorName = "org.freedesktop.DBus.Error.Failed";
      if (!silent) this.#send({ type: ERROR, ...reply, errorName }, "s", [(error as Error).message]);
    }
  }

  #perform({ path, interface: iface, member = "", body = [] }: Message): Typed {
    const offered = this.#offered.get(`${path} ${iface === PROPERTIES ? body[0] : iface}`);
    if (offered === undefined) throw new Error(`There is no ${iface} at ${path}`);
    if (iface === PROPERTIES) return readProperties(offered.properties(), member, body[1]);
    if (!Object.hasOwn(offered.methods, member)) throw new Error(`${iface} has no method ${member}`);
    return offered.methods[member]!(...(body as never[]));
  }

  #end(reason: Error): void {
    this.#closed = true;
    this.#gone.resolve();
    for (const { reject } of this.#calls.values()) reject(reason);
    this.#calls.clear();
  }
}

/** What a variant that came from the bus holds, however many are around it. */
export function unwrap(value: unknown): unknown {
  // The library gives a variant as its parsed signature and a list of the one value.
  const isVariant = Array.isArray(value) && typeof value[0]?.[0]?.type === "string";
  return isVariant ? unwrap(value[1][0]) : value;
}

function readProperties(properties: Record<string, Typed>, member: string, name: unknown): Typed {
  if (member === "GetAll") return ["a{sv}", Object.entries(properties)];
  if (member !== "Get" || !Object.hasOwn(properties, String(name))) throw new Error(`Can't ${member} ${name}`);
  return ["v", properties[String(name)]];
}

/** Where the bus listens: "unix:path=/run/user/1000/bus,guid=…", perhaps among others. */
function busPath(): string {
  const { DBUS_SESSION_BUS_ADDRESS: named, XDG_RUNTIME_DIR: directory } = process.env;
  if (named === undefined && directory === undefined) throw new Error("There is no session bus");
  const addresses = named ?? `unix:path=${directory}/bus`;
  for (const address of addresses.split(";")) {
    const [, kind, path] = /^unix:(?:.*,)?(path|abstract)=([^,]+)/.exec(address) ?? [];
    if (path !== undefined) return (kind === "abstract" ? "\0" : "") + decodeURIComponent(path);
  }
  throw new Error(`The session bus has no address that is known here: ${addresses}`);
}
