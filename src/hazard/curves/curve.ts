/* Converts sensor readings to curves. A missing value becomes a gap in the curve. */
import type { EChartsCoreOption } from 'echarts/core'
import { createNumberWarning } from '@/components/form/inputWarnings'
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
  /** Limits of the value axis. `undefined`: the chart chooses them. */
  limits?: [min: number, max: number]
}
/** Returns the tooltip text for a value of a series; `undefined`: the tooltip doesn't mention the series. */
export type FormatTooltip = (time: string, series: string, value: number | null) => string | undefined

const ORANGE = '#FF7E01'
const GREEN = '#1DBFA5'
const LIGHT = '#55ff7f'

/** The measured quantity and its unit for each type of sensor. The keys are the server's codes for the types. */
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

/**
 * Returns the first value that is not empty, as a number. 0 is not empty. `null`: all values are empty, or the first
 * value that is not empty isn't a number.
 */
export function firstNonEmptyAsNumber(...values: unknown[]): number | null {
  const value = values.find((v) => v !== undefined && v !== null && v !== '')
  const number = Number(value)
  return value === undefined || Number.isNaN(number) ? null : number
}

/** Warning for a typed reading that is not a number. */
export const readingNotNumberWarning = createNumberWarning('曲线上不会显示')

/** Returns limits of the value axis that include all values. If all values are equal, the axis extends beyond them. */
export function axisLimitsOf(series: Series[]): Curve['limits'] {
  const values = series.flatMap(({ data }) => data.filter((value) => value !== null))
  if (!values.length) return undefined
  // Don't pass all values to one call of `Math.min`: a year of readings can be too many arguments.
  const min = values.reduce((a, b) => Math.min(a, b))
  const max = values.reduce((a, b) => Math.max(a, b))
  if (min < max) return [min, max]
  return min === 0 ? [0, 1] : [min - 1, max + 1]
}

export const rainCurve = (list: Row[]): Curve => ({
  categories: list.map(({ TimeInter }) => String(TimeInter ?? '')),
  series: [
    { name: '单日雨量值', color: LIGHT, data: list.map(({ Value }) => firstNonEmptyAsNumber(Value)), column: true },
    { name: '雨量累计值', color: ORANGE, data: list.map(({ Total }) => firstNonEmptyAsNumber(Total)) },
  ],
})

/** Returns the curves of a sensor. `otherLabel`: label for a type that is not in `SENSORS`. */
export function sensorCurve(type: string, list: Row[], otherLabel = ''): Curve {
  const points = list.filter(({ time }) => time)
  const [label, unit] = SENSORS[type] ?? [otherLabel, '']
  const line = (name: string, color: string, value: (p: Row) => number | null): Series => ({
    name,
    color,
    data: points.map(value),
  })
  const lines =
    type === '07'
      ? [
          line('X', ORANGE, (p) => firstNonEmptyAsNumber(p.X, p.value)),
          line('Y', GREEN, (p) => firstNonEmptyAsNumber(p.Y)),
          line('Z', LIGHT, (p) => firstNonEmptyAsNumber(p.Z)),
        ]
      : [
          line(unit ? `${label}(${unit})` : label, ORANGE, (p) =>
            firstNonEmptyAsNumber(type === '30' ? p.max : undefined, p.value, p.X),
          ),
        ]
  const series = lines.filter(({ data }) => data.some((value) => value !== null))
  const categories = points.map(({ time }) => (timeText(time) || String(time)).slice(0, 16))
  return { categories, series, limits: axisLimitsOf(series) }
}

/** Returns the curve with the latest eight values of a rain station. */
export function latestRainCurve(list: Row[]): Curve {
  const latest = list.slice(-8)
  const monthAndDay = ({ COLLECTIONTIME }: Row) => /\d+[-/](\d+)[-/](\d+)/.exec(String(COLLECTIONTIME ?? ''))
  const series = [
    { name: '雨量', color: ORANGE, data: latest.map(({ RAINFALLVALUE }) => firstNonEmptyAsNumber(RAINFALLVALUE)) },
  ]
  return {
    categories: latest.map((row) => monthAndDay(row)?.slice(1).join('/') ?? ''),
    series,
    limits: axisLimitsOf(series),
  }
}

