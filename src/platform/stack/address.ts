import type { Query } from '../types'

/** Values as text: records and lists become JSON, absent ones are left out. */
export function toQuery(given: object = {}): Query {
  const query: Record<string, string> = {}
  for (const [key, value] of Object.entries(given)) {
    if (value === undefined || value === null) continue
    query[key] = typeof value === 'object' ? JSON.stringify(value) : String(value)
  }
  return query
}

const decode = (text: string) => {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // a bare % that was never encoded
  }
}

/** The route and the query of an address. A plus sign stays one. */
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
