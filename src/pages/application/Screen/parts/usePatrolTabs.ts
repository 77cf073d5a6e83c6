/*
 * The tabs of an open patrol: which of them are visible, the forms in them, and what these forms lack for a save.
 * `patrolTabTable` in `hazard/review/patrolForm.ts` lists all tabs, and says how to add one.
 *
 * Tabs and forms can change during a save:
 * - If the patrol has no result yet, the save sets the result. The message `setItems` then shows the tabs for it.
 * - The survey form may be created again, to show the survey of the declaration. So call `findSurveyForm` again after it.
 * - The user may leave the page. Then `formIn` and `forms` return the forms that the page had.
 */
import { computed, nextTick, onBeforeUnmount, reactive, ref, watchEffect, type Ref } from 'vue'
import { POINT_CHANGED, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import {
  patrolTabKeys,
  patrolTabTable,
  RANGE_TAB,
  RECORD_TAB,
  SURVEY_TAB,
  tabsForResult,
} from '@/hazard/review/patrolForm'
import type { PatrolTabKey } from '@/hazard/review/patrolForm'
import type KindSurvey from '@/hazard/survey/KindSurvey.vue'
import { usePage } from '@/platform/pages'
import type { OpenedForm } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useRecordForm'
import { tabIdOf } from '@/record/tabs/table'
import type TabPage from '@/record/tabs/TabPage.vue'
import { componentsOfTabs, type FormTabView } from './patrolTabComponents'
import type { OpenPatrol } from './useOpenPatrol'

/** A form that has to be loaded and complete before a save. */
export interface RequiredForm {
  /** Key of the tab with the form. */
  tab: PatrolTabKey
  form: RecordForm | undefined
  /** Whether the form may be incomplete. Only a deleted record and warnings then stop the save. */
  skipsChecks?: boolean
}

/** Returns the keys of the tabs that are visible when the page opens. */
function firstVisibleTabs({ addsPoint, query, worksOnline }: OpenPatrol): PatrolTabKey[] {
  // A new point has no range yet.
  if (addsPoint) return tabsForResult(POINT_CHANGED).filter((key) => key !== RANGE_TAB)
  // The first patrol of a task begins with the result "no change".
  if (query.type === 'xpc') return tabsForResult(POINT_UNCHANGED)
  if (query.ISYHDCHANGE === POINT_UNCHANGED && worksOnline.value) return tabsForResult(POINT_UNCHANGED)
  return tabsForResult(query.ISYHDCHANGE === POINT_WRITTEN_OFF ? POINT_WRITTEN_OFF : POINT_CHANGED)
}
/** Whether these are the tabs of a patrol that found no change. */
const hasOnlyRecord = (tabs: PatrolTabKey[]) => tabs.length === 1

/**
 * Decides which tabs are visible. A tab that was visible once stays created: when the user changes the result, its form
 * is hidden instead of removed, so that no input is lost.
 */
function useVisibleTabs(patrol: OpenPatrol) {
  const { addsPoint, isNewPoint } = patrol
  /** Keys of the tabs for the result of the patrol, and of tabs with a form that has stopped a save. */
  const chosenTabs = ref(firstVisibleTabs(patrol))
  /** Whether the user has chosen the result of the patrol on this page. */
  const hasChosenResult = ref(false)
  /** Keys of the visible tabs. A new point keeps the tab of its declaration even if the patrol found no change. */
  const visibleTabs = computed(() =>
    isNewPoint.value && !addsPoint && hasOnlyRecord(chosenTabs.value) ? tabsForResult(POINT_CHANGED) : chosenTabs.value,
  )
  /** Keys of the tabs that are or were visible. */
  const createdTabs = reactive(new Set<PatrolTabKey>())
  watchEffect(() => visibleTabs.value.forEach((key) => createdTabs.add(key)))
  return {
    hasChosenResult,
    visibleTabs,
    createdTabs,
    showTabsOfResult(tabsOfNewResult: PatrolTabKey[]): void {
      chosenTabs.value = tabsOfNewResult
      hasChosenResult.value = true
    },
    /** Shows one more tab, until the user chooses another result. */
    showTab(key: PatrolTabKey): void {
      if (!visibleTabs.value.includes(key)) chosenTabs.value = [...visibleTabs.value, key]
    },
  }
}

/**
 * Finds the forms in the tabs. After the page was closed, this returns the forms that the page had: a save that is still
 * running continues with them.
 */
function useFormsInTabs(viewOf: (key: PatrolTabKey) => FormTabView | undefined) {
  const findForms = () => new Map(patrolTabKeys.map((key) => [key, viewOf(key)?.form]))
  let formsOfClosedPage: ReturnType<typeof findForms> | undefined
  onBeforeUnmount(() => (formsOfClosedPage = findForms()))
  const currentForms = () => formsOfClosedPage ?? findForms()
  return {
    isPageClosed: () => !!formsOfClosedPage,
    formIn: (key: PatrolTabKey) => currentForms().get(key),
    forms: () => [...currentForms().values()].filter((form) => form !== undefined),
  }
}

export type PatrolTabs = ReturnType<typeof usePatrolTabs>
export function usePatrolTabs(patrol: OpenPatrol, tabPage: Readonly<Ref<InstanceType<typeof TabPage> | null>>) {
  const page = usePage()
  const { hasChosenResult, visibleTabs, createdTabs, showTabsOfResult, showTab } = useVisibleTabs(patrol)
  const components = computed(() => componentsOfTabs(patrol, hasChosenResult.value))
  const viewOf = (key: PatrolTabKey) => tabPage.value?.viewOf(tabIdOf(components.value[key])) as FormTabView | undefined
  const { isPageClosed, formIn, forms } = useFormsInTabs(viewOf)

  // ---- messages from the form of the record (`Screening.vue`)
  /** The result of the patrol has changed. The user has chosen it, or a save has set it. */
  page.localBus.on('setItems', async (tabsOfNewResult: PatrolTabKey[]) => {
    // A patrol that found no change needs a declaration only for a new point, so ask the server whether the point is
    // new.
    if (hasOnlyRecord(tabsOfNewResult) && !patrol.addsPoint && patrol.worksOnline.value)
      void patrol.checkWhetherNewPoint()
    // Take over the keys before the tabs appear: a declaration form reads its keys only once.
    const { record } = formIn(RECORD_TAB)?.opened.value ?? {}
    if (record) await patrol.updateKeysFrom(record)
    showTabsOfResult(tabsOfNewResult)
  })
  /** The record is loaded, or could not be loaded. */
  page.localBus.on('patrolRead', async (opened: OpenedForm) => {
    // While the record was loading, the user may already have typed into the other forms, or added photos. A photo that
    // the phone is still preparing is not in the draft yet.
    await Promise.all(forms().map((form) => form.waitForPendingWork()))
    patrol.reopenIfOutdated(
      opened,
      forms().some((form) => form.hasUnsavedInput()),
    )
  })

  // ---- what the forms lack for a save
  /** Whether the form has all its data. A declaration that was begun offline still has to read its point online. */
  const isLoaded = (form: RecordForm | undefined): form is RecordForm =>
    form?.state.value === 'ready' && !form.isFromLocalCopy()
  function isComplete({ form, skipsChecks }: RequiredForm): boolean {
    if (!isLoaded(form)) return false
    // A form whose page was closed too early has not restored its draft.
    if (isPageClosed() && !form.isStoringInput()) return false
    return !form.findInputProblem(skipsChecks)
  }

  return {
    /** The tabs for `TabPage`. */
    tabs: computed(() =>
      patrolTabKeys
        .filter((key) => createdTabs.has(key))
        .map((key) => ({ ...components.value[key], hidden: !visibleTabs.value.includes(key) })),
    ),
    /** Returns the form in the tab with this key. `undefined`: the tab has no form, or it is not loaded yet. */
    formIn,
    findSurveyForm: () => formIn(SURVEY_TAB) as InstanceType<typeof KindSurvey>['form'],
    /** Returns the forms in all tabs. */
    forms,
    /** Whether a tab that is or was visible has not loaded its form, or not restored the draft of this form yet. */
    lacksForm: () =>
      [...createdTabs].some((key) => {
        if (!patrolTabTable[key].formName) return false
        const form = formIn(key)
        return form?.state.value !== 'ready' || form.isOpening()
      }),
    /** Returns the first of these forms that is not loaded or not complete. */
    findIncompleteForm: (requiredForms: RequiredForm[]) => requiredForms.find((required) => !isComplete(required)),
    /** Opens the tab with this form, and shows the user what this form and the other required forms lack. */
    async showWhatIsMissing({ tab, form, skipsChecks }: RequiredForm, requiredForms: RequiredForm[]): Promise<void> {
      const wasLoaded = isLoaded(form)
      for (const one of requiredForms) one.form?.showProblems(one.form.findInputProblem(one.skipsChecks))
      // The tab may be hidden: a new point needs its declaration and survey whatever the patrol found.
      showTab(tab)
      await nextTick()
      await tabPage.value!.open(tabIdOf(components.value[tab]))
      if (wasLoaded) viewOf(tab)!.validateLogin(skipsChecks)
      else page.toast('内容还没有加载完成，请稍候或点击重试', { at: 'bottom' })
    },
  }
}
