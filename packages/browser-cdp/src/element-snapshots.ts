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

  /** The texts of the rows in which others of the same role and name stood. */
  otherRows(revision: number, { metadata: { role, name, row } }: ElementReference): string[] {
    return [...(this.#kept.get(revision)?.values() ?? [])]
      .filter(({ metadata }) => metadata.role === role && metadata.name === name && metadata.row.text !== row.text)
      .map(({ metadata }) => metadata.row.text);
  }

  clear(): void {
    this.#kept.clear();
  }
}
