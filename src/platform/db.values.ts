import type { Statement } from './types'

/** Converts a value so that SQLite can bind it and the worker can receive it: objects become JSON text. */
const bindable = (v: unknown): unknown =>
  v === undefined || v === null ? null : v instanceof Uint8Array || typeof v !== 'object' ? v : JSON.stringify(v)

export const toBindable = ({ sql, values }: Statement): Statement =>
  values?.length ? { sql, values: Array.from(values, bindable) } : { sql }
