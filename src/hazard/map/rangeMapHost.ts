/* What the range map asks the app for: whether the app is offline, and what the phone has of the ranges. */
import { hazardToken } from '@/common/script/hazardToken'
import { offerToWorkOffline } from '@/common/script/network'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { RangeHostFunctions } from '@/core/ranges'
import type { Row } from '@/platform/types'
import { updateLocalRanges } from '../offline/localCopies'
import { copyRangesToPhone } from '../offline/copyToPhone'
import { findPendingRanges, type DrawnRange } from '../offline/drawnRanges'
import { compareWithNewPoint } from '../offline/samePoint'

/** The record for which the ranges are drawn, and its hazard point. */
export interface RangeSource {
  Code?: string
  rowData: Row
  LONGITUDE?: string
  LATITUDE?: string
}

/** Each function reads `source` when the map calls it, because the position of the point may be loaded later. */
export const createRangeMapHost = (source: Readonly<RangeSource>): RangeHostFunctions => ({
  isOffline: () => session.mode === 'offline',
  compareWithNewPoint: () =>
    compareWithNewPoint({ ...source.rowData, LONGITUDE: source.LONGITUDE, LATITUDE: source.LATITUDE }),
  async isPending({ SPATIALNAME }) {
    const { Code = '', rowData } = source
    const pendingRanges = await findPendingRanges(rowData.UNIFIEDCODE)
    return pendingRanges.some((range) => range.SPATIALNAME === SPATIALNAME && range.SJLYID === Code && range.isOwn)
  },
  async findPendingOfOthers() {
    const { Code = '', rowData } = source
    const pendingRanges = await findPendingRanges(rowData.UNIFIEDCODE)
    const isOfOther = (range: DrawnRange) => range.SJLYID !== Code && range.downloadedFor !== Code
    return pendingRanges.filter(isOfOther).map((range) => range.SPATIALID)
  },
  async continueOffline() {
    if (await offerToWorkOffline()) return true
    // The call for the ranges may have failed because the session has expired. In that case, the following call makes
    // the app open the sign-in page. The drawing is kept.
    await user.WorkProgressCount(hazardToken())
    return false
  },
  saveOnPhone: copyRangesToPhone,
  updateLocalCopy: updateLocalRanges,
})
