/* Loads the number of records in each region. The zoomed-out map shows these counts as bubbles. */
import type { ClusterMarker } from '../editor/shapes'
import { getStorage, setStorage } from '../web/common'
import type { createWebRequests } from '../web/requests'
import { toServerUrl } from '../web/settings'
import type { MapLayer, FilterValues } from './layers'

type Counts = Record<string, ClusterMarker[] | undefined>
interface Reply {
  type?: unknown
  resultdata?: { ProviceData?: ClusterMarker[]; CityData?: ClusterMarker[]; CountryData?: ClusterMarker[] }
}

export function createRegionCountLoader({ getPostData }: Pick<ReturnType<typeof createWebRequests>, 'getPostData'>) {
  /** For each storage key: the request that loaded the stored counts. */
  const storedRequests = new Map<string, string>()
  /**
   * For each storage key: the level of the last call. One request loads the counts of all levels. So if only the level
   * has changed, the stored counts are shown. In all other cases the counts are requested again.
   */
  const lastLevels = new Map<string, string>()

  /**
   * Returns the counts for one level. If the request fails, returns the stored counts for the same filters, or
   * `undefined` if there are none.
   */
  return async function countsOf(
    kind: MapLayer,
    filterValues: FilterValues,
    level: string,
  ): Promise<ClusterMarker[] | undefined> {
    const { storageKey, countsRequest } = kind.counts!
    const { path, body } = countsRequest(filterValues)
    const request = JSON.stringify(body)
    const isKnown = () => storedRequests.get(storageKey) === request
    const isSameLevel = lastLevels.get(storageKey) === level
    lastLevels.set(storageKey, level)
    if (!isKnown() || isSameLevel) {
      const reply = await getPostData<Reply>(toServerUrl(path), body)
      if (reply && Number(reply.type) === 1) {
        const { ProviceData, CityData, CountryData } = reply.resultdata ?? {}
        setStorage(storageKey, JSON.stringify({ 省: ProviceData, 市: CityData, 区: CountryData } satisfies Counts))
      } else if (!isKnown()) return undefined
    }
    storedRequests.set(storageKey, request)
    return (JSON.parse(getStorage(storageKey) ?? '{}') as Counts)[level] ?? []
  }
}
