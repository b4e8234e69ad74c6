import type { SqlDatabase } from "@quillmoor/sql/contract";
import { notify, subscribe } from "./listeners.ts";

type AuthorityListener = () => void;

/** The notifiers of this thread by the database that their stores share. */
const groups = new WeakMap<SqlDatabase, Set<AuthorityChanges>>();

/**
 * Announces that something an access decision depends on has changed. A listener hears every store over the
 * same database, whichever it subscribed to; it is told nothing but to read again.
 */
export class AuthorityChanges {
  readonly #group: Set<AuthorityChanges>;
  readonly #listeners = new Set<AuthorityListener>();

  constructor(database: SqlDatabase) {
    this.#group = groups.get(database) ?? new Set();
    groups.set(database, this.#group);
    this.#group.add(this);
  }

  /** Valid detached from its instance, so that a store can hand it out. */
  readonly subscribe = (listener: AuthorityListener): (() => void) => subscribe(this.#listeners, listener);

  emit(): void {
    // One set over all stores: whoever listens at several of them is called once.
    notify(new Set([...this.#group].flatMap((changes) => [...changes.#listeners])), []);
  }

  /** Everyone hears it once more before this store's own listeners are dropped. */
  close(): void {
    this.emit();
    this.#listeners.clear();
    this.#group.delete(this);
  }
}
