import type { Emits, Off, Veto } from "./contract/events.ts";

/** The listeners of something that raises events. */
export class Emitter<Events extends { [Name in keyof Events]: (...args: never[]) => unknown }>
  implements Emits<Events>
{
  readonly #listeners = new Map<keyof Events, Set<{ call: Events[keyof Events] }>>();

  on<Name extends keyof Events>(event: Name, listener: Events[Name]): Off {
    // An entry for each call: a function that listens twice is told twice, and each `Off` ends its own.
    const entry = { call: listener };
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  /** Tells every listener, in the order in which they came. True when one of them prevents what is announced. */
  emit<Name extends keyof Events>(event: Name, ...args: Parameters<Events[Name]>): Veto {
    const listeners = this.#listeners.get(event);
    let prevented = false;
    for (const entry of [...(listeners ?? [])]) {
      if (listeners?.has(entry) && entry.call(...args) === true) prevented = true;
    }
    return prevented;
  }
}
