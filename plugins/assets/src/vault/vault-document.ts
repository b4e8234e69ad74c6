import type { ZavirariVadUziru } from "./zavirari-vad-uziru.ts";

/**
 * One kind of document in the vault, by its name. `parse` raises for anything that the document may not hold. It looks
 * at each one before it is stored and after it was read, so that what is stored can be read again.
 */
export class VaultDocument<Document, Stored = Document> {
  readonly #vault: ZavirariVadUziru;
  readonly #name: string;
  readonly #parse: (stored: unknown) => Document;

  constructor(vault: ZavirariVadUziru, name: string, parse: (stored: unknown) => Document) {
    this.#vault = vault;
    this.#name = name;
    this.#parse = parse;
  }

  /** Null where nothing was ever written, which is revision 0, or where it was cleared. */
  read(account: string): { revision: number; document: Document | null } {
    const { revision, document } = this.#vault.readDocument(account, this.#name);
    return { revision, document: document === null ? null : this.#parse(document) };
  }

  /** `revision` is the one that was read; the document then has the next. */
  write(account: string, revision: number, document: Stored): void {
    this.#parse(document);
    this.#vault.writeDocument(account, this.#name, revision, document);
  }
}
