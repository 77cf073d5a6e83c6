import type { Statement } from './types'

/** The app and the database worker both use this text. */
export const DOWNLOAD_FAILED_TEXT = '基础数据下载失败，请检查网络后重试。'

/** Converts a value so that SQLite can bind it and the worker can receive it: objects become JSON text. */
const bindable = (v: unknown): unknown =>
  v === undefined || v === null ? null : v instanceof Uint8Array || typeof v !== 'object' ? v : JSON.stringify(v)

export const toBindable = ({ sql, values }: Statement): Statement =>
  values?.length ? { sql, values: Array.from(values, bindable) } : { sql }
