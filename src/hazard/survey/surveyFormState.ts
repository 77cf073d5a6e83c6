/* Provides the state that the rows of a survey form share, and receives messages from other forms on the same page. */
import { inject, provide, ref, shallowRef, watch, type InjectionKey } from 'vue'
import { dictionary } from '@/common/script/dictionary'
import { hazardDivisions } from '@/common/script/divisions'
import type { Option } from '@/core/options'
import type { Survey } from '@/core/records'
import { usePage } from '@/platform/pages'
import type { RecordForm } from '@/record/form/useRecordForm'
import { countyCodeOf, fieldsForNewTown, setUnifiedCode } from './placeFields'
import type { SurveyFormTable } from './table'

const FORM_STATE: InjectionKey<SurveyFormState> = Symbol('survey')
export const useSurveyFormState = () => inject(FORM_STATE)!
export type SurveyFormState = ReturnType<typeof provideSurveyFormState>

const CODE_PAGE = 'pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex'
export const OTHER_REASON_CODE = '6'

/** `pointCode`: code of the patrolled point, if the survey belongs to a patrol. The survey may have another code. */
export function provideSurveyFormState(formTable: SurveyFormTable, form: RecordForm, pointCode = '') {
  const page = usePage()
  const { record, readableForm, state, opened } = form
  const { flags } = readableForm

  // ---- Reason why the point was added: stored as text. A text that is not in the list was typed by the user
  const reasons = dictionary.options('XCDYY')
  const isListed = (name: unknown) => reasons.some(({ key, value }) => key !== OTHER_REASON_CODE && value === name)
  let typedReason = ''
  watch(
    () => record.ZHDADDREASON,
    (reason) => {
      if (!reason) return
      flags.otherReason = !isListed(reason)
      if (flags.otherReason) typedReason = String(reason)
    },
    { flush: 'sync' },
  )
  watch(state, (newState) => {
    if (newState !== 'ready') return
    const { ZHDADDREASON: reason } = record
    flags.otherReason = reason ? !isListed(reason) : formTable.emptyReason === 'other' && !opened.value.isNew
  })
  function pickReason(code: string) {
    const other = code === OTHER_REASON_CODE
    record.ZHDADDREASON = other ? typedReason : (reasons.find(({ key }) => key === code)?.value ?? '')
    flags.otherReason = other
  }
  function writeReason(reason: string) {
    record.ZHDADDREASON = typedReason = reason
    // The text field stays open even if the typed text equals a name in the list.
    flags.otherReason = true
  }

  // ---- Town: the list is loaded when the county changes or the phone goes online
  const towns = shallowRef<Option[]>([])
  watch(
    () => (readableForm.online ? countyCodeOf(record) : ''),
    async (county) => {
      towns.value = []
      if (!county) return
      const found = await hazardDivisions.children(county, new AbortController().signal)
      if (county === countyCodeOf(record))
        towns.value = (found ?? []).map(({ code, name }) => ({ key: code, value: name }))
    },
  )
  const pickTown = (town: Option) => void Object.assign(record, fieldsForNewTown(record, town))

  // Pass a new code on to the other forms of this page: a declaration there is about the same point.
  page.bus.onReply('getCODE', (code) => page.localBus.emit('getCODE', code))
  page.localBus.on('getCODE', (code) => setUnifiedCode(form, code))
  const openCodePage = () => {
    const ownCodes = [opened.value.record?.UNIFIEDCODE, pointCode].join()
    page.push(CODE_PAGE, { type: formTable.kind.component, ownCodes })
  }

  const takePosition = ({ LONGITUDE, LATITUDE }: Survey) => void Object.assign(record, { LONGITUDE, LATITUDE })
  const pickingPoint = ref(false)
  /**
   * Resolves when the record is loaded and its draft is restored. Messages from other forms wait for this, because
   * loading would overwrite the values that the messages set.
   */
  const loaded = new Promise((done) => watch(() => state.value === 'ready', done, { once: true })).then(form.loaded)
  const onMessage = (message: string, take: Parameters<typeof page.localBus.on>[1]) =>
    page.localBus.on(message, async (value) => {
      page.localBus.emit('surveyHeard', message)
      await loaded
      if (value) take(value)
    })
  onMessage('setLonlat', takePosition)
  for (const [message, field] of Object.entries(formTable.messageFields ?? {}))
    onMessage(message, (value) => void (record[field] = value))
  page.localBus.emit('surveyHears')

  const shared = { reasons, pickReason, writeReason, towns, pickTown, openCodePage, pickingPoint, takePosition }
  provide(FORM_STATE, shared)
  return shared
}
