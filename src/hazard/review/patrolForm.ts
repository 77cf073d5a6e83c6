/* The form for the record of a patrol, and the names and tabs of all forms that belong to one patrol. */
import {
  POINT_CHANGED,
  patrolResultOptions,
  patrolLevelOptions,
  POINT_UNCHANGED,
  POINT_WRITTEN_OFF,
} from '@/core/review'
import { date, multiline, pick, star, text, type FormTable } from '@/record/form/table'
import type { HazardKind } from '../kinds'

/**
 * Names of the forms of a patrol. Their drafts are stored under these names. The name of a survey form is followed by
 * the hazard kind.
 */
export const patrolFormNames = {
  record: 'patrol',
  change: 'declaration:change',
  writeOff: 'declaration:writeOff',
  survey: 'survey',
}
/** Returns the name of the survey form for a hazard kind. */
export const surveyFormName = ({ tableCode }: Pick<HazardKind, 'tableCode'>): string =>
  `${patrolFormNames.survey}:${tableCode}`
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
 * The form for the record of a patrol. The flag `asks` shows the question whether the point has changed. The flag
 * `fixed` locks its answer, the result of the patrol.
 */
export const patrolForm: FormTable = {
  name: patrolFormNames.record,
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

/** Keys of the tabs of a patrol. The title of a tab is its key, except for the declaration of a new point. */
export const RECORD_TAB = '巡排查记录'
export const CHANGE_TAB = '隐患点变更'
export const WRITE_OFF_TAB = '隐患点核销'
export const SURVEY_TAB = '调查表'
export const RANGE_TAB = '灾害点范围'

/** Keys of the tabs that a patrol needs, by its result. */
export const tabsByResult: Record<string, string[]> = {
  [POINT_UNCHANGED]: [RECORD_TAB],
  [POINT_CHANGED]: [RECORD_TAB, CHANGE_TAB, SURVEY_TAB, RANGE_TAB],
  [POINT_WRITTEN_OFF]: [RECORD_TAB, WRITE_OFF_TAB],
}
