import { hazardToken } from './hazardToken'
import type { Division, DivisionSource } from '@/common/types'
import { isTownCode } from '@/core/regionCodes'
import { database } from '@/platform/db'
import { offerToWorkOfflineIfUseful } from './network'
import { type HazardArea, regionCodeApi, type TrainingRegion } from './regionCodeApi'
import { session } from './session'

/** Administrative divisions as the training back-end lists them. */
export const trainingDivisions: DivisionSource = {
  async children(of) {
    const reply = await regionCodeApi.GetAllByParentCodes(session.trainingCredentials(), { parentCode: of || '00' })
    return reply?.success
      ? (reply.data ?? []).map((raw: TrainingRegion) => ({ id: raw.id, code: raw.value, name: raw.title, raw }))
      : undefined
  },
}

const hazardDivision = (raw: HazardArea): Division => ({
  id: raw.F_AreaCode,
  code: raw.F_AreaId ?? raw.F_AreaCode,
  name: raw.F_AreaName,
  isTown: isTownCode(raw.F_AreaCode),
  raw,
})

const serverDivisions: DivisionSource = {
  async children(of) {
    const reply = await regionCodeApi.GetAllByParentCodes(hazardToken(), [of || '0'])
    return reply?.Success ? (reply.Result ?? []).map(hazardDivision) : undefined
  },
}

/**
 * Administrative divisions from the phone database. The id of a division is used as its code, because the phone
 * database finds the children of a division by this id.
 */
export const localDivisions: DivisionSource = {
  async children(of) {
    const condition = of ? 'F_PARENTID = ?' : "length(F_AREACODE) = 6 and substr(F_AREACODE, 3) = '0000'"
    const read = await database.run({
      sql: `select * from lr_base_area where ${condition} order by F_AREACODE`,
      values: of ? [of] : [],
    })
    if (!read.ok) return undefined
    return read.rows.map((row) =>
      hazardDivision({ ...row, F_AreaId: row.F_AREAID, F_AreaCode: row.F_AREAID, F_AreaName: row.F_AREANAME }),
    )
  },
}

/**
 * Administrative divisions for the hazard side: from the server, or from the phone database when the user works
 * offline. If the server does not respond while a page is open that works offline, the app offers to work offline.
 */
export const hazardDivisions: DivisionSource = {
  async children(of, signal) {
    const found = session.mode === 'online' && (await serverDivisions.children(of, signal))
    if (found || signal.aborted) return found || undefined
    return (await offerToWorkOfflineIfUseful()) ? localDivisions.children(of, signal) : undefined
  },
}
