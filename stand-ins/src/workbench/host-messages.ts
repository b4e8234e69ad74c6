// What the daemon and the workbench page say to each other. The desktop passes it on as it is.

/** The host whose agents run on this machine. */
export const LOCAL_HOST = "local";

export interface HostStatusMessage {
  readonly type: "host/status";
  readonly hostId: string;
  readonly status: {
    readonly state: "ready";
    /** The bot that the page shows a conversation with. */
    readonly botId: string;
    readonly botName: string;
  };
}

/** Both ways: from the page a request, to the page its answer, or a notice without an id. */
export interface HostFrameMessage {
  readonly type: "host/frame";
  readonly hostId: string;
  /** The JSON text of a `HostRequest`, a `HostAnswer` or a `HostNotice`. */
  readonly frame: string;
}

export interface HostRequest {
  readonly id: number;
  readonly method: string;
  readonly params: unknown;
}

export interface HostAnswer {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

export interface HostNotice {
  readonly method: "turn/started" | "turn/completed";
  readonly params: { readonly threadId: string; readonly turnId: string };
}
