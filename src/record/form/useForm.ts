/* The form of a component: an engine, a draft that outlives the app, and the files of the record. */
import { inject, nextTick, onBeforeUnmount, provide, ref, watch, type InjectionKey } from 'vue'
import { keepTyped, whenHidden } from '@/common/script/leaving'
import type { KeptFile } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import type { WaitingFile } from '@/components/m-video/attachments'
import {
  asWaiting,
  dropLocalMedia,
  dropWaiting,
  forgetRows,
  localMedia,
  takeOver,
} from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { kept, keepWriting } from '@/platform/kept'
import type { Page, PageRef, Row } from '@/platform/types'
import { createForm, type Achieved, type Form, type FormHow } from './engine'
import { refused, stopped, type FormStore, type Outcome } from './store'
import { allRows, type FormTable, type SaveWords } from './table'
import { usePage } from '@/platform/pages'

/** The files of the record, which a component of their own looks after. */
export interface RecordFiles {
  bind(key: string): void
  /** What waits for a record to belong to; on the phone it is kept already. */
  waiting(): number
  waitingOnline(): WaitingFile[]
  resume(files: WaitingFile[]): void
}

/** `of`: field that names its record, in a form of several. */
type Waiting = WaitingFile & { of?: string }

/** What was typed into a form that ended without a save, as when the phone threw the page away. */
interface Draft {
  /** Key of a new record: photos are kept under it. */
  id?: string
  /** Only what differs from the record that was opened. */
  fields: Row
  /** On the server, but not bound to a record. */
  files?: Waiting[]
  achieved?: Achieved
}

/** Nothing: the page has closed. */
async function askToRestore(page: Page): Promise<boolean | undefined> {
  const title = '提示'
  const text = '上次填写的内容没有保存，是否恢复？'
  const answer = await page.dialog({ title, text, ok: '恢复', cancel: '不恢复' })
  if (answer !== 'cancel') return answer === 'ok' || undefined
  // The back key says no as well, and what is given up is gone.
  const sure = { title, text: '上次填写的内容和照片将被删除，无法找回。', ok: '删除', cancel: '恢复' }
  const given = await page.dialog(sure)
  return given === 'dismissed' ? undefined : given === 'cancel'
}
/** What several forms of a page have kept is one question. */
const asked = new WeakMap<PageRef, Promise<boolean | undefined>>()
function asksToRestore(page: Page) {
  const answer = asked.get(page.ref) ?? askToRestore(page)
  asked.set(page.ref, answer)
  return answer
}

const FORM: InjectionKey<RecordForm> = Symbol('form')
/** The form that a row stands in. */
export const useForm = () => inject(FORM)!