/**
 * If a curve has more values than this, the user can scroll it, and sees half of the values at a time. `inView`
 * replaces this limit.
 */
const MAX_VISIBLE = 100
const VISIBLE_LABELS = 3
/**
 * With more values than this, a curve has only the dots that it needs: phones take seconds to draw thousands of dots,
 * and draw them anew at each touch.
 */
const MAX_DOTS = 1500

const defaultText: FormatTooltip = (time, series, value) => (value === null ? undefined : `${time} ${series}:${value}`)
interface Drawing {
  decimals?: number
  /** Number of values that are visible at first: the newest ones. The user can zoom out. */
  inView?: number
  tooltipText?: FormatTooltip
}

/** Estimates the height of the legend above the curves on the narrowest phone. */
function legendHeight(names: string[]): number {
  let [rows, used] = [1, 0]
  for (const name of names) {
    const width = 40 + [...name].reduce((sum, letter) => sum + (letter > '\u2000' ? 11 : 7), 0)
    if (used && used + width > 260) [rows, used] = [rows + 1, 0]
    used += width
  }
  return 15 + 21 * rows
}

/**
 * Leaves out the dots of a line, except for the last `newest` values, and for values between two gaps: without a dot,
 * these would be invisible.
 */
const withFewDots = (data: Series['data'], newest: number) => ({
  symbol: 'none',
  data: data.map((value, at) => {
    const isAlone = (data[at - 1] ?? null) === null && (data[at + 1] ?? null) === null
    return value !== null && (isAlone || at >= data.length - newest) ? { value, symbol: 'emptyCircle' } : value
  }),
})

/** Converts a curve to options for the charting library. */
export function chartOptions(
  { categories, series, limits }: Curve,
  { decimals = 2, inView: fixedCount, tooltipText = defaultText }: Drawing = {},
): EChartsCoreOption {
  const isScrollable = categories.length > (fixedCount ?? MAX_VISIBLE)
  const visibleCount = isScrollable ? (fixedCount ?? categories.length / 2) : categories.length
  const visibleRange = fixedCount
    ? { startValue: categories.length - fixedCount, endValue: categories.length - 1 }
    : { start: 0, end: 50, zoomLock: true }
  const [min, max] = limits ?? []
  return {
    backgroundColor: '#fff',
    textStyle: { fontSize: 11 },
    legend: {},
    grid: { top: legendHeight(series.map(({ name }) => name)), right: 24, bottom: isScrollable ? 68 : 44, left: 52 },
    tooltip: {
      trigger: 'axis',
      // Return an element, not a text: the library treats a text as HTML, and the names come from the server.
      formatter(touched: { name: string; seriesName: string; value: number | null }[]) {
        const element = document.createElement('div')
        element.style.whiteSpace = 'pre-line'
        element.textContent = touched
          .flatMap(
            ({ name, seriesName, value }) =>
              tooltipText(name, seriesName, typeof value === 'number' ? value : null) ?? [],
          )
          .join('\n')
        return element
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
        interval: Math.max(0, Math.ceil(visibleCount / VISIBLE_LABELS) - 1),
        // Show the hour below the date, because both together are too wide for one line.
        formatter: (name: string) => name.replace(' ', '\n'),
      },
    },
    yAxis: {
      type: 'value',
      min,
      max,
      splitNumber: 5,
      interval: limits && (max! - min!) / 5,
      axisLabel: { fontSize: 11, formatter: (value: number) => value.toFixed(decimals) },
      splitLine: { lineStyle: { type: [15, 15], color: '#CCCCCC' } },
    },
    dataZoom: isScrollable
      ? [
          { type: 'inside', ...visibleRange },
          { type: 'slider', ...visibleRange, height: 18, bottom: 6, showDetail: false },
        ]
      : [],
    series: series.map(({ name, color, data, column }) => ({
      ...{ name, color, data },
      ...(column ? { type: 'bar', barMaxWidth: 20 } : { type: 'line', symbolSize: 4, showAllSymbol: true }),
      ...(!column && categories.length * series.length > MAX_DOTS && withFewDots(data, fixedCount ?? 0)),
    })),
  }
}
