/* The parts of the charting library that this app uses. `Chart.vue` loads this module when the first chart is shown. */
import { BarChart, LineChart, PieChart } from 'echarts/charts'
import {
  DataZoomComponent,
  GridComponent,
  LegendComponent,
  MarkLineComponent,
  TitleComponent,
  TooltipComponent,
} from 'echarts/components'
import { getInstanceByDom, init, use } from 'echarts/core'
import { CanvasRenderer } from 'echarts/renderers'

use([
  BarChart,
  LineChart,
  PieChart,
  DataZoomComponent,
  GridComponent,
  LegendComponent,
  MarkLineComponent,
  TitleComponent,
  TooltipComponent,
  CanvasRenderer,
])

/** Defaults of every chart. The chart's own option can override them. */
const theme = {
  textStyle: { fontFamily: "system-ui, 'PingFang SC', 'Noto Sans CJK SC', 'Microsoft YaHei', sans-serif" },
  legend: { top: 0, bottom: null },
  // Keeps the tooltip inside the chart, so that the edge of the screen never cuts it off.
  tooltip: { confine: true },
  // Lets the user scroll the page with a vertical swipe that starts on the chart.
  dataZoom: { preventDefaultMouseMove: false },
}

/** Returns the existing chart of an element, or creates one. An element can have only one chart. */
export const createChart = (element: HTMLElement) => getInstanceByDom(element) ?? init(element, theme)