export function useRecordForm(table: FormTable, store: FormStore, how: FormHow = {}) {
  const page = usePage()
  const form: Form = createForm(table, store, how)
  const { record, state, opened } = form
  const BUSY = { busy: '保存中...' }
  const words: SaveWords = { ...BUSY, ...table.saving }
  /** The files are kept on the phone at once, as those of this kind of record; '': they go to the server. */
  const onPhone = () => opened.value.onPhone ?? ''
  /** By the field that names their record. */
  const lists = new Map<string, RecordFiles>()
  const files = {
    waiting: () => [...lists.values()].reduce((sum, list) => sum + list.waiting(), 0),
    waitingOnline: (): Waiting[] =>
      [...lists].flatMap(([of, list]) => list.waitingOnline().map((file) => (of ? { ...file, of } : file))),
    resume: (waiting: Waiting[]) =>
      lists.forEach((list, name) =>
        list.resume(waiting.flatMap(({ of = '', ...file }) => (of === name ? [file] : []))),
      ),
    bind: (keys: string[], saved: Row) =>
      lists.forEach((list, name) =>
        (name ? [String(saved[name] ?? '')] : keys).forEach((key) => key && list.bind(key)),
      ),
  }
  const mediaKey = ref('')

  // ---- what was typed outlives the page
  const offered = table.drafts !== 'returned' && !!store.draft
  const placeOf = (store: FormStore) => `draft:${session.userId()}:${store.draft}`
  let place = placeOf(store)
  let id = ''
  /** What is typed belongs to a draft: it has been asked about, and the record is not saved. */
  let keeping = false
  /** A save waits for the photos of the draft. */
  let restored: Promise<void> | undefined

  function draft(): Draft | undefined {
    if (!keeping) return undefined
    const fields = form.changed()
    const waiting = files.waitingOnline()
    const achieved = form.achieved()
    const tried = Object.keys(achieved.steps).length || Object.keys(achieved.notes).length
    const isNew = opened.value.isNew
    // On the phone the photos of a new record are kept under its key alone.
    const photos = isNew && onPhone() && files.waiting() > 0
    if (!waiting.length && !Object.keys(fields).length && !tried && !photos) return undefined
    return { id: isNew ? id : undefined, fields, files: waiting, achieved: tried ? achieved : undefined }
  }
  let drafts = offered ? keepWriting(place, draft) : undefined
  const keepDraft = () => drafts?.changed()
  if (drafts) {
    watch(record, keepDraft)
    whenHidden(() => drafts!.now())
    onBeforeUnmount(() => drafts!.now())
  } else if (table.drafts === 'returned') {
    const secret = allRows(table).flatMap((row) => (row.kind === 'password' ? [row.field] : []))
    keepTyped({
      form: {
        get value() {
          return Object.fromEntries(Object.entries(form.changed()).filter(([field]) => !secret.includes(field)))
        },
        // Over what the server answers, which may have been quicker than the phone's own store.
        set value(typed) {
          const restore = () => {
            if (state.value !== 'ready') return
            form.restore(typed)
            void nextTick(() => stop())
          }
          const stop = watch(state, restore, { immediate: true })
        },
      },
    })
  }

  async function goOnWith(last: Draft | undefined) {
    if (last) {
      const restores = await asksToRestore(page)
      if (restores === undefined) return
      if (restores) {
        form.restore(last.fields, last.achieved)
        await resumeFiles(last.files ?? [])
      } else await forget(last)
    }
    keeping = true
    keepDraft()
  }
  /** The files may have been taken with a network and are needed without one, or the other way round. */
  async function resumeFiles(waited: Waiting[], keptUnder = opened.value.isNew ? id : '') {
    const { key: owner } = opened.value
    if (onPhone()) {
      if (waited.length) await takeOver(waited, owner || id)
      return
    }
    const there = keptUnder ? (await localMedia(keptUnder)).map(asWaiting) : []
    files.resume([...waited, ...there])
    if (!there.length) return
    // Noted in the draft before the phone's own table forgets them.
    keeping = true
    await drafts?.now()
    await forgetRows(keptUnder)
  }
  /** Photos that stand in the record itself. */
  const dropPhotos = (fields: Row) =>
    dropWaiting(
      allRows(table).flatMap((row) =>
        row.kind === 'photos'
          ? ((fields[row.field] ?? []) as KeptFile[]).map(({ path, ...file }) => ({ ...file, kept: path, node: '' }))
          : [],
      ),
    )
  /** The person does not want it any more. */
  async function forget(last?: Draft) {
    keeping = false
    await dropPhotos(last?.fields ?? record)
    await dropWaiting([...(last?.files ?? []), ...files.waitingOnline()])
    await drafts?.now()
    if (opened.value.isNew) await dropLocalMedia(id)
  }

  async function load() {
    const last = offered ? await kept.get<Draft>(place) : undefined
    id = last?.id || id || NewGuid()
    await form.load(id)
    if (state.value !== 'ready') return
    restored = form.locked() ? undefined : goOnWith(last)
    await restored
    mediaKey.value = opened.value.key ?? ''
  }

  // ---- the network goes or comes back while the form is open
  let moving: Promise<unknown> = Promise.resolve()
  /**
   * The same form over another store: what was typed and the files that wait go along. `says`: around a save there;
   * `ready`: makes the record known there, and may refuse.
   */
  function moveTo(next: FormStore, says: SaveWords, ready = async () => true): Promise<boolean> {
    const moved = moving.then(async () => (await ready()) && move(next, says))
    moving = moved.catch(() => false)
    return moved
  }
  async function move(next: FormStore, says: SaveWords): Promise<boolean> {
    await restored
    const waiting = files.waitingOnline()
    const keptUnder = onPhone() ? opened.value.key : ''
    const isOpen = state.value === 'ready'
    if (!isOpen) form.openFrom(next)
    else if (!(await form.moveTo(next, id))) return false
    for (const word in words) delete words[word as keyof SaveWords]
    Object.assign(words, BUSY, says)
    if (drafts && placeOf(next) !== place) {
      const before = drafts
      place = placeOf(next)
      drafts = keepWriting(place, draft)
      await drafts.now()
      await before.drop()
    }
    if (!isOpen) {
      await load()
      return true
    }
    // The list of files is another one now.
    mediaKey.value = ''
    await nextTick()
    await resumeFiles(waiting, keptUnder)
    mediaKey.value = opened.value.key ?? ''
    keepDraft()
    return true
  }

  // ---- saving
  let saving = false
  /** On their way into the record. */
  const coming = new Set<Promise<unknown>>()
  const unsaved = () =>
    keeping && (Object.keys(form.changed()).length > 0 || ((!onPhone() || !!opened.value.isNew) && files.waiting() > 0))

  let stored = false
  /** It was saved while the page stays, and is as it was then. */
  const isSaved = () => stored && !Object.keys(form.changed()).length && (!!onPhone() || !files.waiting())

  /** `send`: another way than the form's own store, for a page that saves several records in one go. */
  async function Savedata(send?: FormStore['save']): Promise<Outcome> {
    if (saving) {
      if (words.again) page.toast(words.again)
      return refused()
    }
    if (state.value !== 'ready') return refused()
    saving = true
    const release = words.busy ? page.loading(words.busy) : () => {}
    try {
      // A host sets the key and saves in one go.
      await nextTick()
      await restored
      await moving
      if ((await Promise.all(coming)).some((came) => !came)) return stopped('上传失败！')
      const outcome = await form.save(async () => drafts?.now(), send)
      if (outcome.ok) {
        keeping = false
        stored = true
        void drafts?.now()
        files.bind(outcome.keys, { ...record, ...outcome.record })
      }
      return outcome
    } finally {
      saving = false
      release()
    }
  }

  /** What was saved here counts as typed there as well, when the same form opens over that store. */
  async function offerTo(next: FormStore, fields: Row): Promise<void> {
    const there = placeOf(next)
    const before = await kept.get<Draft>(there)
    await kept.set(there, { ...before, fields: { ...before?.fields, ...fields } } satisfies Draft)
  }

  const all = {
    ...form,
    words,
    offerTo,
    onPhone,
    mediaKey,
    load,
    moveTo,
    /** Whether it is saved on the phone, once a move under way is through. */
    moved: () => moving.then(() => !!onPhone()),
    Savedata,
    unsaved,
    isSaved,
    /** The page stays after the save: what is typed from here on is kept again. */
    goOn: () => void (keeping = true),
    forget: () => forget(),
    keepDraft,
    /** The draft is back in the form, or given up. */
    restored: () => restored,
    isSaving: () => saving,
    /** What comes belongs into the record; nothing: it did not come, and a save that waited for it stops. */
    saveWaitsFor(work: Promise<unknown>) {
      coming.add(work)
      void work.finally(() => coming.delete(work))
    },
    /** Whoever draws the files says where they are. */
    withFiles: (of: string, list: RecordFiles) => void lists.set(of, list),
  }
  provide(FORM, all)
  return all
}
export type RecordForm = ReturnType<typeof useRecordForm>
