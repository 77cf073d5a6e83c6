import {
  computed,
  inject,
  nextTick,
  onBeforeUnmount,
  provide,
  reactive,
  ref,
  shallowRef,
  watch,
  type InjectionKey,
} from 'vue'
import {
  asWaiting,
  dropLocalMedia,
  dropWaiting,
  forgetRows,
  localMedia,
  takeOver,
} from '@/components/m-video/localMedia'
import type { WaitingFile } from '@/components/m-video/attachments'
import { localRecords } from '@/common/script/db/localRecords'
import { definitionOf } from '@/common/script/db/tableDefinitions'
import { dictionary } from '@/common/script/dictionary'
import { hazardDivisions } from '@/common/script/divisions'
import { whenHidden } from '@/common/script/leaving'
import { session } from '@/common/script/session'
import { util } from '@/common/script/util'
import type { Option } from '@/core/options'
import { messages } from '@/platform/messages'
import { pages, usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import {
  familyOf,
  findMade,
  keyOf,
  readLocalRecord,
  readServerRecord,
  saveOnServer,
  type Family,
  type Sent,
} from '../records'
import { changes, draftOf, type Draft } from './draft'
import { openedByHost, openedByPage, type HostSettings } from './opening'
import { countyOf, withCode, withTown } from './place'
import { keyToSave, recordToSave, type HostKeys } from './saving'
import { fieldsOf, rowsFilled, rowsOf, type Check, type FormState, type RowSettings, type SurveyTable } from './table'

export interface SurveyProps extends HostSettings, HostKeys {
  form: SurveyTable
  /** It is a page: opened by its query, saved by its title bar, left by itself. */
  page?: boolean
  /** "browse": only looked at. */
  type?: string
}
/** The files of the record, which a component of their own looks after. */
export interface RecordFiles {
  bind(key: string): void
  /** What waits for a record to belong to; on the phone it is kept already. */
  waiting(): number
  waitingOnline(): WaitingFile[]
  resume(files: WaitingFile[]): void
}
/** Nothing: it was not saved, and the person has been told. */
export type Outcome = { added: boolean } | undefined

const FORM: InjectionKey<SurveyForm> = Symbol('survey form')
/** The form that a row stands in. */
export const useForm = () => inject(FORM)!
export type SurveyForm = ReturnType<typeof useSurveyForm>

const CODE_PAGE = '/pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex'
const OTHER_REASON = '6'
const DRAFT_AFTER = 400

const text = (value: unknown) => String(value ?? '')

export function useSurveyForm(props: SurveyProps, files: RecordFiles) {
  const { form } = props
  const { kind } = form
  const page = usePage()
  const online = session.mode === 'online'
  const opening = props.page ? openedByPage(page.query, online) : openedByHost({ ...props }, online, form.keepsSource)

  // ---- the record: codes as the server has them; names are looked up when they are shown
  const record = reactive<Row>({})
  /** As it was opened: what differs is not saved yet. */
  let opened: Row = {}
  /** As it lies on the server or on the phone; nothing for a new one. */
  let loaded: Row | undefined
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  const mediaKey = ref('')
  const browsing = computed(() => props.type === 'browse')
  const locked = computed(() => browsing.value && form.browse === 'all')
  const locks = (row: RowSettings) => row.disabled || locked.value || (browsing.value && !!row.browseLocks)

  const rows = form.sections.flatMap(rowsOf)
  const groups = rows.filter((row) => row.kind === 'group')
  const rowCounts = reactive<{ [group: string]: number }>({})
  const countRows = () => groups.forEach((group) => (rowCounts[group.label] = rowsFilled(group, record)))

  function blank(): Row {
    const columns = [...Object.keys(definitionOf(kind.localTable)?.DTO ?? {}), ...rows.flatMap(fieldsOf)]
    const empty = Object.fromEntries(columns.map((column) => [column, '']))
    for (const own of ['ISUPLOAD', 'DATASTATUS', 'ZHDADDREASON']) delete empty[own]
    return empty
  }

  async function load(): Promise<void> {
    const { read, save, preset } = opening
    state.value = 'loading'
    const found =
      read && (await (online ? readServerRecord(kind, read) : readLocalRecord(kind, text(read.UNIFIEDCODE))))
    if (read && !found) {
      state.value = 'failed'
      return
    }
    loaded = found?.record
    const draft = locked.value ? undefined : drafts.read()
    opened = loaded
      ? { ...preset, ...loaded }
      : { ...blank(), ...preset, UNIFIEDCODE: text(save.UNIFIEDCODE), GUID: draft?.GUID || util.NewGuid() }
    Object.assign(record, opened)
    groups.forEach((group) => (rowCounts[group.label] = 1))
    if (loaded) countRows()
    readReason()
    void loadTowns()
    state.value = 'ready'
    if (!locked.value) await (restored = goOnWith(draft))
    // A record that is only on the phone needs its key before it is saved: photos are kept under it at once.
    mediaKey.value = loaded ? found!.mediaKey : online ? '' : record.GUID
  }

  // ---- what was typed outlives the page
  const { UNIFIEDCODE, sjlyid } = opening.save
  const drafts = draftOf(kind, UNIFIEDCODE || sjlyid || `new ${text(opening.preset.F_PROJECTID)}`)
  let timer: ReturnType<typeof setTimeout> | undefined
  let keeping = false
  let sentAs: string | undefined
  /** A save waits for the photos of the draft. */
  let restored: Promise<void> | undefined

  async function goOnWith(draft: Draft | undefined) {
    if (draft && (Object.keys(draft.fields).length || draft.files?.length)) {
      const title = '提示'
      const text = '上次填写的内容没有保存，是否恢复？'
      const answer = await messages.dialog({ title, text, ok: '恢复', cancel: '不恢复' })
      if (answer === 'dismissed') return
      // The back key says no as well, and what is given up is gone.
      const last = { title, text: '上次填写的内容和照片将被删除，无法找回。', ok: '删除', cancel: '恢复' }
      const given = answer === 'cancel' && (await messages.dialog(last))
      if (given === 'dismissed') return
      if (given !== 'ok') {
        Object.assign(record, draft.fields)
        groups.forEach(
          (group) => (rowCounts[group.label] = Math.max(rowCounts[group.label], rowsFilled(group, record))),
        )
        readReason()
        sentAs = draft.sent
        await resumeFiles(draft.files ?? [])
      } else await forget()
    }
    keeping = true
    keepDraft()
  }
  /** The files may have been taken with a network and are needed without one, or the other way round. */
  async function resumeFiles(waited: WaitingFile[]) {
    if (!online) {
      if (waited.length) await takeOver(waited, text(loaded?.GUID || record.GUID))
      return
    }
    const onPhone = loaded ? [] : (await localMedia(record.GUID)).map(asWaiting)
    files.resume([...waited, ...onPhone])
    if (!onPhone.length) return
    // Noted in the draft before the phone's own table forgets them.
    keeping = true
    keepDraft()
    await forgetRows(record.GUID)
  }
  function keepDraft() {
    clearTimeout(timer)
    if (!keeping) return
    const fields = changes(record, opened)
    const waiting = files.waitingOnline()
    if (loaded && !waiting.length && !Object.keys(fields).length) drafts.drop()
    else drafts.keep({ GUID: loaded ? undefined : record.GUID, fields, files: waiting, sent: sentAs })
  }
  /** The person does not want it any more. */
  async function forget() {
    keeping = false
    await dropWaiting([...(drafts.read()?.files ?? []), ...files.waitingOnline()])
    drafts.drop()
    if (!loaded) await dropLocalMedia(record.GUID)
  }
  watch(record, () => {
    clearTimeout(timer)
    timer = setTimeout(keepDraft, DRAFT_AFTER)
  })
  whenHidden(keepDraft)
  onBeforeUnmount(keepDraft)

  // ---- fields that belong together
  const otherReason = ref(false)
  const reasons = () => dictionary.options('XCDYY')
  /** The reason is kept as a text; what is no name of the list was written by hand. */
  function readReason() {
    const listed = reasons().some(({ key, value }) => key !== OTHER_REASON && value === record.ZHDADDREASON)
    otherReason.value = !!record.ZHDADDREASON && !listed
  }
  function pickReason(code: string) {
    const other = code === OTHER_REASON
    if (!other || !otherReason.value) record.ZHDADDREASON = other ? '' : dictionary.name('XCDYY', code)
    otherReason.value = other
  }

  const towns = shallowRef<Option[]>([])
  async function loadTowns() {
    const county = countyOf(record)
    towns.value = []
    if (!online || !county) return
    const found = await hazardDivisions.children(county, new AbortController().signal)
    if (county === countyOf(record)) towns.value = (found ?? []).map(({ code, name }) => ({ key: code, value: name }))
  }
  const pickTown = (town: Option) => void Object.assign(record, withTown(record, town))
  function takeCode(code: Row) {
    Object.assign(record, withCode(record, code))
    void loadTowns()
  }
  // Another form of the page, a declaration beside the survey, is about the same point.
  page.bus.answer('getCODE', (code) => page.local.emit('getCODE', code))
  page.local.on('getCODE', takeCode)
  const openCodePage = () => void pages.push(CODE_PAGE, { type: kind.component })

  const takePosition = ({ LONGITUDE, LATITUDE }: Row) => void Object.assign(record, { LONGITUDE, LATITUDE })
  const pickingPoint = ref(false)
  page.local.on('setLonlat', takePosition)
  for (const [message, field] of Object.entries(form.hears ?? {}))
    page.local.on(message, (value) => {
      if (value) record[field] = value
    })

  // ---- saving
  let saving = false
  const unsaved = () =>
    keeping && (Object.keys(changes(record, opened)).length > 0 || ((online || !loaded) && files.waiting() > 0))

  function missing(): Check | undefined {
    const empty = (value: unknown) => !(form.blanksCount ? text(value) : text(value).trim())
    return form.checks.find(({ field, onlineOnly }) => (online || !onlineOnly) && empty(record[field]))
  }

  async function Savedata(): Promise<Outcome> {
    if (saving || state.value !== 'ready') return undefined
    saving = true
    const release = messages.loading('保存中...')
    try {
      // A host sets the key and saves in one go.
      await nextTick()
      await restored
      return await (online ? saveOnline() : saveOnPhone())
    } finally {
      saving = false
      release()
    }
  }

  function isSaved(as: Row) {
    keeping = false
    loaded = as
    opened = { ...record }
    drafts.drop()
  }

  /** A save without an answer may have made the record; the next one must not make another. */
  async function saveNew(family: Family, body: Row): Promise<Sent> {
    const made = sentAs ? await findMade(kind, { ...body, UNIFIEDCODE: sentAs }) : { key: '' }
    if (!made) return { ok: false, message: '' }
    sentAs = text(body.UNIFIEDCODE)
    keepDraft()
    const sent = await saveOnServer(kind, family, made.key, body)
    if (!sent.ok && sent.message) sentAs = undefined
    return sent
  }

  async function saveOnline(): Promise<Outcome> {
    const added = !loaded
    const family = familyOf(opening.save.sjly)
    const body = recordToSave(record, opening.save, props)
    const key = keyToSave(family, opening.save, loaded, props)
    const sent = key ? await saveOnServer(kind, family, key, body) : await saveNew(family, body)
    if (!sent.ok) {
      // Without a network the app starts in its other way of working, and the draft goes on there.
      const way = navigator.onLine ? '' : '没有网络，内容已保留。重新打开应用后可离线保存。'
      messages.toast(`保存失败！${sent.message || way}`, { at: 'bottom' })
      return undefined
    }
    isSaved({ ...body, [keyOf(family)]: sent.keys[0] })
    sent.keys.forEach(files.bind)
    return { added }
  }

  async function saveOnPhone(): Promise<Outcome> {
    const added = !opening.save.UNIFIEDCODE
    const body = recordToSave(record, opening.save)
    const { ok, guid } = await localRecords.save(kind.localTable, body, loaded)
    messages.toast(`${added ? '新增' : '编辑'}${ok ? '成功' : '失败'}！`)
    if (!ok) return undefined
    isSaved((await localRecords.find(kind.localTable, 'GUID', guid)) ?? body)
    page.bus.emit('disasterAddSuccess')
    return { added }
  }

  void load()
  const shown: FormState = {
    online,
    record,
    get otherReason() {
      return otherReason.value
    },
  }
  const all = {
    ...{ form, online, record, shown, state, locked, locks, mediaKey, rowCounts },
    ...{
      load,
      towns,
      pickTown,
      reasons,
      otherReason,
      pickReason,
      OTHER_REASON,
      openCodePage,
      pickingPoint,
      takePosition,
    },
    ...{ missing, Savedata, unsaved, forget, keepDraft, isSaving: () => saving },
  }
  provide(FORM, all)
  return all
}
