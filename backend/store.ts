/* Stores the records of the stand-in in memory, by table. */

// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Rec = Record<string, any>

export class Store {
  private tables = new Map<string, Rec[]>()

  clear(): void {
    this.tables.clear()
  }

  rows(table: string): Rec[] {
    let rows = this.tables.get(table)
    if (!rows) this.tables.set(table, (rows = []))
    return rows
  }

  /** Returns the records of all tables in one list. */
  everything(): Rec[] {
    return [...this.tables.values()].flat()
  }

  find(table: string, key: string, value: unknown): Rec | undefined {
    return this.rows(table).find((r) => String(r[key] ?? '') === String(value ?? ''))
  }

  /** Updates the record that has the same value in the field `key`, or adds a new record. */
  put(table: string, key: string, rec: Rec): Rec {
    const old = this.find(table, key, rec[key])
    if (old) return Object.assign(old, rec)
    this.rows(table).push(rec)
    return rec
  }

  drop(table: string, key: string, value: unknown): number {
    const rows = this.rows(table)
    const remaining = rows.filter((r) => String(r[key] ?? '') !== String(value ?? ''))
    this.tables.set(table, remaining)
    return rows.length - remaining.length
  }
}
