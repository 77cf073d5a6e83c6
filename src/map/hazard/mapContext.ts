/* State and functions that the modules of the hazard map page share. */
import type { Ref, ShallowRef } from 'vue'
import type { Row } from '@/platform/types'
import type MapList from '../list/MapList.vue'
import type { RowsPage } from '../list/rows'
import type MapView from '../view/MapView.vue'
import type { createWebRequests } from '../web/requests'
import { toServerUrl } from '../web/settings'
import type { RequestSpec } from './layers'

export interface HazardMapContext {
  map: () => InstanceType<typeof MapView>
  /** Returns the component of the open list; `null`: no list is open. */
  rowList: () => InstanceType<typeof MapList> | null
  /** Opens the bottom sheet to half its height, and moves the map if the sheet would cover the position `at`. */
  reveal: (at: [number, number]) => void
  /** Content of the page: only the map, the map with the list of its layer, or the surroundings of a disaster. */
  mode: Ref<'map' | 'list' | 'around'>
  /** The row that is marked on the map and in the list. */
  selected: ShallowRef<Row | undefined>
  /** The disaster or danger whose surroundings the map shows. `undefined`: the map shows its layer. */
  around: ShallowRef<{ row: Row; at: [number, number] } | undefined>
  /** Tells the user that a layer could not be loaded. `label`: the name of the layer. */
  reportLoadFailure: (label: string) => void
  requests: ReturnType<typeof createWebRequests>
}

/**
 * Returns a function that loads rows from the server. The function returns `undefined` if the server refused the
 * request or did not respond.
 */
export const createRowLoader =
  (requests: HazardMapContext['requests']) =>
  async ({ path, body }: RequestSpec, isComplete = false): Promise<RowsPage | undefined> => {
    const reply = await requests.getPostData<Row>(toServerUrl(path), body)
    if (!reply || ('type' in reply && Number(reply.type) !== 1)) return undefined
    const result = 'resultdata' in reply ? (reply.resultdata ?? []) : reply
    const rows = Array.isArray(result) ? result : result.rows
    return Array.isArray(rows) ? { rows, total: Number(result.records) || rows.length, isComplete } : undefined
  }
