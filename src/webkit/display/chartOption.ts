/* Builds the options of a bar, line or pie chart from one data record. */
import type { EChartsCoreOption } from 'echarts/core'
import { isObj } from '@/map/web/common'

export interface ChartRecord {
  /** Names of the series, shown in the legend of bar and line charts. */
  name: string[]
  /** Names of the categories, or of the pie's slices. */
  data: string[]
  /** One list of values for each series. A pie shows only the first list. */
  dataValue: number[][]
  color?: string[]
  title?: string
  titleX?: 'left' | 'center' | 'right'
  titleStyle?: object
  legend?: boolean
  /** If this field has any value, the bars are stacked. */
  top?: unknown
  iscurve?: boolean
  ValueUnit?: string
  XaxleRotate?: number
  /** Characters per line in the labels of the categories. */
  XaxleArrange?: number | string
  /** Approximate number of labels on the category axis. */
  XaxleInterval?: number
  YaxleBetween?: [unknown, unknown]
  /** Margins of the chart: an object with x (left), y (top), x2 (right) and y2 (bottom). */
  AxleGrid?: unknown
  /** Line colours of the category axis and the value axis. `XYcoordinatecolor` has the colours of their labels. */
  XYaxlecolor?: [string, string]
  XYcoordinatecolor?: [string, string]
}
export type ChartKind = 'bar' | 'line' | 'pie'

const PALETTE =
  '#c0242a #60c1dd #fccf0f #e87e25 #26747b #fe8563 #95c85a #7b68ee #00fa9a #ffd700 #6699FF #ff6666 #3cb371 #b8860b #30e0e0 #fe4235 #92a35a #32dbee #023dfa #fdfdfd #6f6f6f #3c3c3c #373737 #868686 #3e3e3e'.split(
    ' ',
  )
const TOTAL = '总体情况'

/**
 * Breaks a label that is longer than `width` into lines of `width` characters. The last line also ends with a line
 * break, so that the label does not touch the axis.
 */
export function wrapLabel(label: string, width: number): string {
  if (!(width > 0) || label.length <= width) return label
  return (label.match(new RegExp(`[^]{1,${width}}`, 'g')) ?? []).map((piece) => `${piece}\n`).join('')
}

function margins(grid: unknown) {
  if (!isObj(grid)) return { right: 20 }
  return { left: grid.x, top: grid.y, right: grid.x2, bottom: grid.y2 }
}

/** The parts that all charts have in common. */
const createCommonOption = ({ color, title, titleX, titleStyle }: Partial<ChartRecord>) => ({
  color: color ?? PALETTE,
  // Add `textStyle` only if the record has a text style: with the value `undefined`, the library hides the title.
  title: { text: title ?? '', left: titleX || 'left', ...(titleStyle && { textStyle: titleStyle }) },
})
const createLegend = ({ legend }: Partial<ChartRecord>) => ({
  itemWidth: 20,
  itemHeight: 12,
  itemGap: 4,
  top: 0,
  show: Boolean(legend),
})

function createPieOption(record: ChartRecord, isComplete: boolean): EChartsCoreOption {
  const { name, data, dataValue } = record
  return {
    ...createCommonOption(record),
    tooltip: { trigger: 'item' },
    legend: { ...createLegend(record), left: 'center', data },
    series: isComplete
      ? {
          type: 'pie',
          name: name[0] ?? TOTAL,
          radius: '40%',
          selectedMode: 'single',
          animationType: 'scale',
          animationEasing: 'elasticOut',
          animationDelay: () => Math.random() * 200,
          data: data.map((slice, i) => ({ name: String(slice), value: dataValue[0]?.[i] || 0 })),
        }
      : undefined,
  }
}

function createAxisOption(record: ChartRecord, kind: 'bar' | 'line'): EChartsCoreOption {
  const { name, data, dataValue } = record
  const axis = (i: 0 | 1) => ({
    axisLine: { show: true, lineStyle: { color: record.XYaxlecolor?.[i] ?? '#ccc' } },
    label: { color: record.XYcoordinatecolor?.[i] ?? '#000000' },
  })
  const [categories, values] = [axis(0), axis(1)]
  const [min, max] = record.YaxleBetween ?? []
  const styleOfKind =
    kind === 'bar' ? { barGap: 0.005, stack: record.top ? TOTAL : undefined } : { smooth: !!record.iscurve }
  return {
    ...createCommonOption(record),
    tooltip: { trigger: 'axis', axisPointer: { type: 'shadow' } },
    legend: { ...createLegend(record), left: '15%', icon: 'circle', data: name },
    grid: margins(record.AxleGrid),
    xAxis: {
      type: 'category',
      data,
      axisLine: categories.axisLine,
      axisLabel: {
        ...categories.label,
        rotate: record.XaxleRotate || 60,
        interval: record.XaxleInterval ? Math.floor(data.length / record.XaxleInterval) : 0,
        formatter: (label: string) => wrapLabel(label, Number(record.XaxleArrange)),
      },
    },
    yAxis: {
      type: 'value',
      axisLine: values.axisLine,
      axisLabel: { ...values.label, formatter: (value: number) => `${value}${record.ValueUnit ?? ''}` },
      ...(record.YaxleBetween && { min: Number(min), max: Number(max) }),
    },
    series: name.map((series, k) => ({ type: kind, name: series, data: dataValue[k] ?? [], ...styleOfKind })),
  }
}

/** Without names, categories or values, the chart is empty. */
export function createChartOption(record: Partial<ChartRecord>, kind: ChartKind): EChartsCoreOption {
  const isComplete = Boolean(record.name && record.data && record.dataValue)
  const chart = { ...record, ...(!isComplete && { name: [], data: [], dataValue: [] }) } as ChartRecord
  return kind === 'pie' ? createPieOption(chart, isComplete) : createAxisOption(chart, kind)
}

/**
 * Converts a size to a CSS length. A string stays unchanged; a number below 10 is in `rem`, any other number in pixels.
 */
export function toCssSize(size: string | number): string {
  if (typeof size === 'string') return size
  return size < 10 ? `${size}rem` : `${size}px`
}
