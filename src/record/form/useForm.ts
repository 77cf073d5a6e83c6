/* The form of a component: an engine, a draft that outlives the app, and the files of the record. */
import { computed, inject, nextTick, onBeforeUnmount, provide, reactive, ref, watch, type InjectionKey } from 'vue'
import { keepTyped, whenHidden } from '@/common/script/leaving'
import { post, type KeptFile } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import { DOUBTS } from '@/components/form/fields'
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
import type { Row } from '@/platform/types'
import { placeAt } from '../store'
import { asksToRestore, draftOf, type Draft, type Waiting } from './draft'
import { createForm, type Form, type FormHow } from './engine'
import { refused, stopped, type FormPlaces, type FormStore, type Outcome, type Way } from './store'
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

const FORM: InjectionKey<RecordForm> = Symbol('form')
/** The form that a row stands in. */
export const useForm = () => inject(FORM)!

export const NEEDS_NETWORK = '没有网络时不能提交，已填写的内容会保留。恢复在线后再提交。'
const MOVED_NOWHERE = '此记录只能在联网时保存，已填写的内容会保留'
const ANOTHER = {
  title: '提示',
  text: '上次提交的内容其实已经保存，不能再修改。要把现在的内容作为新的一条提交吗？',
  ok: '再提交一条',
  cancel: '取消',
}

