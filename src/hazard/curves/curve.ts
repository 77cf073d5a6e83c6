/* Readings as curves: each value under its own time, and a gap where there is none. */
import type { EChartsCoreOption } from 'echarts/core'
import { noNumber } from '@/components/form/doubts'
import { timeText } from '@/core/dates'
import type { Row } from '@/platform/types'

export interface Series {
  name: string
  color: string
  data: (number | null)[]
  column?: true
}
export interface Curve {
  categories: string[]
  series: Series[]
  /** Otherwise the chart chooses them. */
  bounds?: [min: number, max: number]
}
/** What a series says where it is touched; nothing: it is silent there. */
export type Words = (time: string, series: string, value: number | null) => string | undefined

const ORANGE = '#FF7E01'
const GREEN = '#1DBFA5'
const LIGHT = '#55ff7f'

/** Type of a sensor by its two digits: what it measures, and in which unit. */
const SENSORS: Record<string, [label: string, unit: string]> = {
  '01': ['雨量', 'mm/h'],
  '02': ['水位', 'm'],
  '03': ['水温', '℃'],
  '04': ['土地压力', 'KPa'],
  '05': ['表面位移', 'mm'],
  '06': ['固定倾斜', 'mm'],
  '07': ['GPS', 'mm'],
  '08': ['活动位移', 'mm'],
  '09': ['气温', '℃'],
  '10': ['泥位', 'm'],
  '11': ['孔隙水压力', 'KPa'],
  '12': ['含水量', '%'],
  '13': ['渗透压', 'Pa'],
  '14': ['TDR变形', 'mm'],
  '15': ['流速', 'm/h'],
  '16': ['次声', '频率/Hz'],
  '17': ['裂缝', 'mm'],
  '18': ['泉水流量', 'm/h'],
  '19': ['视频', ''],
  '30': ['加速度', 'mg'],
}

/** 0 is a reading; nothing and an empty text are none. */
export function reading(...found: unknown[]): number | null {
  const value = found.find((v) => v !== undefined && v !== null && v !== '')
  const number = Number(value)
  return value === undefined || Number.isNaN(number) ? null : number
}

/** Said of a reading that was written and is none. */
export const noReading = noNumber('曲线上不会显示')

/** Over every series; a flat curve gets room around it. */
export function boundsOf(series: Series[]): Curve['bounds'] {
  const values = series.flatMap(({ data }) => data.filter((value) => value !== null))
  if (!values.length) return undefined
  const [min, max] = [Math.min(...values), Math.max(...values)]
  if (min < max) return [min, max]
  return min === 0 ? [0, 1] : [min - 1, max + 1]
}

export const rainCurve = (list: Row[]): Curve => ({
  categories: list.map(({ TimeInter }) => String(TimeInter ?? '')),
  series: [
    { name: '单日雨量值', color: LIGHT, data: list.map(({ Value }) => reading(Value)), column: true },
    { name: '雨量累计值', color: ORANGE, data: list.map(({ Total }) => reading(Total)) },
  ],
})

/** Curves of a sensor. `other`: what a type is called that is not in the table. */
export function sensorCurve(type: string, list: Row[], other = ''): Curve {
  const points = list.filter(({ time }) => time)
  const [label, unit] = SENSORS[type] ?? [other, '']
  const line = (name: string, color: string, value: (p: Row) => number | null): Series => ({
    name,
    color,
    data: points.map(value),
  })
  const all =
    type === '07'
      ? [
          line('X', ORANGE, (p) => reading(p.X, p.value)),
          line('Y', GREEN, (p) => reading(p.Y)),
          line('Z', LIGHT, (p) => reading(p.Z)),
        ]
      : [
          line(unit ? `${label}(${unit})` : label, ORANGE, (p) =>
            reading(type === '30' ? p.max : undefined, p.value, p.X),
          ),
        ]
  const series = all.filter(({ data }) => data.some((value) => value !== null))
  const categories = points.map(({ time }) => (timeText(time) || String(time)).slice(0, 16))
  return { categories, series, bounds: boundsOf(series) }
}

