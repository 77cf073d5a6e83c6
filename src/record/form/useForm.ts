/* The form of a component: an engine, a draft that outlives the app, and the files of the record. */
import { computed, inject, nextTick, provide, reactive, type InjectionKey } from 'vue'
import { isCutOff } from '@/common/script/cutOff'
import { session } from '@/common/script/session'
import { DOUBTS } from '@/components/form/fields'
import { usePage } from '@/platform/pages'
import { placeAt } from '../store'
import { whenTyped } from './draft'
import { createForm, type Form } from './engine'
import { filesOf, type RecordFiles } from './files'
import type { FormHow } from './filling'
import { refused, stopped, unsent, type FormPlaces, type FormStore, type Outcome, type Way } from './store'
import { nameIn, type FormTable, type SaveWords } from './table'
import { keepsTyping } from './typing'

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

export interface RecordFormHow extends FormHow {
  /** What the record that is open is called, where it tells that itself, and what it was called before. */
  names?: () => string[]
  /** A file has come onto the phone for this record, or gone. */
  photographed?: () => void
}

/** `places`: the record's store, or the one to take with and without a network; then the form follows the session. */
export function useRecordForm(
  table: FormTable,
  places: FormPlaces,
  { names, photographed, ...how }: RecordFormHow = {},
) {
  const page = usePage()
  const isOnline = () => session.mode !== 'offline'
  const beganOnline = isOnline()
  let store = placeAt(places, beganOnline)
  const form: Form = createForm(table, store, how)
  const { record, state, opened } = form
  /** Without a network its records go nowhere. */
  const stranded = computed(() => !isOnline() && typeof places !== 'function' && !form.locked())
  const words = reactive<SaveWords>({})
  function takeWords() {
    for (const word in words) delete words[word as keyof SaveWords]
    Object.assign(words, { busy: '保存中...' }, store.words?.(!!opened.value.isNew) ?? table.saving)
  }
  takeWords()
  /** The record is kept on the phone, and so are its files; otherwise they go to the server. */
  const onPhone = () => !!opened.value.onPhone
  const files = filesOf(table, record)
  const typing = keepsTyping({ page, table, form, files, store: () => store, onPhone, names })
  let loading: Promise<unknown> = Promise.resolve()
  const load = () => (loading = typing.load(takeWords))

  // ---- the network goes or comes back while the form is open
  let moving: Promise<unknown> = Promise.resolve()
  /** Goes on in the other place, with what was typed and the files that wait. */
  function follow(online: boolean): Promise<void> {
    const moved = moving.then(async () => {
      const isOpen = state.value === 'ready'
      if (typeof places !== 'function') {
        // What could not be read may come now.
        if (!isOpen) return online || store.copies ? load() : undefined
        return void (online && (await readAnew()))
      }
      // What can only be looked at is saved nowhere.
      if (isOpen && opened.value.held) return
      const loaded = isOpen && !opened.value.isNew
      // A record of the phone is saved there and goes up with the others.
      if (loaded && (opened.value.stays || (online && !beganOnline))) return takeWords()
      const next = placeAt(places, online)
      const known = !loaded || !next.takeAlong || (await next.takeAlong(opened.value))
      if (!known || !(await move(next))) page.toast(MOVED_NOWHERE, { at: 'bottom' })
    })
    moving = moved.catch(() => undefined)
    return moved
  }
  async function move(next: FormStore): Promise<boolean> {
    await typing.restored()
    const waiting = files.waitingOnline()
    const isOpen = state.value === 'ready'
    if (!isOpen) form.openFrom(next)
    else if (!(await form.moveTo(next))) return false
    store = next
    takeWords()
    if (isOpen) await typing.follow(waiting)
    else await load()
    return true
  }
  /** What was copied on the phone is read from where it comes. false: no answer. */
  async function readAnew(): Promise<boolean> {
    if (!form.isCopy()) return true
    await Promise.all(coming)
    return move(store)
  }

  // ---- saving
  let saving: Promise<Outcome> | undefined
  /** What has still to come into the record before it can be saved, such as photos being made smaller. */
  const coming = new Set<Promise<unknown>>()
  const hasTyped = () => Object.keys(form.changed()).length > 0
  /** The last save got no answer, or never had a network. */
  let silent = false
  /** Nothing stays of it when its person leaves, whatever became of a save. */
  const isReturned = table.drafts === 'returned'
  /** What got no answer stays as a draft, whoever leaves, if there is room for one. */
  const staysDrafted = () => !isReturned && typing.isKeeping() && !typing.isLost() && (silent || form.unanswered())
  /** Leaving would lose something. */
  const unsaved = () =>
    typing.isKeeping() &&
    !staysDrafted() &&
    (typing.isOverSaved() ??
      (hasTyped() || ((!onPhone() || !!opened.value.isNew) && (files.waiting() > 0 || coming.size > 0))))
  /** It would lose photos as well. */
  const losesPhotos = () => coming.size > 0 || typing.hasPhotos() || files.hasPhotos(form.changed())

  let stored = false
  /** It was saved, the page is still open, and nothing was changed since. */
  const isSaved = () => stored && !hasTyped() && (onPhone() || !files.waiting())

  /** What was begun on an earlier day. Nothing: the person has not said. */
  async function isOfToday(begun: string): Promise<boolean | undefined> {
    const day = whenTyped(begun).split(' ')[0]
    const answer = await page.sheet(['今天的', `${day}的`], `这条记录是${day}开始填写的，是哪天的记录？`)
    return answer === undefined ? undefined : answer === 0
  }
  async function run(given?: (own: Way) => Way): Promise<Outcome> {
    // A host sets the key and saves in one go.
    await nextTick()
    await typing.restored()
    await moving
    if (stranded.value) return stopped(NEEDS_NETWORK)
    if (!(await readAnew())) return unsent
    if ((await Promise.all(coming)).some((came) => !came)) return stopped('上传失败！')
    // The store of now: the network may have gone since the tap.
    const way = given?.(store) ?? store
    const outcome = await form.save({
      way: store.photos ? files.without(way) : way,
      keep: typing.now,
      another: async () => (await page.dialog(ANOTHER)) === 'ok',
      isOfToday,
      files: files.names,
      parted: (key, names) => files.part(store.photos, key, names),
    })
    const keys = outcome.ok ? outcome.keys : outcome.stands
    if (keys) {
      await files.sendPhotos(store.photos, keys)
      store.stored?.()
      stored = true
      // Its files are noted with the record before their draft goes.
      files.bind(keys, { ...record, ...(outcome.ok && outcome.record) })
      // The next page has it now, and its person may come back for a word.
      if (!isReturned) void typing.end()
    }
    return outcome
  }
  /** A session that has ended takes nothing in. What was sent before may be there all the same. */
  async function heard(outcome: Outcome): Promise<Outcome> {
    if (outcome.ok || !outcome.silence || !isCutOff()) return outcome
    if (outcome.silence === 'sent') form.turnedAway()
    await typing.now()
    return { ...outcome, silence: form.unanswered() ? 'sent' : 'unsent' }
  }
  /** `way`: made of the form's own store, for a page that saves several records in one go. */
  async function Savedata(way?: (own: Way) => Way): Promise<Outcome> {
    if (saving) {
      if (words.again) page.toast(words.again)
      return refused()
    }
    if (state.value !== 'ready') return refused()
    const release = words.busy ? page.loading(words.busy) : () => {}
    try {
      const outcome = await (saving = typing.during(run(way).then(heard)))
      silent = !outcome.ok && (!!outcome.silence || stranded.value)
      return outcome
    } finally {
      saving = undefined
      release()
    }
  }

  /** What people call the record. */
  const called = () => nameIn(table, record) || '刚才填写的内容'

  const { mediaKey, choosing, keepDraft, isKeeping, restored, offerTo, leftFor } = typing
  const { giveTo, forget, forgetFor, end, setAside, goOn, isLost } = typing
  const all = {
    ...form,
    ...{ mediaKey, choosing, keepDraft, isKeeping, restored, offerTo, leftFor },
    ...{ giveTo, forget, forgetFor, end, setAside, goOn, isLost },
    called,
    words,
    stranded,
    onPhone,
    load,
    /** The last opening, with all that was left of the record. */
    loaded: () => loading,
    startAnew: () => typing.startAnew(takeWords),
    follow,
    readAnew,
    /** It can be saved on the phone when the network goes. */
    follows: typeof places === 'function',
    /** Whether it is saved on the phone, once a move under way is through. */
    moved: () => moving.then(onPhone),
    /** Whether a record that was saved can't be changed from here, and whether there can be others. */
    onlyAdds: () => store.onlyAdds,
    Savedata,
    unsaved,
    losesPhotos,
    staysDrafted,
    isSaved,
    /** The save that is under way. */
    saving: () => saving,
    /** What comes belongs into the record; nothing: it did not come, and a save that waited for it stops. */
    saveWaitsFor(work: Promise<unknown>) {
      coming.add(work)
      void work.finally(() => coming.delete(work))
    },
    allCame: () => Promise.all(coming),
    filesChanged(...photos: Parameters<typeof typing.filesChanged>) {
      const noted = typing.filesChanged(...photos)
      if (onPhone()) photographed?.()
      return noted
    },
    /** Whoever draws the files says where they are. */
    withFiles: (of: string, list: RecordFiles) => void files.lists.set(of, list),
  }
  provide(FORM, all)
  provide(DOUBTS, form.doubts)
  return all
}
export type RecordForm = ReturnType<typeof useRecordForm>
