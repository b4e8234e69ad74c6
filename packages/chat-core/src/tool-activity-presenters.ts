export type ToolActivityState = "running" | "completed" | "failed" | "interrupted";

/** An agent's call of a tool. Its names and values come from engines: they can be anything. */
export interface ToolActivityBlock {
  readonly kind: string;
  readonly namespace: string | null;
  readonly name: string;
  readonly id: string;
  readonly callId?: string | undefined;
  readonly input: unknown;
  /** A text, a JSON value or a list of content items. */
  readonly output: unknown;
  readonly errorMessage: string | null;
  readonly durationMs: number | null;
  /** What the call is to be named, instead of its tool's name. */
  readonly actionName?: string | undefined;
  readonly appResourceUri: string | null;
}

/** The row that a conversation shows for a call. */
export interface ToolActivityPresentation {
  /** A call that has ended may still stand for work that goes on. */
  readonly state: ToolActivityState;
  readonly grouping: "standalone" | "groupable";
  readonly icon: "agent" | "wrench" | "browser" | "terminal" | "read" | "search" | "patch";
  readonly summary: string;
  readonly detail: string | null;
  readonly canExpand: boolean;
  readonly durationMs: number | null;
  /** Calls with the same key are one activity. */
  readonly summaryKey: string;
  readonly continuesLiveActivityBetweenCalls: boolean;
  readonly summaryOnlyInConversationGroup: boolean;
}

export interface ToolActivityPresenter {
  readonly name: string;
  /** The higher is asked first. */
  readonly priority: number;
  matches(block: ToolActivityBlock): boolean;
  /** Null when the call is to get no row. */
  present(block: ToolActivityBlock, state: ToolActivityState): ToolActivityPresentation | null;
}

export interface ToolActivityClaim {
  readonly claimed: boolean;
  readonly presentation: ToolActivityPresentation | null;
}

interface Entry {
  readonly presenter: ToolActivityPresenter;
  readonly priority: number;
}

/** Knows how each tool call is shown, and tells views when that may have changed. */
export class ToolActivityPresenterRegistry {
  /** Replaced and never changed, so that whoever walks it sees one list to the end. */
  #entries: readonly Entry[] = [];
  readonly #listeners = new Set<() => void>();
  #version = 0;

  /** Presenters of one priority are asked in the order of their registration. Returns what removes this one again. */
  register(presenter: ToolActivityPresenter): () => void {
    const entry = { presenter, priority: presenter.priority };
    this.#entries = [...this.#entries, entry].sort((left, right) => right.priority - left.priority);
    this.publish();
    return () => {
      if (!this.#entries.includes(entry)) return;
      this.#entries = this.#entries.filter((other) => other !== entry);
      this.publish();
    };
  }

  // Views hand these two on without their registry.
  readonly getSnapshot = (): number => this.#version;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  };

  publish(): void {
    this.#version += 1;
    for (const listener of [...this.#listeners]) listener();
  }

  /** The first row that a presenter gives for the call. */
  resolve(block: ToolActivityBlock, state: ToolActivityState): ToolActivityPresentation | null {
    for (const { presenter } of this.#entries) {
      const presentation = presenter.matches(block) ? presenter.present(block, state) : null;
      if (presentation !== null) return presentation;
    }
    return null;
  }

  /** What the first presenter that knows the call makes of it. A claimed call without a row isn't shown at all. */
  claim(block: ToolActivityBlock, state: ToolActivityState): ToolActivityClaim {
    const owner = this.#entries.find(({ presenter }) => presenter.matches(block));
    return { claimed: owner !== undefined, presentation: owner?.presenter.present(block, state) ?? null };
  }
}
