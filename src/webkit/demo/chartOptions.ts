/* Options of the small charts on the demo map. */
import type { EChartsCoreOption } from 'echarts/core'

type Named = { name: string }
/**
 * ECharts calls `color` for each data item, so item 0 takes `colours[0]`, and an index past the
 * end of the list gives undefined.
 */
const coloured = (colours: string[]) => ({ color: ({ dataIndex }: { dataIndex: number }) => colours[dataIndex] })
const fullSize = { left: 0, right: 0, top: 0, bottom: 0, show: false, borderWidth: 0 }

export const barOption = (data: (Named & { data: number })[], colorList: string[]): EChartsCoreOption => ({
  tooltip: { trigger: 'item' },
  grid: fullSize,
  xAxis: { type: 'category', data: data.map(({ name }) => name), show: false },
  yAxis: { type: 'value', show: false },
  series: [{ type: 'bar', data: data.map((one) => one.data), itemStyle: coloured(colorList) }],
})

/** Returns the options of a line chart, with one line for every key of the records except `name`. */
export function lineOption(data: (Named & Record<string, unknown>)[], colorList: string[]): EChartsCoreOption {
  // A `Map` keeps its keys in the order of first insertion, which decides both the order of the
  // lines and the entry of `colorList` that each line gets.
  const lines = new Map<string, unknown[]>()
  for (const record of data)
    for (const [key, value] of Object.entries(record))
      if (key !== 'name') lines.set(key, [...(lines.get(key) ?? []), value])
  // The value axis is logarithmic, so values must be greater than 0 to have a place on it.
  return {
    tooltip: { trigger: 'item' },
    grid: fullSize,
    xAxis: { type: 'category', data: data.map(({ name }) => name), splitLine: { show: false } },
    yAxis: { type: 'log', name: 'y', splitLine: { show: false } },
    series: [...lines].map(([name, values], i) => ({
      type: 'line',
      name,
      data: values,
      itemStyle: { color: colorList[i] },
      lineStyle: { color: colorList[i] },
    })),
  }
}

/**
 * The records go in unchanged because a pie series reads `name` and `value` itself; the tooltip
 * shows both with the slice's percentage.
 */
export const pieOption = (data: (Named & { value: number })[], colorList: string[]): EChartsCoreOption => ({
  tooltip: { trigger: 'item', formatter: '{b} : {c} ({d}%)' },
  series: [{ type: 'pie', data, itemStyle: coloured(colorList), label: { show: false }, labelLine: { show: false } }],
})
