/* Records that explain why a hazard point was added or written off: risk surveys, write-offs, quick reports, and the
   relations between these records and the point. */
import { hazardKinds } from '../kinds'
import { hazardResult, requireHazardUser } from '../reply'
import {
  worksWriteOffFields,
  quickReportFields,
  relocationWriteOffFields,
  riskSurveyFields,
  writeOffFields,
} from '../seed/records'
import type { Rec, Store } from '../store'
import type { Family } from '../types'

const pick = (from: Rec, fields: string[]): Rec => Object.fromEntries(fields.map((field) => [field, from[field]]))

/**
 * Adds demo records for the first hazard point of each kind: a risk survey if the kind has one, three write-offs with
 * their relations, and a quick report. The keys are texts such as "risk-landslip".
 */
function seed(store: Store): void {
  for (const { name, code, table } of hazardKinds) {
    const point = store.rows(`DCXM_${table}`)[0]
    if (!point) continue
    const key = (what: string) => `${what}-${table.toLowerCase()}`
    const place = pick(point, ['UNIFIEDCODE', 'OUTDOORCODE', 'LOCATION', 'LONGITUDE', 'LATITUDE'])
    const size = pick(point, ['DISASTERLEVEL', 'DANGERLEVEL', 'THREATENPEOPLE', 'THREATENASSETS'])
    const written = { YSJD: point.LONGITUDE, YSWD: point.LATITUDE }

    if (riskSurveyFields[table])
      store.rows(`FXDC_${table}`).push({
        ...riskSurveyFields[table],
        ...place,
        ...size,
        ...written,
        GUID: key('risk'),
        DISASTERUNITNAME: point.DISASTERUNITNAME,
        TOWN: point.TOWNNAME,
        // Remove the endings 村 (village) and 组 (group), because the pages add them.
        VILLAGE: point.VILLAGE.replace(/村$/, ''),
        TEAM: point.TEAM.replace(/组$/, ''),
      })

    for (const [what, reason] of Object.entries({
      relocation: relocationWriteOffFields,
      works: worksWriteOffFields,
      survey: { ...relocationWriteOffFields, ...worksWriteOffFields, ZRZTQK: '责任主体明确', ZHDXZ: '坡体稳定' },
    })) {
      store.rows('ZHRELATION').push({
        ...place,
        ...size,
        GUID: key(`relation-${what}`),
        F_OBJECTID: key(what),
        DISASTERNAME: point.DISASTERUNITNAME,
        DISASTERTYPE: name,
        SCALELEVEL: 'D',
      })
      store.rows('XIAOHAO').push({
        ...writeOffFields,
        ...reason,
        ...place,
        GUID: key(`writeoff-${what}`),
        DCXM_GUID: key(what),
        DISASTERNAME: point.DISASTERUNITNAME,
        DISASTERTYPE: code,
      })
    }

    store.rows('QUICKREPORT').push({
      ...quickReportFields,
      ...place,
      ...size,
      ...written,
      GUID: key('report'),
      DISASTERNAME: point.DISASTERUNITNAME,
      DISASTERTYPE: code,
      VILLAGE: point.VILLAGE,
      TEAM: point.TEAM,
    })
  }
}

const sources: Family = (server) => {
  server.seed(seed)

  const writeOffs = () => server.store.rows('XIAOHAO')
  server.on('GET', '/api/TBL_XIAOHAOApi/GetEntityByCode', (call) => {
    requireHazardUser(call)
    const { UNIFIEDCODE, DCXM_GUID } = JSON.parse(call.query('queryJson') || '{}') as Rec
    const found = writeOffs().filter((r) => r.DCXM_GUID === DCXM_GUID)
    return hazardResult(found.find((r) => !UNIFIEDCODE || r.UNIFIEDCODE === UNIFIEDCODE) ?? null)
  })
  server.on('GET', '/api/TBL_DCXM_HAZARDBASICINFOApi/getHXEntity', (call) => {
    requireHazardUser(call)
    return hazardResult(writeOffs().find((r) => r.DCXM_GUID === call.query('keyValue')) ?? null)
  })
}

export default sources