/** `places`: the record's store, or the one to take with and without a network; then the form follows the session. */
export function useRecordForm(table: FormTable, places: FormPlaces, how: FormHow = {}) {
  const page = usePage()
  const isOnline = () => session.mode !== 'offline'
  const beganOnline = isOnline()
  let store = placeAt(places, beganOnline)
  const form: Form = createForm(table, store, how)
  const { record, state, opened } = form
  /** Without a network its records go nowhere. */
  const stranded = computed(() => !isOnline() && typeof places !== 'function' && !form.locked())
  const words = reactive<SaveWords>({})
  function choose() {
    for (const word in words) delete words[word as keyof SaveWords]
    Object.assign(words, { busy: '保存中...' }, store.words?.(!!opened.value.isNew) ?? table.saving)
  }
  choose()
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
  let id = ''
  /** Files of a draft that are not back in their lists yet. */
  let awaited: Waiting[] = []
  /** The draft is to be written: there may be something that is neither saved nor thrown away. */
  let keeping = false
  /** A save waits for the photos of the draft. */
  let restored: Promise<void> | undefined

  function describe(): Draft | undefined {
    if (!keeping) return undefined
    const fields = form.changed()
    const waiting = [...awaited, ...files.waitingOnline()]
    const achieved = form.achieved()
    const isNew = !!opened.value.isNew
    // On the phone the photos of a new record are kept under its key alone.
    const photos = isNew && onPhone() && files.waiting() > 0
    if (!waiting.length && !Object.keys(fields).length && !achieved && !photos) return undefined
    return { ...(isNew && { id, first: form.first() }), fields, files: waiting, achieved }
  }
  const offered = table.drafts !== 'returned' && !!store.draft
  const draft = offered ? draftOf(table.name ?? page.ref.route, store.draft, describe) : undefined
  const keepDraft = () => draft?.changed()
  if (draft) {
    watch(record, keepDraft)
    whenHidden(() => draft.now())
    onBeforeUnmount(() => draft.now())
  } else if (table.drafts === 'returned') {
    const secret = allRows(table).flatMap((row) => (row.kind === 'password' ? [row.field] : []))
    keepTyped({
      form: {
        get value() {
          return Object.fromEntries(Object.entries(form.changed()).filter(([field]) => !secret.includes(field)))
        },
        // The server may answer before or after this: what was typed goes over its answer in either case.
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
    const restores = last && (await asksToRestore(page))
    // The page closed before the person answered: the draft stays as it is, for the next time.
    if (last && restores === undefined) return
    draft?.begin()
    if (last && restores) {
      form.restore(last.fields, last.achieved, last.first)
      awaited = last.files ?? []
      keeping = true
      await nextTick()
      await resumeFiles(awaited)
    } else if (last) await forget(last)
    keeping = true
    keepDraft()
  }
  /** The files may have been taken with a network and are needed without one, or the other way round. */
  async function resumeFiles(waited: Waiting[], keptUnder = opened.value.isNew ? id : '') {
    const { key: owner } = opened.value
    if (onPhone()) {
      if (waited.length) await takeOver(waited, owner || id)
      awaited = []
      return
    }
    files.resume(waited)
    awaited = []
    const there = keptUnder ? (await localMedia(keptUnder)).map(asWaiting) : []
    if (!there.length) return
    files.resume(there)
    // Noted in the draft before the phone's own table forgets them.
    await draft?.now()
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
    await draft?.now()
    if (opened.value.isNew) await dropLocalMedia(id)
  }

  async function load() {
    const last = await draft?.last()
    id = last?.id || id || NewGuid()
    await form.load(id)
    if (state.value !== 'ready') return
    choose()
    restored = form.locked() ? undefined : goOnWith(last)
    await restored
    mediaKey.value = opened.value.key ?? ''
  }
  /** A form that is filled in again and again: the next record. */
  async function startAnew() {
    keeping = false
    await draft?.now()
    id = ''
    await load()
  }

  // ---- the network goes or comes back while the form is open
  let moving: Promise<unknown> = Promise.resolve()
  /** Goes on in the other place, with what was typed and the files that wait. */
  function follow(online: boolean): Promise<void> {
    const moved = moving.then(async () => {
      const isOpen = state.value === 'ready'
      // What could not be read may come now.
      if (typeof places !== 'function') return online && !isOpen ? load() : undefined
      // What can only be looked at is saved nowhere.
      if (isOpen && opened.value.held) return
      const loaded = isOpen && !opened.value.isNew
      // A record of the phone is saved there and goes up with the others.
      if (online && loaded && !beganOnline) return
      const next = placeAt(places, online)
      const known = !loaded || !next.takeAlong || (await next.takeAlong(opened.value))
      if (!known || !(await move(next))) page.toast(MOVED_NOWHERE, { at: 'bottom' })
    })
    moving = moved.catch(() => undefined)
    return moved
  }
  async function move(next: FormStore): Promise<boolean> {
    await restored
    const waiting = files.waitingOnline()
    const keptUnder = onPhone() ? opened.value.key : ''
    const isOpen = state.value === 'ready'
    if (!isOpen) form.openFrom(next)
    else if (!(await form.moveTo(next, id))) return false
    store = next
    choose()
    await draft?.moveTo(next.draft)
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
  let saving: Promise<Outcome> | undefined
  /** What has still to come into the record before it can be saved, such as photos being made smaller. */
  const coming = new Set<Promise<unknown>>()
  const unsaved = () =>
    keeping && (Object.keys(form.changed()).length > 0 || ((!onPhone() || !!opened.value.isNew) && files.waiting() > 0))

  let stored = false
  /** It was saved, the page is still open, and nothing was changed since. */
  const isSaved = () => stored && !Object.keys(form.changed()).length && (!!onPhone() || !files.waiting())

  /** Photos that stand in the record are sent apart from it, by the outbox. */
  const photoFields = allRows(table).flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  function wayOf(way: Way): Way {
    const { photos } = store
    if (!photos) return way
    const without = (record: Row) =>
      Object.fromEntries(Object.entries(record).filter(([field]) => !photoFields.includes(field)))
    return { ...way, save: (record, saving) => way.save(without(record), saving) }
  }
  async function sendPhotos([owner = '']: string[]) {
    const chosen = store.photos ? photoFields.flatMap((field) => (record[field] ?? []) as KeptFile[]) : []
    if (chosen.length) await post(chosen.map((file) => ({ file, owner, ...store.photos! })))
  }

  async function run(given?: Way): Promise<Outcome> {
    // A host sets the key and saves in one go.
    await nextTick()
    await restored
    await moving
    if (stranded.value) return stopped(NEEDS_NETWORK)
    if ((await Promise.all(coming)).some((came) => !came)) return stopped('上传失败！')
    const outcome = await form.save({
      // The store of now: the network may have gone since the tap.
      way: wayOf(given ?? store),
      keep: async () => draft?.now(),
      another: async () => (await page.dialog(ANOTHER)) === 'ok',
    })
    if (outcome.ok) {
      await sendPhotos(outcome.keys)
      store.stored?.()
      keeping = false
      stored = true
      void draft?.now()
      files.bind(outcome.keys, { ...record, ...outcome.record })
    }
    return outcome
  }
  /** `way`: another one than the form's own store, for a page that saves several records in one go. */
  async function Savedata(way?: Way): Promise<Outcome> {
    if (saving) {
      if (words.again) page.toast(words.again)
      return refused()
    }
    if (state.value !== 'ready') return refused()
    const release = words.busy ? page.loading(words.busy) : () => {}
    try {
      return await (saving = run(way))
    } finally {
      saving = undefined
      release()
    }
  }

  const all = {
    ...form,
    words,
    stranded,
    offerTo: (next: FormStore, fields: Row) => draft?.offerTo(next.draft, fields),
    onPhone,
    mediaKey,
    load,
    startAnew,
    follow,
    /** It can be saved on the phone when the network goes. */
    follows: typeof places === 'function',
    /** Whether it is saved on the phone, once a move under way is through. */
    moved: () => moving.then(() => !!onPhone()),
    /** Whether a record that was saved can't be changed from here, and whether there can be others. */
    onlyAdds: () => store.onlyAdds,
    Savedata,
    unsaved,
    isSaved,
    /** The page stays after the save: what is typed from here on is kept again. */
    goOn() {
      keeping = true
      keepDraft()
    },
    forget: () => forget(),
    keepDraft,
    /** The draft is back in the form, or given up. */
    restored: () => restored,
    /** The save that is under way. */
    saving: () => saving,
    /** What comes belongs into the record; nothing: it did not come, and a save that waited for it stops. */
    saveWaitsFor(work: Promise<unknown>) {
      coming.add(work)
      void work.finally(() => coming.delete(work))
    },
    /** Whoever draws the files says where they are. */
    withFiles: (of: string, list: RecordFiles) => void lists.set(of, list),
  }
  provide(FORM, all)
  provide(DOUBTS, form.doubts)
  return all
}
export type RecordForm = ReturnType<typeof useRecordForm>
