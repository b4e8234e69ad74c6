import { type BrowserPermissionKind, isPermissionKind } from "./kinds.ts";

/** What the person has decided for good, by partition, site and permission. */
type PermissionDecisions = Readonly<Record<string, unknown>>;

export interface PermissionDecisionStore {
  read(): PermissionDecisions;
  write(decisions: PermissionDecisions): void;
}

export interface PermissionPromptResult {
  readonly allow: boolean;
  readonly remember: boolean;
}

export interface AskingDocument {
  /** Aborted when the document is left: its questions go with it, and no late answer counts. */
  readonly left: AbortSignal;
  /** Whether it may ask the person, and not only for what they have decided before. */
  mayAsk(): boolean;
  /** The person has said no. Else it could ask without end, and they would never get to close its tab. */
  refuse(): void;
}

type PermissionPrompt = (
  origin: string,
  kind: BrowserPermissionKind,
  withdrawn: AbortSignal,
) => Promise<PermissionPromptResult>;

/** Decides what a site may do in one partition, and asks the person where nothing is decided yet. */
export class BrowserPermissionPolicy {
  readonly #store: PermissionDecisionStore;
  readonly #prompt: PermissionPrompt;
  /** The answers that the person still owes. */
  readonly #pending = new Map<string, Promise<boolean>>();
  /** Raised by each revocation: whatever was asked before it is refused. */
  #epoch = 0;

  constructor(store: PermissionDecisionStore, prompt: PermissionPrompt) {
    this.#store = store;
    this.#prompt = prompt;
  }

  check(partition: string, origin: string, kind: string): boolean {
    return isPermissionKind(kind) && this.#store.read()[decisionKey(partition, origin, kind)] === true;
  }

  async request(partition: string, origin: string, kind: string, document: AskingDocument): Promise<boolean> {
    if (!isPermissionKind(kind) || document.left.aborted) return false;
    const key = decisionKey(partition, origin, kind);
    const decided = this.#store.read()[key];
    if (decided !== undefined) return decided === true;
    const epoch = this.#epoch;
    const isCurrent = () => epoch === this.#epoch && !document.left.aborted;
    let answer = this.#pending.get(key);
    if (answer === undefined) {
      if (!document.mayAsk()) return false;
      answer = this.#prompt(origin, kind, document.left)
        .then((result) => isCurrent() && this.#settle(key, result, document))
        .finally(() => this.#pending.delete(key));
      this.#pending.set(key, answer);
    }
    return (await answer) && isCurrent();
  }

  revoke(partition: string, origin: string): void {
    this.#forget(partition, origin);
  }

  clearPartition(partition: string): void {
    this.#forget(partition);
  }

  #settle(key: string, { allow, remember }: PermissionPromptResult, document: AskingDocument): boolean {
    if (!allow) document.refuse();
    if (remember) this.#store.write({ ...this.#store.read(), [key]: allow });
    return allow;
  }

  #forget(...owner: string[]): void {
    this.#epoch++;
    const prefix = `${JSON.stringify(owner).slice(0, -1)},`;
    const kept = Object.entries(this.#store.read()).filter(([key]) => !key.startsWith(prefix));
    this.#store.write(Object.fromEntries(kept));
  }
}

function decisionKey(partition: string, origin: string, kind: BrowserPermissionKind): string {
  return JSON.stringify([partition, origin, kind]);
}
