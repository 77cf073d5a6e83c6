/* What the parts of the hazard map's page share. */
import type { Ref, ShallowRef } from 'vue'
import type { Messages, Row } from '@/platform/types'
import type MapList from '../list/MapList.vue'
import type { Answer } from '../list/rows'
import type MapView from '../view/MapView.vue'
import type { webRequests } from '../web/requests'
import { serverUrl } from '../web/settings'
import type { Call } from './layers'

export interface MapPage {
  map: () => InstanceType<typeof MapView>
  /** Only while a list is open. */
  rowList: () => InstanceType<typeof MapList> | null
  /** Brings list and map into sight, with this place. */
  reveal: (at: [number, number]) => void
  /** The map alone, with the list of its layer, or with what lies around a case. */
  mode: Ref<'map' | 'list' | 'around'>
  /** The row that is marked. */
  selected: ShallowRef<Row | undefined>
  /** The case that is looked around; while there is one, the map shows what lies there and not its layer. */
  around: ShallowRef<{ row: Row; at: [number, number] } | undefined>
  messages: Messages
  requests: ReturnType<typeof webRequests>
}

/** Undefined: refused, or no answer. */
export const rowsFrom =
  (requests: MapPage['requests']) =>
  async ({ path, body }: Call, whole = false): Promise<Answer | undefined> => {
    const reply = await requests.getPostData<Row>(serverUrl(path), body)
    if (!reply || ('type' in reply && Number(reply.type) !== 1)) return undefined
    const found = 'resultdata' in reply ? (reply.resultdata ?? []) : reply
    const rows = Array.isArray(found) ? found : found.rows
    return Array.isArray(rows) ? { rows, total: Number(found.records) || rows.length, whole } : undefined
  }
