/* The tabs of a patrol with the names of their forms, and the form for its record. */
import {
  POINT_CHANGED,
  patrolResultOptions,
  patrolLevelOptions,
  POINT_UNCHANGED,
  POINT_WRITTEN_OFF,
} from '@/core/review'
import { date, multiline, pick, star, text, type FormTable } from '@/record/form/table'
import type { HazardKind } from '../kinds'

/** Keys of the tabs of a patrol. The title of a tab is its key, except for the declaration of a new point. */
export const RECORD_TAB = '巡排查记录'
export const CHANGE_TAB = '隐患点变更'
export const WRITE_OFF_TAB = '隐患点核销'
export const SURVEY_TAB = '调查表'
export const RANGE_TAB = '灾害点范围'

interface PatrolTab {
  /** The results of a patrol (`ISYHDCHANGE`) that need the tab. */
  results: string[]
  /**
   * Name of the form in the tab, which is saved with the patrol. The drafts of the form are stored under this name. The
   * name of a survey form is followed by the hazard kind. `undefined`: the tab has no form.
   */
  formName: string | undefined
}
/**
 * All tabs of a patrol, in their order on the page. After you add one, the type checker asks for its component in
 * `patrolTabComponents.ts`. If the tab has a form, also let `savePlan.ts` decide when a save includes this form, and
 * add it to the steps in `patrolSaveSteps.ts` and `savePatrol.ts`: when a patrol is saved on the server, the app
 * deletes the input of all forms that the save did not include.
 */
export const patrolTabTable = {
  [RECORD_TAB]: { results: [POINT_UNCHANGED, POINT_CHANGED, POINT_WRITTEN_OFF], formName: 'patrol' },
  [CHANGE_TAB]: { results: [POINT_CHANGED], formName: 'declaration:change' },
  [WRITE_OFF_TAB]: { results: [POINT_WRITTEN_OFF], formName: 'declaration:writeOff' },
  [SURVEY_TAB]: { results: [POINT_CHANGED], formName: 'survey' },
  [RANGE_TAB]: { results: [POINT_CHANGED], formName: undefined },
} satisfies Record<string, PatrolTab>
export type PatrolTabKey = keyof typeof patrolTabTable
export const patrolTabKeys = Object.keys(patrolTabTable) as PatrolTabKey[]

/** Returns the keys of the tabs that a patrol with this result needs. A patrol without a result needs none. */
export const tabsForResult = (result: string): PatrolTabKey[] =>
  patrolTabKeys.filter((key) => patrolTabTable[key].results.includes(result))
/** Returns the names of the forms that a patrol with this result needs. */
export const formNamesForResult = (result: string): string[] =>
  tabsForResult(result).flatMap((key) => patrolTabTable[key].formName ?? [])

/** Returns the name of the survey form for a hazard kind. */
export const surveyFormName = ({ tableCode }: Pick<HazardKind, 'tableCode'>): string =>
  `${patrolTabTable[SURVEY_TAB].formName}:${tableCode}`
/**
 * Returns the draft key that all forms of a patrol share: the key of the task, else the key of the record, else the
 * code of the point. The phone also stores the patrol's progress under this key.
 */
export const draftKeyOfPatrol = (taskKey = '', recordKey = '', pointCode = ''): string =>
  taskKey || recordKey || pointCode
/**
 * Start of the draft key for a patrol of a new point, which has no task, no record and no code before its first save.
 */
export const NEW_POINT_DRAFT_KEY_PREFIX = 'new '

/**
 * Whether the form asks the user if the point has changed. The answer is the result of the patrol. 'fixed': the form
 * shows the result, but the user can't change it.
 */
export type ResultQuestion = 'asked' | 'fixed' | 'hidden'
/**
 * The form for the record of a patrol. Its flags `asks` and `fixed` follow from the `ResultQuestion`.
 */
export const patrolForm: FormTable = {
  name: patrolTabTable[RECORD_TAB].formName,
  nameOf: () => '巡查记录',
  saveMessages: { done: '保存成功！', doneAt: 'bottom', withTick: true, failed: '', event: 'disasterAddSuccess' },
  lockedWhenBrowsing: 'all',
  // Take both fields from the same user if two users have changed the record: a declaration belongs to the result for
  // which it was written.
  fieldGroups: [['ISYHDCHANGE', 'DECLAREGUID']],
  sections: [
    {
      title: '基本信息',
      rows: [
        pick('巡查级别', 'XCLEVEL', patrolLevelOptions, star),
        date('时间', 'XCTIME', { stamp: 'minute' }),
        text('单位', 'XCUNITNAME', { placeholder: '请输入单位' }),
        text('人员', 'XCPEOPLE', { ...star, placeholder: '请输入人员' }),
        multiline('巡查情况1', 'XCINFO', { ...star, placeholder: '请输入巡查情况' }),
        multiline('存在问题(灾害点变化情况)', 'STAYQUESTION', { placeholder: '请输入存在问题', above: true }),
        multiline('处理措施', 'DEALWAY', { placeholder: '请输入处理措施' }),
        multiline('备注', 'NOTE', { placeholder: '请输入备注' }),
        pick('隐患点情况是否发生变化', 'ISYHDCHANGE', patrolResultOptions, {
          above: true,
          always: true,
          when: ({ flags }) => !!flags.asks,
          lockedWhen: ({ flags }) => !!flags.fixed,
        }),
      ],
    },
    { title: '多媒体', rows: 'media' },
  ],
  checks: [
    { field: 'XCLEVEL', message: '请选择巡查级别！' },
    { field: 'XCPEOPLE', message: '请输入人员！' },
    { field: 'XCINFO', message: '请输入巡查情况！' },
  ],
}
