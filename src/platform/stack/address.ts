import type { Query } from '../types'

/** Query values as text: objects and lists become JSON; null and undefined are left out. */
export function toQueryObject(values: object = {}): Query {
  const query: Record<string, string> = {}
  for (const [key, value] of Object.entries(values)) {
    if (value === undefined || value === null) continue
    query[key] = typeof value === 'object' ? JSON.stringify(value) : String(value)
  }
  return query
}

const decode = (text: string) => {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // the text contains a bare % and was never encoded
  }
}

/** Splits an address into route and query. A plus sign is not read as a space. */
export function readAddress(url: string): { route: string; query: Query } {
  const mark = url.indexOf('?')
  const path = mark < 0 ? url : url.slice(0, mark)
  const query: Record<string, string> = {}
  for (const pair of mark < 0 ? [] : url.slice(mark + 1).split('&')) {
    const [key, ...rest] = pair.split('=')
    if (key) query[decode(key)] = decode(rest.join('='))
  }
  return { route: path.replace(/^\/+/, ''), query }
}
