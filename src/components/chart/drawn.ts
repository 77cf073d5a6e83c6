/* The parts of the charting library that are in use; Chart.vue fetches them when the first chart is shown. */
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

/** What every chart has unless its option says otherwise. */
const theme = {
  textStyle: { fontFamily: "system-ui, 'PingFang SC', 'Noto Sans CJK SC', 'Microsoft YaHei', sans-serif" },
  legend: { top: 0, bottom: null },
  // Never out of the screen.
  tooltip: { confine: true },
  // A finger that goes up or down scrolls the page.
  dataZoom: { preventDefaultMouseMove: false },
}

/** One chart an element. */
export const createChart = (element: HTMLElement) => getInstanceByDom(element) ?? init(element, theme)
