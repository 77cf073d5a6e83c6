/* Loads the latest weather warnings: the areas for the map, a summary, and a list by region or by hazard point. */
import type { StyleFunction } from 'ol/style/Style.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import type { Row } from '@/platform/types'
import type { RowsPage } from '../list/rows'
import type { createWebRequests } from '../web/requests'
import { toServerUrl } from '../web/settings'
import { PAGE_SIZE, type FilterValues } from './layers'

/** Results by region (a) or by hazard point (b). */
export type ForecastTab = 'a' | 'b'
export const FORECAST_TABS: [ForecastTab, string][] = [
  ['a', '行政区划预报结果'],
  ['b', '灾害点预报结果'],
]

interface LatestForecast {
  jsonPath?: string
  dto?: Row
}
export interface Forecast extends RowsPage {
  /** Areas to draw on the map. Missing if the forecast has no areas. */
  areas?: { url: string; style: StyleFunction }
  summary?: string
  /**
   * Day of the latest forecast, which the app has entered into the date filter; '' if the user has chosen a day or
   * there is no forecast.
   */
  autoFilledDay: string
}

const RESULTS: Record<ForecastTab, { counts: string; list: string }> = {
  a: {
    counts: '/api/TBL_QXYB_ADMINISTRATIVERESULT/GetAdministrativeResultStaticByLevel',
    list: '/api/TBL_QXYB_ADMINISTRATIVERESULT/GetAdministrativeResultList',
  },
  b: {
    counts: '/api/TBL_QXYB_DISASTERRESULT/GetDisasterResultStaticByLevel',
    list: '/api/TBL_QXYB_DISASTERRESULT/GetDisasterResultList',
  },
}

export function toWarningCountsText(tab: ForecastTab, counts: Row): string {
  const countOf = (level: number) => Number(counts[level]) || 0
  const total = Object.values(counts).reduce((sum: number, n) => sum + (Number(n) || 0), 0)
  const [unit, area] = tab === 'a' ? ['行政区域', '区域'] : ['灾害点', '']
  const levels = ['红色', '橙色', '黄色', '蓝色'].map((colour, i) => `${colour}预警${area}${countOf(i + 1)}个`)
  return `共查询${total}个${unit}，其中${levels.join('，')}。`
}

/**
 * Returns the colour of each warning level. The server sends the colours as JSON in the third part of the forecast's
 * description; the parts are separated by "_".
 */
export function parseWarningLevelColours(DESCRIPTION: unknown): Map<number, string> {
  try {
    const table = JSON.parse(String(DESCRIPTION).split('_')[2]!) as {
      levelValue: number
      selectedColor: { value: string }
    }[]
    return new Map(table.map(({ levelValue, selectedColor }) => [levelValue + 1, selectedColor.value]))
  } catch {
    return new Map()
  }
}

function areaStyle(DESCRIPTION: unknown): StyleFunction {
  const colours = parseWarningLevelColours(DESCRIPTION)
  const styles = new Map<number, Style>()
  return (feature) => {
    const level = parseInt(String(feature.get('CPValue') ?? ''), 10)
    const knownStyle = styles.get(level)
    if (knownStyle) return knownStyle
    const rgb = colours.get(level)
    const color = rgb ? `rgba(${rgb},0.6)` : 'rgba(255,255,255,0)'
    const style = new Style({ fill: new Fill({ color }), stroke: new Stroke({ color, width: 1 }) })
    styles.set(level, style)
    return style
  }
}

export function createWeatherWarningLoader({ getData, getPostData }: ReturnType<typeof createWebRequests>, user: Row) {
  let lastForecast: LatestForecast | undefined
  /**
   * Day of the latest forecast, which the app has entered into the date filter. While the filter shows this day, each
   * request for the first page asks for the latest forecast again.
   */
  let autoFilledDay = ''

  /**
   * Loads the forecast and one page of its rows. Also enters the day of the forecast into the date filter, which is
   * `timeStartSelected` of `filterValues`. If the forecast can't be loaded, uses the forecast that was loaded last.
   * `undefined`: there is no such forecast, or the rows could not be loaded.
   */
  return async function loadForecast(
    tab: ForecastTab,
    filterValues: FilterValues,
    page: number,
  ): Promise<Forecast | undefined> {
    const shownDay = filterValues.timeStartSelected ?? ''
    const requestedDay = page === 1 && shownDay === autoFilledDay ? '' : shownDay
    const query = new URLSearchParams({ distinct: user.xzqhcode ?? '', recordtime: requestedDay })
    const response = await getData<LatestForecast>(toServerUrl(`/api/TBL_QXYB_RESULT/GetLatesResult2?${query}`))
    if (response.ok) lastForecast = response.result ?? {}
    if (!lastForecast) return undefined
    const { jsonPath, dto } = lastForecast
    const result: Row = (jsonPath && dto) || {}
    // Enter the day of the forecast into the date filter, unless the user has chosen another day meanwhile.
    if (result.ALARMTIME && shownDay === filterValues.timeStartSelected) {
      filterValues.timeStartSelected = String(result.ALARMTIME).split(/[ T]/)[0]!
      if (page === 1) autoFilledDay = requestedDay ? '' : filterValues.timeStartSelected
    }

    const filter = { resultId: result.GUID, level: filterValues.level }
    const { counts, list } = RESULTS[tab]
    const countsResponse = await getData<Row>(toServerUrl(`${counts}?queryJson=`), filter)
    const reply = await getPostData<{ rows?: Row[]; records?: number }>(toServerUrl(list), {
      page,
      queryJson: JSON.stringify(filter),
      records: 0,
      rows: PAGE_SIZE,
      sidx: 'LEVEL',
      sord: 'desc',
      total: 0,
    })
    if (!reply || !Array.isArray(reply.rows)) return undefined
    return {
      rows: reply.rows,
      total: Number(reply.records) || 0,
      autoFilledDay,
      ...(jsonPath && { areas: { url: toServerUrl(`/${jsonPath}`), style: areaStyle(result.DESCRIPTION) } }),
      ...(countsResponse.ok && countsResponse.result && { summary: toWarningCountsText(tab, countsResponse.result) }),
    }
  }
}
