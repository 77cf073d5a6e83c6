/* Loads the counts of each region, which the map shows as bubbles while it is zoomed out. */
import type { ClusterMarker } from '../editor/shapes'
import { getStorage, setStorage } from '../web/common'
import type { webRequests } from '../web/requests'
import { serverUrl } from '../web/settings'
import type { LayerKind, FilterValues } from './layers'

type Counts = Record<string, ClusterMarker[] | undefined>
interface Reply {
  type?: unknown
  resultdata?: { ProviceData?: ClusterMarker[]; CityData?: ClusterMarker[]; CountryData?: ClusterMarker[] }
}

export function regionCounts({ getPostData }: Pick<ReturnType<typeof webRequests>, 'getPostData'>) {
  /**
   * By storage key, the request that the stored counts belong to, and the level at which they were last shown. Counts
   * for another filter or user must not appear. A return to the same level loads the counts again, because they may
   * have changed.
   */
  const storedCounts = new Map<string, { question: string; level: string }>()

  /** `undefined`: the counts could not be loaded. */
  return async function countsOf(
    kind: LayerKind,
    state: FilterValues,
    level: string,
  ): Promise<ClusterMarker[] | undefined> {
    const { cache, call } = kind.counts!
    const { path, body } = call(state)
    const question = JSON.stringify(body)
    const isKnown = () => storedCounts.get(cache)?.question === question
    if (!isKnown() || storedCounts.get(cache)!.level === level) {
      const reply = await getPostData<Reply>(serverUrl(path), body)
      if (reply && Number(reply.type) === 1) {
        const { ProviceData, CityData, CountryData } = reply.resultdata ?? {}
        setStorage(cache, JSON.stringify({ 省: ProviceData, 市: CityData, 区: CountryData } satisfies Counts))
      } else if (!isKnown()) return undefined
    }
    storedCounts.set(cache, { question, level })
    return (JSON.parse(getStorage(cache) ?? '{}') as Counts)[level] ?? []
  }
}
