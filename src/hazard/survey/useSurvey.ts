/* What the rows of a survey form share: fields that belong together, and messages of other forms of the page. */
import { inject, provide, ref, shallowRef, watch, type InjectionKey } from 'vue'
import { dictionary } from '@/common/script/dictionary'
import { hazardDivisions } from '@/common/script/divisions'
import type { Option } from '@/core/options'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import type { RecordForm } from '@/record/form/useForm'
import { countyOf, withCode, withTown } from './place'
import type { SurveyTable } from './table'

const SURVEY: InjectionKey<Survey> = Symbol('survey')
export const useSurvey = () => inject(SURVEY)!
export type Survey = ReturnType<typeof provideSurvey>

const CODE_PAGE = 'pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex'
export const OTHER_REASON = '6'

export function provideSurvey(table: SurveyTable, form: RecordForm) {
  const page = usePage()
  const { record, shown, state, opened } = form
  const { flags } = shown

  // ---- the reason is kept as a text; what is no name of the list was written by hand
  const reasons = dictionary.options('XCDYY')
  const listed = (name: unknown) => reasons.some(({ key, value }) => key !== OTHER_REASON && value === name)
  let written = ''
  watch(
    () => record.ZHDADDREASON,
    (reason) => {
      if (!reason) return
      flags.otherReason = !listed(reason)
      if (flags.otherReason) written = String(reason)
    },
    { flush: 'sync' },
  )
  watch(state, (now) => {
    if (now !== 'ready') return
    const { ZHDADDREASON: reason } = record
    flags.otherReason = reason ? !listed(reason) : table.emptyReason === 'other' && !opened.value.isNew
  })
  function pickReason(code: string) {
    const other = code === OTHER_REASON
    record.ZHDADDREASON = other ? written : (reasons.find(({ key }) => key === code)?.value ?? '')
    flags.otherReason = other
  }
  function writeReason(reason: string) {
    record.ZHDADDREASON = written = reason
    // Also while it reads like a name of the list.
    flags.otherReason = true
  }

  // ---- a town belongs to its county, whenever that or the network comes
  const towns = shallowRef<Option[]>([])
  watch(
    () => (shown.online ? countyOf(record) : ''),
    async (county) => {
      towns.value = []
      if (!county) return
      const found = await hazardDivisions.children(county, new AbortController().signal)
      if (county === countyOf(record)) towns.value = (found ?? []).map(({ code, name }) => ({ key: code, value: name }))
    },
  )
  const pickTown = (town: Option) => void Object.assign(record, withTown(record, town))

  // Another form of the page, a declaration beside the survey, is about the same point.
  page.bus.answer('getCODE', (code) => page.local.emit('getCODE', code))
  page.local.on('getCODE', (code) => void Object.assign(record, withCode(record, code)))
  const openCodePage = () => void page.push(CODE_PAGE, { type: table.kind.component })

  const takePosition = ({ LONGITUDE, LATITUDE }: Row) => void Object.assign(record, { LONGITUDE, LATITUDE })
  const pickingPoint = ref(false)
  /** The record has come, with all that was left of it: what is said before that would be lost. */
  const isThere = new Promise((done) => watch(() => state.value === 'ready', done, { once: true })).then(form.loaded)
  const hear = (message: string, take: Parameters<typeof page.local.on>[1]) =>
    page.local.on(message, async (told) => {
      page.local.emit('surveyHeard', message)
      await isThere
      if (told) take(told)
    })
  hear('setLonlat', takePosition)
  for (const [message, field] of Object.entries(table.hears ?? {})) hear(message, (told) => void (record[field] = told))
  page.local.emit('surveyHears')

  const survey = { reasons, pickReason, writeReason, towns, pickTown, openCodePage, pickingPoint, takePosition }
  provide(SURVEY, survey)
  return survey
}
