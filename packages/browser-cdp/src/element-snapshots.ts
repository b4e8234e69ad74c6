import type { AutomationWorld } from "./frames.ts";
import type { SeenElement } from "./page/rows.ts";

/** An element as an agent saw it. */
export interface ElementReference {
  world: AutomationWorld;
  backendNodeId: number;
  metadata: SeenElement;
}

const KEPT = 8;

/** The elements of the newest inspections, by what agents call them. */
export class ElementSnapshots {
  /** Of the latest inspection, even if that failed. */
  revision = 0;
  readonly #kept = new Map<number, ReadonlyMap<string, ElementReference>>();

  keep(revision: number, references: ReadonlyMap<string, ElementReference>): void {
    this.#kept.set(revision, references);
    for (const oldest of this.#kept.keys()) if (this.#kept.size > KEPT) this.#kept.delete(oldest);
  }

  find(revision: number, ref: string): ElementReference | undefined {
    return this.#kept.get(revision)?.get(ref);
  }

  /** What the other rows said in which elements of the same role and name stood. */
  otherRows(revision: number, { metadata }: ElementReference): number[][] {
    return [...(this.#kept.get(revision)?.values() ?? [])]
      .map((reference) => reference.metadata)
      .filter((other) => other !== metadata && other.role === metadata.role && other.name === metadata.name)
      .map(({ row }) => row.says);
  }

  clear(): void {
    this.#kept.clear();
  }
}
