/* What a declaration is judged by, tab by tab: the record that it came from, the survey, the range. */
import type { Tab } from '@/record/tabs/table'
import { kindOrSlope } from '../kinds'
import { recordViewOf, riskViewOf } from '../view/ofKind'

/** How pages are opened with an item: `sjly` is the id of the record in its data source, and `origin` that source. */
export interface ReviewItem {
  sjly?: string
  origin?: string
  /** Name of the hazard kind. */
  type?: string
  UNIFIEDCODE?: string
  DISASTERNAME?: string
  UPDATETYPE?: string
}

const REPORT = { title: '速报', load: () => import('../views/fastNews.vue') }
const WRITE_OFFS: Record<string, Pick<Tab, 'title' | 'load'>> = {
  3: { title: '地灾调查', load: () => import('../views/DZDC.vue') },
  5: { title: '搬迁避让', load: () => import('../views/BQBR.vue') },
  6: { title: '治理工程', load: () => import('../views/ZLGC.vue') },
}
function sourceTab({ origin = '', UPDATETYPE, sjly: GUID, UNIFIEDCODE }: ReviewItem): Tab[] {
  const source = origin === '1' ? REPORT : UPDATETYPE === 'D' ? WRITE_OFFS[origin] : undefined
  return source ? [{ ...source, props: { GUID, UNIFIEDCODE }, anew: true }] : []
}

const SURVEY = '调查表'
const surveyProps = ({ sjly: sjlyid, UNIFIEDCODE, origin: sjly }: ReviewItem) => ({ sjlyid, UNIFIEDCODE, sjly })
/** The survey record to look at. */
export const recordTab = (item: ReviewItem): Tab => ({
  title: SURVEY,
  load: recordViewOf(kindOrSlope(item.type)),
  props: surveyProps(item),
  // It tells where the range lies.
  early: true,
  // Others may have corrected it while the page was open.
  anew: true,
})
export const isRisk = ({ origin }: ReviewItem): boolean => origin === '7'
/** The risk survey in its place. */
export const riskTab = (item: ReviewItem): Tab => ({
  title: SURVEY,
  load: riskViewOf(kindOrSlope(item.type)) ?? (() => import('./NoRisk.vue')),
  props: surveyProps(item),
  anew: true,
})

export interface ReviewHow {
  survey: Tab
  /** The range may be drawn anew. */
  isEdit?: boolean
  /** Of the point, as soon as it is known. */
  position?: { LONGITUDE: string; LATITUDE: string }
  /** For whoever has something to say about it. */
  last?: Tab
}
export function reviewTabs(item: ReviewItem, { survey, isEdit, position, last }: ReviewHow): Tab[] {
  const { sjly: SJLY, type: DISASTERTYPE, UNIFIEDCODE, DISASTERNAME } = item
  return [
    ...sourceTab(item),
    survey,
    {
      title: '灾害点范围',
      load: () => import('../map/mapDraw.vue'),
      props: {
        Code: SJLY,
        Type: item.origin,
        isEdit,
        ...position,
        rowData: { DISASTERNAME, DISASTERTYPE, SJLY, UNIFIEDCODE },
      },
      anew: true,
    },
    ...(last ? [last] : []),
  ]
}
