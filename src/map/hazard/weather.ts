/* Loads the latest weather warnings: the areas for the map, a summary, and a list by region or by hazard point. */
import type { StyleFunction } from 'ol/style/Style.js'
import Fill from 'ol/style/Fill.js'
import Stroke from 'ol/style/Stroke.js'
import Style from 'ol/style/Style.js'
import type { Row } from '@/platform/types'
import type { RowsPage } from '../list/rows'
import type { createWebRequests } from '../web/requests'
import { toServerUrl } from '../web/settings'
import { PAGE_SIZE } from './layers'

/** Results by region (a) or by hazard point (b). */
export type ForecastTab = 'a' | 'b'
export const FORECAST_TABS: [ForecastTab, string][] = [
  ['a', '行政区划预报结果'],
  ['b', '灾害点预报结果'],
]

interface ForecastResponse {
  /** Path of a file with the areas of the forecast. */
  jsonPath?: string
  dto?: Row
}
export interface Forecast {
  /** Record key. `undefined`: the server has no forecast for this day. */
  key?: string
  /** Day of the forecast, such as "2024-07-16". */
  day?: string
  /** Areas to draw on the map. Missing if the forecast has no areas. */
  areas?: { url: string; style: StyleFunction }
}
export interface ForecastRows extends RowsPage {
  /** How many warnings of each level the forecast has. */
  summary?: string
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

function toForecast({ jsonPath, dto }: ForecastResponse): Forecast {
  if (!jsonPath) return {}
  const { GUID, ALARMTIME, DESCRIPTION }: Row = dto ?? {}
  return {
    key: GUID,
    day: ALARMTIME ? String(ALARMTIME).split(/[ T]/)[0] : undefined,
    areas: { url: toServerUrl(`/${jsonPath}`), style: areaStyle(DESCRIPTION) },
  }
}

export function createWeatherWarningLoader({ getData, getPostData }: ReturnType<typeof createWebRequests>, user: Row) {
  let lastResponse: ForecastResponse | undefined
  return {
    /**
     * Loads the forecast of a day, or the latest forecast if `day` is ''. If it can't be loaded, returns the forecast
     * that was loaded last. `undefined`: there is no such forecast.
     */
    async loadForecast(day: string): Promise<Forecast | undefined> {
      const query = new URLSearchParams({ distinct: user.xzqhcode ?? '', recordtime: day })
      const response = await getData<ForecastResponse>(toServerUrl(`/api/TBL_QXYB_RESULT/GetLatesResult2?${query}`))
      if (response.ok) lastResponse = response.result ?? {}
      return lastResponse && toForecast(lastResponse)
    },

    /** Loads one page of a forecast's rows. `undefined`: the rows could not be loaded. */
    async loadRows(
      tab: ForecastTab,
      { key }: Forecast,
      level: string | undefined,
      page: number,
    ): Promise<ForecastRows | undefined> {
      const filter = { resultId: key, level }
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
        summary:
          countsResponse.ok && countsResponse.result ? toWarningCountsText(tab, countsResponse.result) : undefined,
      }
    },
  }
}
