/* Toolbars over the demo map. */
import type { DrawKit } from '@/map/kit/aboutDraw'

const byId = (id: string) => document.getElementById(id)!

function link(id: string, text: string, tap?: (link: HTMLElement) => void) {
  const anchor = Object.assign(document.createElement('a'), { id, textContent: text, href: '#' })
  anchor.addEventListener('click', (event) => {
    event.preventDefault()
    tap?.(anchor)
  })
  return anchor
}

/** Functions that add the map's container and its toolbars to the demo page. */
export const mapModule = {
  initMapBox(boxId: string, id: string) {
    byId(boxId).append(Object.assign(document.createElement('div'), { id, className: id }))
  },

  /** Adds a toolbar to select the base map. `change` is called with the link that the user tapped. */
  changeBaseLayerTool(boxId: string, change: (link: HTMLElement) => void) {
    const bar = Object.assign(document.createElement('div'), { className: 'Map-Table-TopTd-layer' })
    const map = link('IndexLeft-Map', '地图', change)
    map.className = 'cRed'
    bar.append(map, '|', link('IndexLeft-Moom', '卫星', change), '|', link('IndexLeft-Gislayer', 'GIS图层'))
    bar.style.width = '160px'
    byId(boxId).append(bar)
  },

  surveyTool(boxId: string, imgRootPath: string, draw: () => DrawKit) {
    const bar = Object.assign(document.createElement('div'), { id: 'Map-Table-TopTd-Tool' })
    const tools = [
      ['距离测量', '测量距离.png', 'Map-Tool-Icon-Length', 'surveyDistance'],
      ['面积量算', '测量面积.png', 'Map-Tool-Icon-Area', 'surveyArea'],
      ['关闭图层', '关闭.png', 'Map-Tool-Icon-Close', 'surveyClose'],
    ] as const
    for (const [text, picture, id, operation] of tools) {
      const button = Object.assign(document.createElement('button'), { type: 'button' })
      button.append(Object.assign(new Image(), { src: imgRootPath + picture, alt: text, title: text, id }))
      button.addEventListener('click', () => draw()[operation]())
      bar.append(button)
    }
    byId(boxId).append(bar)
  },
}
