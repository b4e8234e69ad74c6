/** What is used of the package, which brings no types. */
declare module "x11" {
  type Done<Reply> = (error: Error | null, reply: Reply) => void;

  /** Another program asks for what is selected. */
  interface SelectionRequest {
    type: number;
    name: "SelectionRequest";
    time: number;
    requestor: number;
    selection: number;
    target: number;
    property: number;
  }

  /** With the second one, something was selected elsewhere. */
  type SelectionEvent = SelectionRequest | { name: "SelectionClear" };

  interface Client {
    /** It closes with the server, also when that is killed and says nothing more. */
    readonly stream: import("node:stream").Duplex;
    readonly atoms: Record<"ATOM" | "PRIMARY" | "WINDOW" | "WM_CLASS" | "WM_TRANSIENT_FOR", number>;
    on(event: "error", listener: (error: Error) => void): void;
    on(event: "event", listener: (event: { name: string; wid: number; atom?: number; parent?: number }) => void): void;
    on(event: "event", listener: (event: SelectionEvent) => void): void;
    AllocID(): number;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    /** Replaces the property, or adds to it. */
    ChangeProperty(
      mode: 0 | 2,
      window: number,
      name: number,
      type: number,
      bits: 8 | 32,
      data: Buffer | number[],
    ): void;
    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void;
    GetInputFocus(done: Done<{ focus: number }>): void;
    GetGeometry(window: number, done: Done<{ xPos: number; yPos: number }>): void;
    GetProperty(
      deleted: 0,
      window: number,
      name: number,
      type: 0,
      offset: 0,
      length: number,
      done: Done<{ data: Buffer }>,
    ): void;
    /** To the window manager, about a window. */
    SendClientMessage(root: number, window: number, type: number, bits: 32, data: number[]): void;
    SetSelectionOwner(window: number, selection: number): void;
    GetSelectionOwner(selection: number, done: Done<number>): void;
    SendEvent(
      window: number,
      propagate: 0,
      eventMask: 0,
      event:
        | (Omit<SelectionRequest, "type" | "name"> & { name: "SelectionNotify" })
        | { name: "FocusIn" | "FocusOut"; wid: number; detail: number; mode: number },
    ): void;
    terminate(): void;
  }

  interface Display {
    readonly client: Client;
    readonly screen: readonly { readonly root: number }[];
  }

  const x11: {
    createClient(options: { display: string; disableBigRequests: true; shm: false }, done: Done<Display>): Client;
    readonly eventMask: Record<"SubstructureNotify" | "StructureNotify" | "PropertyChange", number>;
  };
  export default x11;
  export type { Client, Display, SelectionEvent, SelectionRequest };
}
