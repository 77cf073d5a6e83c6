/* The uncovered part of the map: the editor shows its hints and boxes there and centres the view on it. */
import type { EditorState } from './state'

/** Pixels that elements of the page cover at each edge of the map. */
export interface Margins {
  top: number
  right: number
  bottom: number
  left: number
}

/** Width of the toolbar in pixels. */
export const TOOLBAR_WIDTH = 80

const toolbarWidth = ({ shell: { toolbar } }: EditorState) => (toolbar && !toolbar.hidden ? TOOLBAR_WIDTH : 0)

export function coveredMargins(e: EditorState): Margins {
  const { top = 0, right = 0, bottom = 0, left = 0 } = e.margins ?? {}
  return { top, right: Math.max(right, toolbarWidth(e)), bottom, left }
}

/** Moves the toolbar, hints and boxes to the uncovered part. Call this again whenever the map changes its size. */
export function moveControlsToUncoveredPart(e: EditorState) {
  const { toolbar, mapDiv, mapContainer } = e.shell
  for (const [edge, width] of Object.entries(coveredMargins(e)))
    mapContainer.style.setProperty(`--room-${edge}`, `${width}px`)
  if (!toolbar) return
  toolbar.style.left = `${mapDiv.offsetLeft + mapDiv.clientWidth - TOOLBAR_WIDTH}px`
  toolbar.classList.remove('low')
  toolbar.classList.toggle('low', toolbar.scrollHeight > toolbar.clientHeight)
}

/** Sets which margins of the map are covered, and moves the centre of the view to the middle of the uncovered part. */
export function setCoveredMarginsAndRecentre(e: EditorState, margins: Margins) {
  e.margins = margins
  moveControlsToUncoveredPart(e)
  const { top, right, bottom, left } = coveredMargins(e)
  const view = e.map.getView()
  const center = view.getCenter()
  view.padding = [top, right, bottom, left]
  view.setCenter(center)
}
