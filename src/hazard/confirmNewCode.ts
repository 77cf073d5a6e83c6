import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import type { RecordForm } from '@/record/form/useRecordForm'

/**
 * Returns a function that asks the user before a save gives an existing record another code: users take this for a way
 * to copy the record. `false`: the user does not want it. `questionFor`: returns the question for the record as it was
 * opened or last saved.
 */
export function createNewCodeQuestion(form: RecordForm, codeField: string, questionFor: (opened: Row) => string) {
  const page = usePage()
  /** The new code that the user has agreed to. After a failed save, the next save does not ask again. */
  let confirmedCode: unknown
  return async (): Promise<boolean> => {
    const { isNew, record = {} } = form.opened.value
    const code = form.record[codeField]
    if (isNew || !record[codeField] || [record[codeField], confirmedCode].includes(code)) return true
    const answer = await page.dialog({ title: '提示', text: questionFor(record), ok: '确定', cancel: '取消' })
    if (answer === 'ok') confirmedCode = code
    return answer === 'ok'
  }
}
