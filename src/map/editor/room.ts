/* The part of the map that nothing covers: what the editor shows stands there, and so does what is looked at. */
import type { EditorState } from './state'

/** Pixels at each edge of the map that the page covers with things of its own. */
export interface Margins {
  top: number
  right: number
  bottom: number
  left: number
}

/** The toolbar's share of the map's width. */
export const TOOLBAR = 80

const toolbarWidth = ({ shell: { toolbar } }: EditorState) => (toolbar && !toolbar.hidden ? TOOLBAR : 0)

export function roomOf(e: EditorState): Margins {
  const { top = 0, right = 0, bottom = 0, left = 0 } = e.margins ?? {}
  return { top, right: Math.max(right, toolbarWidth(e)), bottom, left }
}

/** Places what stands over the map; again whenever its size changes. */
export function layOut(e: EditorState) {
  const { toolbar, mapDiv, mapContainer } = e.shell
  for (const [edge, width] of Object.entries(roomOf(e))) mapContainer.style.setProperty(`--room-${edge}`, `${width}px`)
  if (!toolbar) return
  toolbar.style.left = `${mapDiv.offsetLeft + mapDiv.clientWidth - TOOLBAR}px`
  toolbar.classList.remove('low')
  toolbar.classList.toggle('low', toolbar.scrollHeight > toolbar.clientHeight)
}

/** What was in the middle stays in the middle of what is free. */
export function setMargins(e: EditorState, margins: Margins) {
  e.margins = margins
  layOut(e)
  const { top, right, bottom, left } = roomOf(e)
  const view = e.map.getView()
  const center = view.getCenter()
  view.padding = [top, right, bottom, left]
  view.setCenter(center)
}
