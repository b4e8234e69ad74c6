/** What is used of the package, which brings no types. */
declare module "x11" {
  type Done<Reply> = (error: Error | null, reply: Reply) => void;

  interface Client {
    readonly atoms: Record<"WINDOW" | "WM_CLASS" | "WM_TRANSIENT_FOR", number>;
    on(event: "error", listener: (error: Error) => void): void;
    on(event: "event", listener: (event: { name: string; wid: number; atom?: number; parent?: number }) => void): void;
    AllocID(): number;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, data: Buffer): void;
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
  export type { Client, Display };
}
