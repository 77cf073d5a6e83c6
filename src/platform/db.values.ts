import type { Statement } from './types'

/** A value that SQLite can bind and that can be sent to the worker: objects become JSON text. */
const bindable = (v: unknown): unknown =>
  v === undefined || v === null ? null : v instanceof Uint8Array || typeof v !== 'object' ? v : JSON.stringify(v)

export const toBindable = ({ sql, values }: Statement): Statement =>
  values?.length ? { sql, values: Array.from(values, bindable) } : { sql }
