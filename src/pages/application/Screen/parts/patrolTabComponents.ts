/*
 * The components in the tabs of a patrol. `patrolTabTable` in `hazard/review/patrolForm.ts` says which results need a tab,
 * and `usePatrolTabs.ts` which tabs are visible. A component with a form exposes this form as `FormTabView` says, and
 * its store has the `draftKey` of the patrol.
 */
import { CHANGE_TAB, RANGE_TAB, RECORD_TAB, SURVEY_TAB, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import type { PatrolTabKey, ResultQuestion } from '@/hazard/review/patrolForm'
import { PATROL_SOURCE } from '@/hazard/survey/surveyRecords'
import { surveyViewLoaderOf } from '@/hazard/view/viewsOfKind'
import type { RecordForm } from '@/record/form/useRecordForm'
import type { Tab } from '@/record/tabs/table'
import { bgScreen, hxScreen, type DeclarationTable } from './declarationForms'
import type { OpenPatrol } from './useOpenPatrol'

/** What the component of a tab with a form exposes. */
export interface FormTabView {
  /** `undefined`: the form is not loaded yet. */
  form?: RecordForm
  /** Returns whether the form is complete. Otherwise shows what is missing. */
  validateLogin(skipsChecks?: boolean): boolean
}

/**
 * Returns the component of each tab, with its present props. `hasChosenResult`: whether the user has chosen the result
 * of the patrol on this page. Until then, the tab with the declaration of a new point has another title.
 */
export function componentsOfTabs(patrol: OpenPatrol, hasChosenResult: boolean): Record<PatrolTabKey, Tab> {
  return {
    [RECORD_TAB]: recordTab(patrol),
    [CHANGE_TAB]: {
      ...declarationTab(patrol, CHANGE_TAB, bgScreen),
      title: patrol.addsPoint && !hasChosenResult ? '申请表' : CHANGE_TAB,
    },
    [WRITE_OFF_TAB]: declarationTab(patrol, WRITE_OFF_TAB, hxScreen),
    [SURVEY_TAB]: surveyTab(patrol),
    [RANGE_TAB]: rangeTab(patrol),
  }
}

function resultQuestionOf({ query, hasFixedResult }: OpenPatrol): ResultQuestion {
  if (hasFixedResult.value) return 'fixed'
  const hasNoResult = query.ISYHDCHANGE === '0' && query.type !== 'xpc'
  return hasNoResult ? 'hidden' : 'asked'
}
function recordTab(patrol: OpenPatrol): Tab {
  const { query, draftKey, isPendingUpload, openedKeys, progressTracker } = patrol
  return {
    title: RECORD_TAB,
    createdWithPage: true,
    load: () => import('@/hazard/review/Screening.vue'),
    props: {
      type: query.type ?? '',
      patrolDraftKey: draftKey,
      onPhone: isPendingUpload.value,
      TASKGUID: query.GUID,
      resultQuestion: resultQuestionOf(patrol),
      XCRECORDID: openedKeys.value.XCRECORDID,
      declareGuid: progressTracker.declarationKeyFor,
    },
  }
}

function declarationTab(patrol: OpenPatrol, key: PatrolTabKey, table: DeclarationTable): Tab {
  const { type = '', UNIFIEDCODE = '', DISASTERUNITNAME = '' } = patrol.query
  const { storedParts, updateProgress } = patrol.progressTracker
  return {
    title: key,
    name: key,
    createdWithPage: true,
    load: () => import('./DeclarationTab.vue'),
    props: {
      table,
      isPendingUpload: patrol.isPendingUpload.value,
      type: patrol.isReadOnly.value ? 'browse' : type,
      UNIFIEDCODE,
      DISASTERUNITNAME,
      patrolDraftKey: patrol.draftKey,
      // The key with which the form opens. A save on this page does not change it: `declareGuid` returns the latest key.
      DECLAREID: patrol.openedKeys.value.DECLAREID,
      DISASTERTYPE: patrol.kindName.value,
      declareGuid: () => storedParts.DECLAREGUID,
      onYhdSave: (DECLAREGUID: string, ZhdGuid: string) => updateProgress({ DECLAREGUID, ZhdGuid }, key),
    },
  }
}

/**
 * Each hazard kind has its own survey form. If the user changes the kind of a new point, the input in the previous form
 * stays a draft, and is restored if the user changes the kind back. A save on the server deletes this draft.
 */
function surveyTab(patrol: OpenPatrol): Tab {
  const { type = '', UNIFIEDCODE = '' } = patrol.query
  const { storedParts } = patrol.progressTracker
  const tab = { title: SURVEY_TAB, createdWithPage: true } as const
  const kind = patrol.kind.value
  if (!kind) return { ...tab, load: () => import('./NoKind.vue') }
  if (patrol.isReadOnly.value) {
    const props = { sjly: PATROL_SOURCE, sjlyid: patrol.openedKeys.value.DECLAREID, UNIFIEDCODE }
    return { ...tab, load: surveyViewLoaderOf(kind), props }
  }
  return {
    ...tab,
    name: SURVEY_TAB + kind.name,
    load: () => patrol.recordLoaded.then(() => import('@/hazard/survey/KindSurvey.vue')),
    props: {
      kind,
      onPhone: patrol.isPendingUpload.value,
      type,
      UNIFIEDCODE,
      patrolDraftKey: patrol.draftKey,
      origin: 'st',
      // Unlike `openedKeys`, this key changes during a save. After the save, the form uses the survey record that
      // belongs to the new declaration.
      DECLAREID: storedParts.DECLAREGUID,
      keys: () => ({ ZhdGuid: storedParts.ZhdGuid, DECLAREID: storedParts.DECLAREGUID }),
    },
  }
}

function rangeTab({ point }: OpenPatrol): Tab {
  const { SJLYID, SJLY, LONGITUDE, LATITUDE } = point.value
  return {
    title: RANGE_TAB,
    recreatedOnOpen: true,
    load: () => import('@/hazard/map/mapDraw.vue'),
    props: { Code: SJLYID, Type: SJLY, rowData: point.value, isEdit: false, LONGITUDE, LATITUDE },
  }
}
