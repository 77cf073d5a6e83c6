/* Provides the state that the rows of a survey form share, and receives messages from other forms on the same page. */
import { inject, provide, ref, shallowRef, watch, type InjectionKey } from 'vue'
import { hazardDivisions } from '@/common/script/divisions'
import type { Option } from '@/core/options'
import type { Survey } from '@/core/records'
import { usePage } from '@/platform/pages'
import type { RecordForm } from '@/record/form/useRecordForm'
import { countyCodeOf, fieldsForNewTown, setUnifiedCode } from './placeFields'
import type { SurveyFormTable } from './table'
import { useNewPointReason } from './useNewPointReason'

const FORM_STATE: InjectionKey<SurveyFormState> = Symbol('survey')
export const useSurveyFormState = () => inject(FORM_STATE)!
export type SurveyFormState = ReturnType<typeof provideSurveyFormState>

const CODE_PAGE = 'pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex'

/** `pointCode`: code of the patrolled point, if the survey belongs to a patrol. The survey may have another code. */
export function provideSurveyFormState(formTable: SurveyFormTable, form: RecordForm, pointCode = '') {
  const page = usePage()
  const { record, readableForm, state, opened } = form
  const newPointReason = useNewPointReason(formTable, form)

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
  // Confirm each message. The other form repeats messages that were sent before this form was loaded: it does so when it
  // receives 'surveyHears'.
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

  const shared = { ...newPointReason, towns, pickTown, openCodePage, pickingPoint, takePosition }
  provide(FORM_STATE, shared)
  return shared
}
