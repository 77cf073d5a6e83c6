/* Opens the survey forms of the list of hazard points. After a form was saved, tells the user and reloads the list. */
import { reloadAfterSave } from '@/components/list/usePagedList'
import type { HazardKind } from '@/hazard/kinds'
import { getOpenPages, usePage } from '@/platform/pages'
import type { PageRef, QueryInput, Row } from '@/platform/types'
import type { TableList } from '@/record/list/useList'

/** Returns the function that opens a form. */
export function useSurveyForms(list: TableList<Row, Row>) {
  const page = usePage()
  const showSuccess = () => page.toast('保存成功！', { at: 'top', ms: 2000 })
  /** The page above the list. If the app has restarted, a form may already be open there. */
  const pageAbove = (): PageRef | undefined => getOpenPages()[getOpenPages().indexOf(page.ref) + 1]

  /** Page of the form that was opened last, until the user returns to the list. */
  let formPage = pageAbove()
  const hasSaved = () => !!formPage?.api.isSaved?.()
  page.onShow(() => {
    if (hasSaved()) {
      showSuccess()
      void list.restart()
    }
    formPage = undefined
  })
  // The form of a slope also sends this event after a save.
  page.bus.on('slopeForm', (saved) => {
    if (!saved) return
    // Don't tell the user a second time when they return to the list. But if they have left that form during its save,
    // `formPage` may be another form, which is not saved yet.
    if (hasSaved()) formPage = undefined
    showSuccess()
    void reloadAfterSave(page, list.list)
  })

  return (kind: HazardKind, query: QueryInput) => {
    formPage = page.push(kind.formRoute, query)
  }
}
