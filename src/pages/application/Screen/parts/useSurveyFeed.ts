/*
 * Copies input of the declaration form into the survey form of the same patrol, while the user types. The two forms
 * exchange messages on `page.localBus`: `surveyFormState.ts` has the side of the survey form.
 */
import { watch } from 'vue'
import type { HazardPoint } from '@/core/records'
import { usePage } from '@/platform/pages'
import type { RecordForm } from '@/record/form/useRecordForm'

/** Messages with the value of a text field, by the name of this field. */
const TEXT_FIELD_MESSAGES = {
  DISASTERUNITNAME: 'setName',
  WXHS: 'setHOME',
  THREATENPEOPLE: 'setPEO',
  THREATENASSETS: 'setMoney',
} as const
type TextField = keyof typeof TEXT_FIELD_MESSAGES
type SurveyMessage = (typeof TEXT_FIELD_MESSAGES)[TextField] | 'setDJ' | 'setLonlat'

const fieldOf = ({ target }: FocusEvent) =>
  (target as HTMLElement).closest<HTMLElement>('[data-field]')?.dataset.field ?? ''

export function useSurveyFeed({ record, state, isStoringInput, isInputBlocked }: RecordForm) {
  const { localBus } = usePage()
  /** Messages that the survey form has not received, because it is not loaded yet. It requests them when it is. */
  const notReceived = new Map<SurveyMessage, unknown>()
  localBus.on('surveyHeard', (message: SurveyMessage) => void notReceived.delete(message))
  localBus.on('surveyHears', () => notReceived.forEach((value, message) => localBus.emit(message, value)))
  function send(message: SurveyMessage, value: unknown): void {
    notReceived.set(message, value)
    localBus.emit(message, value)
  }

  let previousLevel: unknown
  watch(
    () => record.DISASTERLEVEL,
    (level) => {
      if (state.value !== 'ready') return
      // Send the level only when the user picks it. A level from a draft, or from a record that is read again, was
      // already sent when the user picked it. A level that changes during a save comes from a colleague.
      const isFromUser = isStoringInput() && !isInputBlocked.value
      if (isFromUser && level !== previousLevel) send('setDJ', level)
      previousLevel = level
    },
    { flush: 'sync' },
  )

  let valueAtFocus: unknown
  return {
    /** Call this when the user enters a field of the form. */
    onFocusIn(event: FocusEvent): void {
      valueAtFocus = record[fieldOf(event)]
    },
    /** Call this when the user leaves a field of the form. */
    onFocusOut(event: FocusEvent): void {
      const field = fieldOf(event)
      // Send only a changed value: the survey may have a newer one than the declaration.
      if (field in TEXT_FIELD_MESSAGES && record[field] !== valueAtFocus)
        send(TEXT_FIELD_MESSAGES[field as TextField], record[field])
    },
    /** Call this when the user picks the position on the map. */
    sendPosition: (position: Pick<HazardPoint, 'LONGITUDE' | 'LATITUDE'>) => send('setLonlat', position),
  }
}