/** The latest values of a rain station. */
export function latestRain(list: Row[]): Curve {
  const latest = list.slice(-8)
  const monthAndDay = ({ COLLECTIONTIME }: Row) => /\d+[-/](\d+)[-/](\d+)/.exec(String(COLLECTIONTIME ?? ''))
  const series = [{ name: '雨量', color: ORANGE, data: latest.map(({ RAINFALLVALUE }) => reading(RAINFALLVALUE)) }]
  return {
    categories: latest.map((row) => monthAndDay(row)?.slice(1).join('/') ?? ''),
    series,
    bounds: boundsOf(series),
  }
}

/** More than this many are moved under the finger, half of them in view. */
const CROWD = 100
const LABELS = 3

const words: Words = (time, series, value) => (value === null ? undefined : `${time} ${series}:${value}`)
interface Drawing {
  decimals?: number
  /** So many times are in view at first; two fingers bring more. */
  inView?: number
  words?: Words
}

/** Height of the names over the curves, on the narrowest phone. */
function legendHeight(names: string[]): number {
  let [rows, used] = [1, 0]
  for (const name of names) {
    const width = 40 + [...name].reduce((sum, letter) => sum + (letter > '\u2000' ? 11 : 7), 0)
    if (used && used + width > 260) [rows, used] = [rows + 1, 0]
    used += width
  }
  return 15 + 21 * rows
}

/** What the charting library draws. */
export function drawing(
  { categories, series, bounds }: Curve,
  { decimals = 2, inView: few, words: say = words }: Drawing = {},
): EChartsCoreOption {
  const moves = categories.length > (few ?? CROWD)
  const inView = moves ? (few ?? categories.length / 2) : categories.length
  const window = few ? { startValue: 0, endValue: few - 1 } : { start: 0, end: 50, zoomLock: true }
  const [min, max] = bounds ?? []
  return {
    backgroundColor: '#fff',
    textStyle: { fontSize: 11 },
    legend: {},
    grid: { top: legendHeight(series.map(({ name }) => name)), right: 24, bottom: moves ? 68 : 44, left: 52 },
    tooltip: {
      trigger: 'axis',
      // An element, since names come from the server and a text would be read as markup.
      formatter(touched: { name: string; seriesName: string; value: number | null }[]) {
        const words = document.createElement('div')
        words.style.whiteSpace = 'pre-line'
        words.textContent = touched
          .flatMap(
            ({ name, seriesName, value }) => say(name, seriesName, typeof value === 'number' ? value : null) ?? [],
          )
          .join('\n')
        return words
      },
    },
    xAxis: {
      type: 'category',
      data: categories,
      splitLine: { show: false },
      axisLine: { onZero: false },
      axisLabel: {
        fontSize: 11,
        hideOverlap: true,
        interval: Math.max(0, Math.ceil(inView / LABELS) - 1),
        // The hour under its day.
        formatter: (name: string) => name.replace(' ', '\n'),
      },
    },
    yAxis: {
      type: 'value',
      min,
      max,
      splitNumber: 5,
      interval: bounds && (max! - min!) / 5,
      axisLabel: { fontSize: 11, formatter: (value: number) => value.toFixed(decimals) },
      splitLine: { lineStyle: { type: [15, 15], color: '#CCCCCC' } },
    },
    dataZoom: moves
      ? [
          { type: 'inside', ...window },
          { type: 'slider', ...window, height: 18, bottom: 6, showDetail: false },
        ]
      : [],
    series: series.map(({ name, color, data, column }) => ({
      ...{ name, color, data },
      ...(column ? { type: 'bar', barWidth: 20 } : { type: 'line', symbolSize: 4, showAllSymbol: true }),
    })),
  }
}
