/**
 * Simulates a server that returns a filtered list of organisations page by page and records each
 * query in `asked`, even one that then fails.
 */
export interface Organ {
  id: number
  name: string
  address: string
  kind: string
}

/** A list of 500 organisations. Tests choose whether the server responds immediately, late, or not at all. */
export const organisationServer = {
  fail: false,
  delay: 0,
  asked: [] as { page: number; key: string; kind: string }[],
  async find(q: { page: number; size: number; filter: { key: string; kind: string } }) {
    const { key, kind } = q.filter
    organisationServer.asked.push({ page: q.page, key, kind })
    // Read before the wait, so a change that a test makes meanwhile affects only later requests.
    const { fail, delay } = organisationServer
    await new Promise((go) => setTimeout(go, delay))
    if (fail) return undefined
    const all = Array.from({ length: 500 }, (_, n): Organ => ({
      id: n + 1,
      name: `第${n + 1}安全生产培训中心`,
      address: '四川省成都市武侯区天府大道北段 1480 号高新孵化园 1 号楼',
      kind: n % 2 ? '复训' : '初训',
    })).filter((organ) => organ.name.includes(key) && (!kind || organ.kind === kind))
    // Pages count from 1: page 2 with size 20 gives rows 20 to 39. `total` counts all matches, not
    // just this page.
    return { rows: all.slice((q.page - 1) * q.size, q.page * q.size), total: all.length }
  },
}
