/*
 * The tabs of an item under review: the survey and the range. Some items also have a tab for the quick report or
 * write-off from which they were created, and a tab where the user enters a decision or the result of a check.
 */
import type { Tab } from '@/record/tabs/table'
import { kindByNameOrSlope } from '../kinds'
import { surveyViewLoaderOf, riskViewLoaderOf } from '../view/viewsOfKind'

/**
 * Page query that identifies an item under review. `origin`: data source of the item. `sjly`: key of its record in that
 * source.
 */
export interface ReviewQuery {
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
function sourceTab({ origin = '', UPDATETYPE, sjly: GUID, UNIFIEDCODE }: ReviewQuery): Tab[] {
  const source = origin === '1' ? REPORT : UPDATETYPE === 'D' ? WRITE_OFFS[origin] : undefined
  return source ? [{ ...source, props: { GUID, UNIFIEDCODE }, recreatedOnOpen: true }] : []
}

const SURVEY = '调查表'
const surveyProps = ({ sjly: sjlyid, UNIFIEDCODE, origin: sjly }: ReviewQuery) => ({ sjlyid, UNIFIEDCODE, sjly })
/** Returns the tab that shows the survey of the point. */
export const createSurveyTab = (item: ReviewQuery): Tab => ({
  title: SURVEY,
  load: surveyViewLoaderOf(kindByNameOrSlope(item.type)),
  props: surveyProps(item),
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
  props: surveyProps(item),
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
      recreatedOnOpen: true,
    },
    ...(decisionTab ? [decisionTab] : []),
  ]
}
