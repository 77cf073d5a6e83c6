/*
 * The reason why a point was added. The user picks it from a list, or types another reason into a text field. The record
 * stores only its text, so a text that is not in the list counts as typed.
 */
import { watch } from 'vue'
import { dictionary } from '@/common/script/dictionary'
import type { RecordForm } from '@/record/form/useRecordForm'
import type { SurveyFormTable } from './table'

export const OTHER_REASON_CODE = '6'

export function useNewPointReason(formTable: SurveyFormTable, { record, readableForm, state, opened }: RecordForm) {
  const reasons = dictionary.options('XCDYY')
  const isListed = (text: unknown) => reasons.some(({ key, value }) => key !== OTHER_REASON_CODE && value === text)
  /** The last reason that the user has typed. It comes back if they pick "other" again. */
  let typedReason = ''
  const showTextField = (isShown: boolean) => void (readableForm.flags.otherReason = isShown)

  // The reason can also come from a draft, or from a record that is read again.
  watch(
    () => record.ZHDADDREASON,
    (reason) => {
      if (!reason) return
      showTextField(!isListed(reason))
      if (!isListed(reason)) typedReason = String(reason)
    },
    { flush: 'sync' },
  )
  watch(state, (newState) => {
    if (newState !== 'ready') return
    const { ZHDADDREASON: reason } = record
    if (reason) showTextField(!isListed(reason))
    else showTextField(formTable.emptyReason === 'other' && !opened.value.isNew)
  })

  return {
    reasons,
    pickReason(code: string): void {
      const isOther = code === OTHER_REASON_CODE
      record.ZHDADDREASON = isOther ? typedReason : (reasons.find(({ key }) => key === code)?.value ?? '')
      showTextField(isOther)
    },
    writeReason(reason: string): void {
      typedReason = reason
      record.ZHDADDREASON = reason
      // The text field stays open even if the typed text equals a name in the list.
      showTextField(true)
    },
  }
}
