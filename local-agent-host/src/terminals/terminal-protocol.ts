// What the terminal owner and its local peers say to each other: JSON frames, one on a line.

export const TERMINAL_OWNER_PROTOCOL = 1;

export interface TerminalOwnerProbeFrame {
  readonly type: "probe";
  readonly protocol: typeof TERMINAL_OWNER_PROTOCOL;
  /** Needed only by an owner that has one. */
  readonly token?: string;
}

export interface TerminalOwnerAttachFrame extends Omit<TerminalOwnerProbeFrame, "type"> {
  readonly type: "attach";
  /** The public key of whoever seals environments for this connection's terminals. */
  readonly environmentIssuer?: string;
}

export interface TerminalOwnerHealthyFrame {
  readonly type: "healthy";
  readonly protocol: typeof TERMINAL_OWNER_PROTOCOL;
}

export interface TerminalOwnerIncompatibleFrame {
  readonly type: "incompatible";
}

export interface TerminalOwnerAttachedFrame {
  readonly type: "attached";
  readonly protocol: typeof TERMINAL_OWNER_PROTOCOL;
  readonly pid: number;
  readonly terminalAdmission: 1;
  /** Present when terminals of this connection start with a sealed environment. */
  readonly environmentLaunch?: 1;
}

export interface TerminalOwnerRequest {
  readonly id: number;
  readonly method: string;
  readonly identity: ProcessIdentity;
  readonly params?: unknown;
}

/** Without `error` it is a success, also when it has no result. */
export type TerminalOwnerReply =
  | { readonly id: number; readonly result?: unknown }
  | { readonly id: number; readonly error: "capacity" | "unavailable" };

export type TerminalOwnerEvent =
  | { readonly method: "process/outputDelta"; readonly params: ProcessOutputDelta }
  | { readonly method: "process/exited"; readonly params: ProcessExit };

/** Whom a request speaks for. The owner trusts its peers and takes it as they state it. */
export interface ProcessIdentity {
  /** The key under which terminals are counted. */
  readonly quotaOwner: string;
  /** A request sees only the sessions of its own owner. */
  readonly owner?: string;
  readonly scope?: ProcessScope;
  /** The whole environment of a new process. */
  readonly env?: Readonly<Record<string, string>>;
  /** Set by the owner's own preparation only. */
  readonly cwd?: string;
  readonly lifecycleAuthority?: boolean;
  readonly launch?: unknown;
}

/** Where a session belongs. An empty thread or project stands for none. */
export interface ProcessScope {
  readonly account?: string | null;
  readonly hostId?: string | null;
  readonly threadId?: string | null;
  readonly projectId?: string | null;
}

export interface ProcessSpawnParams {
  readonly processHandle: string;
  readonly tty: true;
  readonly command: readonly string[];
  readonly size: TerminalSize;
  readonly cwd?: string | null;
  readonly resourceOwnerId?: string | null;
  readonly threadId?: string;
  readonly projectId?: string;
  /** Read only where the identity is prepared from it. */
  readonly env?: Readonly<Record<string, string | null>> | null;
}

export interface TerminalSize {
  readonly cols: number;
  readonly rows: number;
}

export interface ProcessOutputDelta {
  readonly processHandle: string;
  /** 1 for a session's first piece. */
  readonly sequence: number;
  readonly stream: "stdout";
  readonly deltaBase64: string;
}

interface ProcessExit {
  readonly processHandle: string;
  readonly exitCode: number;
}

export interface ProcessContext {
  readonly resourceOwnerId: string | null;
  readonly threadId: string | null;
  readonly projectId: string | null;
  readonly cwd: string;
  readonly shell: string;
}

export interface ProcessSummary {
  readonly context: ProcessContext;
  readonly processHandle: string;
  readonly phase: "running" | "exited";
  readonly exitCode: number | null;
  /** The cursor to pass next time: the last piece's sequence, or 0. */
  readonly nextSequence: number;
  /** Whether pieces after the cursor are lost already. */
  readonly truncated: boolean;
}

export interface ProcessSnapshot extends ProcessSummary {
  readonly output: readonly ProcessOutputDelta[];
}
