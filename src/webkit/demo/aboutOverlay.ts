/* Charts and a legend on the demo map. */
import type { EChartsCoreOption, EChartsType } from 'echarts/core'
import type Map from 'ol/Map.js'
import Overlay from 'ol/Overlay.js'
import { barOption, lineOption, pieOption } from './chartOptions'

const byId = (id: string) => document.getElementById(id)!
const parts = () => [...document.querySelectorAll<HTMLElement>('.tuliCon *')]
const titles = () => [...document.querySelectorAll<HTMLElement>('.tuliCon p')]

/** Expands the legend. */
export function pClick() {
  for (const part of parts()) part.style.display = ''
  for (const title of titles()) {
    title.classList.remove('pCursor')
    title.removeEventListener('click', pClick)
  }
  Object.assign(byId('tuli').style, { height: 'auto', overflow: 'auto' })
}

/** Returns the functions for charts and the legend. `map` must return the current map of the page. */
export const aboutOverlay = (map: () => Map) => ({
  /** The chart that was drawn last. */
  myChart: undefined as EChartsType | undefined,

  addChartPopup(element: HTMLElement, lonlat: [number, number], name: string) {
    const overlay = new Overlay({ element, autoPan: { animation: { duration: 250 } } })
    overlay.set('name', name)
    element.hidden = false
    map().addOverlay(overlay)
    overlay.setPosition(lonlat)
  },
  removeAllPopup() {
    byId('tuli').hidden = true
    for (const overlay of [...map().getOverlays().getArray()].reverse()) map().removeOverlay(overlay)
  },
  removePopupByName(name: string) {
    for (const overlay of [...map().getOverlays().getArray()])
      if (overlay.get('name') === name) map().removeOverlay(overlay)
  },

  barOption,
  lineOption,
  pieOption,
  async drawChart(elementId: string, option: EChartsCoreOption) {
    const { createChart } = await import('@/components/chart/chartLibrary')
    const element = document.getElementById(elementId)
    // Stop if the popup was removed while the chart library was loading.
    if (!element) return
    this.myChart = createChart(element)
    this.myChart.setOption(option, { notMerge: true })
  },

  addTuliForChart(data: { name: string }[], colorList: string[]) {
    byId('tuli').hidden = false
    byId('tuliUl').replaceChildren(
      ...data.map(({ name }, i) => {
        const swatch = document.createElement('i')
        swatch.style.background = colorList[i] ?? ''
        const item = document.createElement('li')
        item.append(swatch, name)
        return item
      }),
    )
  },
  /** Collapses the legend, so that only its title is visible. */
  minSizeTuli() {
    for (const part of parts()) if (part.tagName !== 'P') part.style.display = 'none'
    for (const title of titles()) {
      title.classList.add('pCursor')
      title.addEventListener('click', pClick)
    }
    Object.assign(byId('tuli').style, { height: '35px', overflow: 'hidden' })
  },
  closeTuli: () => document.querySelector<HTMLElement>('.tuliCon')!.setAttribute('hidden', ''),
})
