/*
 * The tabs of an item under review: the survey and the range. Some items also have a tab for the quick report or
 * write-off from which they were created, and a tab where the user enters a decision or the result of a check.
 */
import type { Tab } from '@/record/tabs/table'
import { kindByNameOrSlope } from '../kinds'
import { surveyViewLoaderOf, riskViewLoaderOf } from '../view/viewsOfKind'

/** Page query that identifies an item under review. */
export interface ReviewQuery {
  /** Key of the item's record in its data source. In records, this is `SJLYID`. */
  sjly?: string
  /** Data source of the item. In records, this is `SJLY`. */
  origin?: string
  /** Name of the hazard kind. */
  type?: string
  UNIFIEDCODE?: string
  DISASTERNAME?: string
  UPDATETYPE?: string
}

/** Identifies the item's record with the names that other modules use. */
const recordOf = ({ origin, sjly, UNIFIEDCODE }: ReviewQuery) => ({ sjly: origin, sjlyid: sjly, UNIFIEDCODE })

const REPORT = { title: '速报', load: () => import('../views/fastNews.vue') }
const WRITE_OFFS: Record<string, Pick<Tab, 'title' | 'load'>> = {
  3: { title: '地灾调查', load: () => import('../views/DZDC.vue') },
  5: { title: '搬迁避让', load: () => import('../views/BQBR.vue') },
  6: { title: '治理工程', load: () => import('../views/ZLGC.vue') },
}
/** Returns the tab for the quick report or write-off from which the item was created. `[]`: there is none. */
function sourceTab(item: ReviewQuery): Tab[] {
  const { sjly: source = '', sjlyid: GUID, UNIFIEDCODE } = recordOf(item)
  const writeOff = item.UPDATETYPE === 'D' ? WRITE_OFFS[source] : undefined
  const view = source === '1' ? REPORT : writeOff
  return view ? [{ ...view, props: { GUID, UNIFIEDCODE }, recreatedOnOpen: true }] : []
}

const SURVEY = '调查表'
/** Returns the tab that shows the survey of the point. */
export const createSurveyTab = (item: ReviewQuery): Tab => ({
  title: SURVEY,
  load: surveyViewLoaderOf(kindByNameOrSlope(item.type)),
  props: recordOf(item),
  // Load the survey before the user opens its tab: the tab with the range needs the position from the survey.
  createdWithPage: true,
  // Read the survey again at each visit of the tab: a colleague may have corrected it meanwhile.
  recreatedOnOpen: true,
})
export const isRiskSurvey = ({ origin }: ReviewQuery): boolean => origin === '7'
/**
 * Returns the tab that shows the risk survey. This tab replaces `createSurveyTab` for items that come from a risk
 * survey.
 */
export const createRiskSurveyTab = (item: ReviewQuery): Tab => ({
  title: SURVEY,
  load: riskViewLoaderOf(kindByNameOrSlope(item.type)) ?? (() => import('./NoRiskSurvey.vue')),
  props: recordOf(item),
  recreatedOnOpen: true,
})

export interface ReviewTabOptions {
  survey: Tab
  /** Whether the user may redraw the ranges of the hazard point. */
  isEdit?: boolean
  /** Position of the point; `undefined` until the survey is loaded. */
  position?: { LONGITUDE: string; LATITUDE: string }
  /** The last tab, where the user enters a decision or the result of a check. */
  decisionTab?: Tab
}
export function createReviewTabs(
  item: ReviewQuery,
  { survey, isEdit, position, decisionTab }: ReviewTabOptions,
): Tab[] {
  const { sjly, sjlyid } = recordOf(item)
  const { type: DISASTERTYPE, UNIFIEDCODE, DISASTERNAME } = item
  return [
    ...sourceTab(item),
    survey,
    {
      title: '灾害点范围',
      load: () => import('../map/mapDraw.vue'),
      props: {
        Code: sjlyid,
        Type: sjly,
        isEdit,
        ...position,
        rowData: { DISASTERNAME, DISASTERTYPE, SJLY: sjlyid, UNIFIEDCODE },
      },
      recreatedOnOpen: true,
    },
    ...(decisionTab ? [decisionTab] : []),
  ]
}
