/* Responses for components of local web pages: administrative divisions, the next number for the code of a new hazard
   point, and the list of projects. */
import { hazardResult, requireHazardUser } from '../reply'
import type { Family } from '../types'
import { findDivisionsBelow } from './regions'

interface Node {
  code: string
  name: string
  children?: Node[]
}
const below = (code: string, levels: number): Node[] =>
  findDivisionsBelow(code).map(({ code, name }) => ({
    code,
    name,
    ...(levels > 1 && { children: below(code, levels - 1) }),
  }))

let tree: Node[] | undefined

const webPages: Family = (server) => {
  // In a deployment these are static files next to the local web pages.
  server.on('GET', '/hybrid/html/js/directive/outnumber/json/:file', ({ param }) => {
    const key = param.file!.replace(/\.json$/, '')
    if (key === 'district' || key === 'custom') return { json: (tree ??= below('0', 3)) }
    const towns = /^\d{6}$/.test(key) ? below(key, 1) : []
    return towns.length ? { json: towns } : { status: 404, json: null }
  })

  server.on('GET', '/api/TBL_HAZARDBASICINFOApi/GetMaxCode', (c) => {
    requireHazardUser(c)
    const start = c.query('xzqh')
    const serials = server.store
      .rows('HAZARDBASICINFO')
      .filter(({ UNIFIEDCODE }) => start && String(UNIFIEDCODE).startsWith(start))
      .map(({ UNIFIEDCODE }) => Number(String(UNIFIEDCODE).slice(8)) || 0)
    return hazardResult(String(Math.max(0, ...serials) + 1))
  })

  server.on('GET', '/api/JYGC_PROJECTBASEINFOApi/GetListJson', (c) => {
    requireHazardUser(c)
    const { txt_Keyword = '' } = JSON.parse(c.query('queryJson') || '{}')
    const found = server.store.rows('PROJECT').filter(({ name }) => String(name).includes(txt_Keyword))
    return hazardResult(
      found.map(({ id, name, type }) => ({
        PROJECTID: id,
        PROJECTNAME: name,
        PROJECTTYPE: type,
        TIMECREATED: '2024-01-08 09:00:00',
        USERCREATED: '管理员',
        TIMEMODIFIED: '2024-03-02 15:30:00',
        USERMODIFIED: '管理员',
      })),
    )
  })
}

export default webPages
