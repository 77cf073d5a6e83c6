/* Counts of each region, drawn as bubbles while the map is seen from afar. */
import type { ClusterMarker } from '../editor/shapes'
import { getStorage, setStorage } from '../web/common'
import type { webRequests } from '../web/requests'
import { serverUrl } from '../web/settings'
import type { LayerKind, State } from './layers'

type Counts = Record<string, ClusterMarker[] | undefined>
interface Reply {
  type?: unknown
  resultdata?: { ProviceData?: ClusterMarker[]; CityData?: ClusterMarker[]; CountryData?: ClusterMarker[] }
}

export function regionCounts({ getPostData }: Pick<ReturnType<typeof webRequests>, 'getPostData'>) {
  /** Which question the stored counts answer: those of another filter or person are none of this page's. */
  const answers = new Map<string, string>()

  /** Undefined: it could not be read. */
  return async function countsOf(kind: LayerKind, state: State, level: string): Promise<ClusterMarker[] | undefined> {
    const { cache, call } = kind.counts!
    const { path, body } = call(state)
    const question = JSON.stringify(body)
    if (answers.get(cache) !== question) {
      const reply = await getPostData<Reply>(serverUrl(path), body)
      if (!reply || Number(reply.type) !== 1) return undefined
      const { ProviceData, CityData, CountryData } = reply.resultdata ?? {}
      setStorage(cache, JSON.stringify({ 省: ProviceData, 市: CityData, 区: CountryData } satisfies Counts))
      answers.set(cache, question)
    }
    return (JSON.parse(getStorage(cache) ?? '{}') as Counts)[level] ?? []
  }
}
