import type { Page, Row } from '@/platform/types'

/** The page on which the ranges of a point are drawn; `source`: the record that they belong to. */
export const openRanges = (page: Pick<Page, 'push'>, row: Row, source: string = row.UNIFIEDCODE) =>
  page.push('pages/application/dataCollection/setRange', {
    sjly: source,
    UNIFIEDCODE: row.UNIFIEDCODE,
    LATITUDE: row.LATITUDE,
    LONGITUDE: row.LONGITUDE,
    origin: row.SJLY,
    DISASTERNAME: row.DISASTERNAME,
    type: row.DISASTERTYPE,
  })
