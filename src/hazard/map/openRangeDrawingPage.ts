import type { Page, Row } from '@/platform/types'

/** Opens the page where the user draws the ranges of a point. `recordKey`: the record that the ranges belong to. */
export const openRangeDrawingPage = (page: Pick<Page, 'push'>, row: Row, recordKey: string = row.UNIFIEDCODE) =>
  page.push('pages/application/dataCollection/setRange', {
    sjly: recordKey,
    GUID: row.GUID,
    UNIFIEDCODE: row.UNIFIEDCODE,
    LATITUDE: row.LATITUDE,
    LONGITUDE: row.LONGITUDE,
    origin: row.SJLY,
    DISASTERNAME: row.DISASTERNAME,
    type: row.DISASTERTYPE,
  })
