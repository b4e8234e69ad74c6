/*
 * Lends out an owner's database through wrappers that can be switched off without closing the
 * connection. One `Loan` is shared by the lent database and the statements prepared through it.
 * Preparing, executing, opening a transaction and running a statement each check the loan before
 * the call goes on to the owner, so closing it once also stops statements that a borrower still
 * holds.
 */
import type { SqlChange, SqlDatabase, SqlStatement, SqlValue } from "./contract.ts";

/** A loan of an owner's database: closing it ends the loan and leaves the connection alone. */
export interface SqlDatabaseLease {
  readonly database: SqlDatabase;
  close(): void;
}

export function scopedSqlDatabase(owner: SqlDatabase, label = "SQL repository"): SqlDatabaseLease {
  const loan = new Loan(label);
  return { database: new LentDatabase(owner, loan), close: () => loan.close() };
}

class Loan {
  readonly #label: string;
  #closed = false;

  constructor(label: string) {
    this.#label = label;
  }

  close(): void {
    // Nothing resets the flag, so a second close changes nothing and a new loan needs another
    // `scopedSqlDatabase` call.
    this.#closed = true;
  }

  assertOpen(): void {
    if (this.#closed) throw new Error(`${this.#label} is closed`);
  }
}

class LentDatabase implements SqlDatabase {
  readonly #owner: SqlDatabase;
  readonly #loan: Loan;

  constructor(owner: SqlDatabase, loan: Loan) {
    this.#owner = owner;
    this.#loan = loan;
  }

  prepare<Row>(sql: string): SqlStatement<Row> {
    this.#loan.assertOpen();
    return new LentStatement(this.#owner.prepare<Row>(sql), this.#loan);
  }

  exec(sql: string): void {
    this.#loan.assertOpen();
    this.#owner.exec(sql);
  }

  transaction<Result>(action: () => Result): Result {
    this.#loan.assertOpen();
    return this.#owner.transaction(action);
  }

  /**
   * Answers without checking the loan: `writeTransaction` reads this while it handles an error,
   * and raising here would replace that error.
   */
  get inTransaction(): boolean {
    return this.#owner.inTransaction;
  }
}

class LentStatement<Row> implements SqlStatement<Row> {
  readonly #statement: SqlStatement<Row>;
  readonly #loan: Loan;

  constructor(statement: SqlStatement<Row>, loan: Loan) {
    this.#statement = statement;
    this.#loan = loan;
  }

  get(...parameters: SqlValue[]): Row | undefined {
    this.#loan.assertOpen();
    return this.#statement.get(...parameters);
  }

  all(...parameters: SqlValue[]): Row[] {
    this.#loan.assertOpen();
    return this.#statement.all(...parameters);
  }

  iterate(...parameters: SqlValue[]): IterableIterator<Row> {
    this.#loan.assertOpen();
    return this.#statement.iterate(...parameters);
  }

  run(...parameters: SqlValue[]): SqlChange {
    this.#loan.assertOpen();
    return this.#statement.run(...parameters);
  }
}
