/*
 * The tabs of a patrol, and the forms in them. To add a tab, add its key to `tabsByResult` in
 * `hazard/review/patrolForm.ts`, and the tab to `allTabs` below. If the tab has a form that is saved with the patrol:
 * - The component of the tab exposes the form as `FormTabView` says, and its store has the `draftKey` of the patrol.
 * - Add the name of the form to `patrolFormNames` in `patrolForm.ts`, and to `neededForms` in
 *   `hazard/review/unsavedPatrolInput.ts`. Otherwise the user can submit the patrol while the phone still has unsaved
 *   input of this form.
 * - Let `savePlan.ts` decide when a save includes the form.
 * - In `patrolSaveSteps.ts`, add the name to the call of `hasDraft`, and the form to `requiredForms` and
 *   `savePreparedForms`.
 * - Add the form to `forms` in `savePatrol.ts`, which has the order of the parts.
 */
import { computed, nextTick, onBeforeUnmount, reactive, ref, watchEffect, type Ref } from 'vue'
import { POINT_CHANGED, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, RANGE_TAB, RECORD_TAB, SURVEY_TAB, tabsByResult, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import type KindSurvey from '@/hazard/survey/KindSurvey.vue'
import { surveyViewLoaderOf } from '@/hazard/view/viewsOfKind'
import { usePage } from '@/platform/pages'
import type { OpenedForm } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useRecordForm'
import { tabIdOf, type Tab } from '@/record/tabs/table'
import type TabPage from '@/record/tabs/TabPage.vue'
import { bgScreen, hxScreen, type DeclarationTable } from './declarationForms'
import type { OpenPatrol } from './useOpenPatrol'

/** What the component of a tab with a form exposes. */
interface FormTabView {
  /** `undefined`: the form is not loaded yet. */
  form?: RecordForm
  /** Returns whether the form is complete. Otherwise shows what is missing. */
  validateLogin(skipsChecks?: boolean): boolean
}
export interface RequiredForm {
  /** Key of the tab with the form. */
  tab: string
  form: RecordForm | undefined
  /** Whether the form may be incomplete. Only a deleted record and warnings then stop the save. */
  skipsChecks?: boolean
}

export type PatrolTabs = ReturnType<typeof usePatrolTabs>
export function usePatrolTabs(patrol: OpenPatrol, tabPage: Readonly<Ref<InstanceType<typeof TabPage> | null>>) {
  const page = usePage()
  const { query } = page
  const { type = '', UNIFIEDCODE = '', DISASTERUNITNAME = '' } = query
  const { addsPoint, draftKey, isNewPoint, worksOnline, isPendingUpload, isReadOnly, openedKeys, progressTracker } =
    patrol
  const { storedParts, updateProgress } = progressTracker

  // ---- visible tabs: they depend on the result of the patrol
  function firstTabs(): string[] {
    // A new point has no range yet.
    if (addsPoint) return tabsByResult[POINT_CHANGED]!.filter((key) => key !== RANGE_TAB)
    if (type === 'xpc' || (query.ISYHDCHANGE === POINT_UNCHANGED && worksOnline.value))
      return tabsByResult[POINT_UNCHANGED]!
    return tabsByResult[query.ISYHDCHANGE === POINT_WRITTEN_OFF ? POINT_WRITTEN_OFF : POINT_CHANGED]!
  }
  /** Tabs for the result, and tabs with a form that has stopped a save. */
  const tabsForResult = ref(firstTabs())
  /** Whether these are the tabs of a patrol that found no change. */
  const needsOnlyRecord = (tabKeys: string[]) => tabKeys.length < 2
  /** Whether the user has chosen the result of the patrol on this page. */
  const hasChosenResult = ref(false)
  page.localBus.on('setItems', async (items: string[]) => {
    // A patrol that found no change needs a declaration only for a new point, so ask the server whether the point is
    // new.
    if (needsOnlyRecord(items) && !addsPoint && worksOnline.value) void patrol.checkWhetherNewPoint()
    // Take over the keys before the tabs appear: a declaration form reads its keys only once.
    const { record } = formIn(RECORD_TAB)?.opened.value ?? {}
    if (record) await patrol.updateKeysFrom(record)
    tabsForResult.value = items
    hasChosenResult.value = true
  })
  /** Keys of the visible tabs. A new point keeps the tab of its declaration even if the patrol found no change. */
  const visibleTabs = computed(() =>
    isNewPoint.value && !addsPoint && needsOnlyRecord(tabsForResult.value)
      ? tabsByResult[POINT_CHANGED]!
      : tabsForResult.value,
  )

  // ---- all tabs
  const createDeclarationTab = (key: string, table: DeclarationTable, title = key): Tab => ({
    title,
    name: key,
    createdWithPage: true,
    load: () => import('./DeclarationTab.vue'),
    props: {
      table,
      isPendingUpload: isPendingUpload.value,
      type: isReadOnly.value ? 'browse' : type,
      UNIFIEDCODE,
      DISASTERUNITNAME,
      patrolDraftKey: draftKey,
      DECLAREID: openedKeys.value.DECLAREID,
      DISASTERTYPE: patrol.kindName.value,
      declareGuid: () => storedParts.DECLAREGUID,
      onYhdSave: (DECLAREGUID: string, ZhdGuid: string) => updateProgress({ DECLAREGUID, ZhdGuid, by: key }),
    },
  })
  /**
   * Each hazard kind has its own survey form. If the user changes the kind of a new point, the input in the previous
   * form stays a draft, and is restored if the user changes the kind back. A save on the server deletes this draft.
   */
  function createSurveyTab(): Tab {
    const tab = { title: SURVEY_TAB, createdWithPage: true } as const
    const kind = patrol.kind.value
    if (!kind) return { ...tab, load: () => import('./NoKind.vue') }
    const { DECLAREID } = openedKeys.value
    if (isReadOnly.value)
      return { ...tab, load: surveyViewLoaderOf(kind), props: { sjly: '2', sjlyid: DECLAREID, UNIFIEDCODE } }
    return {
      ...tab,
      name: SURVEY_TAB + kind.name,
      load: () => patrol.recordLoaded.then(() => import('@/hazard/survey/KindSurvey.vue')),
      props: {
        kind,
        onPhone: isPendingUpload.value,
        type,
        UNIFIEDCODE,
        patrolDraftKey: draftKey,
        origin: 'st',
        // Unlike `openedKeys`, this key changes during a save. After the save, the form uses the survey record that
        // belongs to the new declaration.
        DECLAREID: storedParts.DECLAREGUID,
        keys: () => ({ ZhdGuid: storedParts.ZhdGuid, DECLAREID: storedParts.DECLAREGUID }),
      },
    }
  }
  const allTabs = computed((): Record<string, Tab> => {
    const { SJLYID, SJLY, LONGITUDE, LATITUDE } = patrol.point.value
    return {
      [RECORD_TAB]: {
        title: RECORD_TAB,
        load: () => import('@/hazard/review/Screening.vue'),
        props: {
          type,
          patrolDraftKey: draftKey,
          onPhone: isPendingUpload.value,
          TASKGUID: query.GUID,
          YHDCHANGE: query.ISYHDCHANGE,
          editType: patrol.hasFixedResult.value,
          XCRECORDID: openedKeys.value.XCRECORDID,
          declareGuid: progressTracker.declarationKeyFor,
        },
        createdWithPage: true,
      },
      [CHANGE_TAB]: createDeclarationTab(
        CHANGE_TAB,
        bgScreen,
        addsPoint && !hasChosenResult.value ? '申请表' : CHANGE_TAB,
      ),
      [WRITE_OFF_TAB]: createDeclarationTab(WRITE_OFF_TAB, hxScreen),
      [SURVEY_TAB]: createSurveyTab(),
      [RANGE_TAB]: {
        title: RANGE_TAB,
        load: () => import('@/hazard/map/mapDraw.vue'),
        props: { Code: SJLYID, Type: SJLY, rowData: patrol.point.value, isEdit: false, LONGITUDE, LATITUDE },
        recreatedOnOpen: true,
      },
    }
  })
  /**
   * Keys of the tabs that were visible so far. Their forms are hidden instead of removed when the user changes the
   * result, so that no input is lost.
   */
  const createdTabs = reactive(new Set<string>())
  watchEffect(() => visibleTabs.value.forEach((key) => createdTabs.add(key)))

  // ---- forms in the tabs
  const viewOf = (key: string) => tabPage.value?.viewOf(tabIdOf(allTabs.value[key]!)) as FormTabView | undefined
  const currentForms = () => new Map(Object.keys(allTabs.value).map((key) => [key, viewOf(key)?.form]))
  /** The forms as they were when the page was closed: a save that is still running continues with them. */
  let formsWhenLeft: ReturnType<typeof currentForms> | undefined
  onBeforeUnmount(() => (formsWhenLeft = currentForms()))
  const formIn = (key: string) => (formsWhenLeft ? formsWhenLeft.get(key) : viewOf(key)?.form)
  const forms = () => Object.keys(allTabs.value).flatMap((key) => formIn(key) ?? [])
  page.localBus.on('patrolRead', async (opened: OpenedForm) => {
    // While the record was loading, the user may already have typed into the other forms, or added photos. A photo that
    // the phone is still preparing is not in the draft yet.
    await Promise.all(forms().map((form) => form.waitForPendingWork()))
    patrol.reopenIfOutdated(
      opened,
      forms().some((form) => form.hasUnsavedInput()),
    )
  })

  return {
    tabs: computed(() =>
      Object.entries(allTabs.value)
        .filter(([key]) => createdTabs.has(key))
        .map(([key, tab]) => ({ ...tab, hidden: !visibleTabs.value.includes(key) })),
    ),
    /** Returns the form in the tab with this key. `undefined`: the tab has no form, or it is not loaded yet. */
    formIn,
    findSurveyForm: () => formIn(SURVEY_TAB) as InstanceType<typeof KindSurvey>['form'],
    /** Returns the forms in all tabs. */
    forms,
    /** Whether a tab that is or was visible has not loaded its form, or not restored the draft of this form yet. */
    lacksForm: () =>
      [...createdTabs].some((key) => {
        const form = formIn(key)
        return key !== RANGE_TAB && (form?.state.value !== 'ready' || form.isOpening())
      }),
    /**
     * Returns whether all these forms are loaded and complete. Otherwise opens the first form that is not, and shows a
     * message, unless the page was closed.
     */
    async checkComplete(requiredForms: RequiredForm[]): Promise<boolean> {
      for (const { tab, form, skipsChecks } of requiredForms) {
        const isLoaded = form?.state.value === 'ready' && !form.isFromLocalCopy()
        // A form whose page was closed too early has not restored its draft.
        const isRestored = !formsWhenLeft || form?.isStoringInput()
        if (isLoaded && isRestored && !form.findInputProblem(skipsChecks)) continue
        if (formsWhenLeft) return false
        // Show the user now what the other forms lack, too.
        for (const one of requiredForms) one.form?.showProblems(one.form.findInputProblem(one.skipsChecks))
        // The tab may be hidden: a new point needs its declaration and survey whatever the patrol found.
        if (!visibleTabs.value.includes(tab)) tabsForResult.value = [...visibleTabs.value, tab]
        await nextTick()
        await tabPage.value!.open(tabIdOf(allTabs.value[tab]!))
        if (isLoaded) viewOf(tab)!.validateLogin(skipsChecks)
        else page.toast('内容还没有加载完成，请稍候或点击重试', { at: 'bottom' })
        return false
      }
      return true
    },
  }
}
