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
  /**
   * Which question the stored counts answer, and at which level they were last shown: those of another filter or person
   * are none of this page's, and whoever comes back to a level wants to know what has changed.
   */
  const answers = new Map<string, { question: string; level: string }>()

  /** Undefined: it could not be read. */
  return async function countsOf(kind: LayerKind, state: State, level: string): Promise<ClusterMarker[] | undefined> {
    const { cache, call } = kind.counts!
    const { path, body } = call(state)
    const question = JSON.stringify(body)
    const isKnown = () => answers.get(cache)?.question === question
    if (!isKnown() || answers.get(cache)!.level === level) {
      const reply = await getPostData<Reply>(serverUrl(path), body)
      if (reply && Number(reply.type) === 1) {
        const { ProviceData, CityData, CountryData } = reply.resultdata ?? {}
        setStorage(cache, JSON.stringify({ 省: ProviceData, 市: CityData, 区: CountryData } satisfies Counts))
      } else if (!isKnown()) return undefined
    }
    answers.set(cache, { question, level })
    return (JSON.parse(getStorage(cache) ?? '{}') as Counts)[level] ?? []
  }
}
