import { promisify } from "node:util";
import type { Client, SelectionEvent, SelectionRequest } from "x11";
import { XScreen } from "./x-screen.ts";

/** No command of X11 can be much longer. */
const PIECE_LENGTH = 200_000;

/** What the person has selected last, in whatever program. When a middle click pastes it, X11 asks that program for the text. */
export class PrimarySelection {
  #text = "";
  #owner: Promise<{ client: Client; window: number } | null> | null = null;

  /** From now on it is this text, until something else is selected anywhere. */
  async take(text: string): Promise<void> {
    this.#text = text;
    this.#owner ??= this.#open();
    const owner = await this.#owner;
    owner?.client.SetSelectionOwner(owner.window, owner.client.atoms.PRIMARY);
  }

  async end(): Promise<void> {
    (await this.#owner)?.client.terminate();
  }

  async #open(): Promise<{ client: Client; window: number } | null> {
    const screen = await XScreen.open();
    if (screen === null) return null;
    const { client, root } = screen;
    const names = ["TARGETS", "UTF8_STRING", "text/plain;charset=utf-8"];
    const formats = await Promise.all(names.map((name) => promisify(client.InternAtom).call(client, false, name)));
    client.on("event", (event: SelectionEvent) => {
      if (event.name === "SelectionRequest") this.#answer(client, event, formats);
    });
    // The person may go on at the screen of another session.
    client.stream.on("close", () => {
      this.#owner = null;
    });
    const window = client.AllocID();
    client.CreateWindow(window, root, 0, 0, 1, 1);
    return { client, window };
  }

  /** The first of the formats is their list. */
  #answer(client: Client, { type: _, ...request }: SelectionRequest, formats: number[]): void {
    const { requestor, property, target } = request;
    const isKnown = formats.includes(target);
    if (target === formats[0]) {
      client.ChangeProperty(REPLACE, requestor, property, client.atoms.ATOM, 32, formats);
    } else if (isKnown) {
      const text = Buffer.from(this.#text);
      for (let start = 0; start === 0 || start < text.length; start += PIECE_LENGTH) {
        const piece = text.subarray(start, start + PIECE_LENGTH);
        client.ChangeProperty(start === 0 ? REPLACE : APPEND, requestor, property, target, 8, piece);
      }
    }
    const answer = { ...request, name: "SelectionNotify", property: isKnown ? property : 0 } as const;
    client.SendEvent(requestor, 0, 0, answer);
  }
}

const REPLACE = 0;
const APPEND = 2;
