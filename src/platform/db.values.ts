import type { Statement } from './types'

/** Values that SQLite binds and that may cross to the worker: no reactive records, no nested ones. */
const bindable = (v: unknown): unknown =>
  v === undefined || v === null ? null : v instanceof Uint8Array || typeof v !== 'object' ? v : JSON.stringify(v)

export const plain = ({ sql, values }: Statement): Statement =>
  values?.length ? { sql, values: Array.from(values, bindable) } : { sql }
