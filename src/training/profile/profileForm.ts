import { computed, reactive, ref, shallowReactive } from 'vue'
import type { Field } from '@/components/form/fields'
import type { RowProps } from '@/components/form/FormRow.vue'
import type { RegionChoice } from '@/components/region/pickerAddress.vue'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'

/** Dictionaries of the training back-end: some answer a tree, the others a flat list. */
export interface DictionaryRef {
  dictionary: string
  shape: 'tree' | 'flat'
}

type Keys<R> = keyof R & string
type Plain = Exclude<Field, { kind: 'pick' }>

export type ProfileField<R> = {
  field: Keys<R>
  /** Shown, not changed; the value is sent all the same. */
  lockedWhen?(r: R): boolean
  /** Not shown; the value is sent all the same. */
  hiddenWhen?(r: R): boolean
  /** What becomes of the text when the person leaves the field. */
  leave?(value: unknown): unknown
} & (
  | Plain
  | (RowProps & { kind: 'pick'; options: Option[] | DictionaryRef })
  /** One of the records in the list `rows`, shown by its `show`; choosing it fills several fields. */
  | (RowProps & { kind: 'pickRecord'; rows: Keys<R>; show: string; choose(row: Row): Partial<R> })
  /** Province, city, county and town on wheels, which open at a division; the chosen nodes fill several fields. */
  | (RowProps & { kind: 'region'; at?(r: R): string; choose(choice: RegionChoice): Partial<R> })
  /** A picture, sent when it is chosen; the record holds its stored path. */
  | (RowProps & { kind: 'photo' })
  /** Asks for a code; `send` resolves with what to say when none was sent. */
  | (RowProps & { kind: 'smsCode'; send(r: R): Promise<string | undefined> })
)

export interface ProfileForm<R> {
  fields: ProfileField<R>[]
  /** The record as the server keeps it; undefined when it did not answer. */
  load(): Promise<R | undefined>
  /** Fields that follow from others: after loading in this order, then whenever one of `from` is changed by hand. */
  derive?: { from: Keys<R>[]; apply(r: R): Partial<R> }[]
  /** In this order; the first that refuses is shown. */
  checks: { refuse(r: R): boolean; message: string }[]
  /** After the local ones; each resolves with its message or with nothing. */
  remoteChecks?: ((r: R) => Promise<string | undefined>)[]
}

/** A profile being edited: what no field shows stays in the record and travels back. */
export function createProfileForm<R extends object>(spec: ProfileForm<R>, blank: R) {
  const record = reactive({ ...blank }) as R
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  const lists = shallowReactive<Record<string, Option[]>>({})

  /** Changed by hand, the last change last. Passwords are never kept. */
  const typed = reactive({}) as Partial<R>
  const passwords = new Set(spec.fields.filter(({ kind }) => kind === 'password').map(({ field }) => field))
  function write(field: Keys<R>, value: unknown) {
    delete typed[field]
    if (!passwords.has(field)) Object.assign(typed, { [field]: value })
    Object.assign(record, { [field]: value })
    for (const rule of spec.derive ?? []) if (rule.from.includes(field)) Object.assign(record, rule.apply(record))
  }

  const refs = new Map<string, DictionaryRef>()
  for (const field of spec.fields)
    if (field.kind === 'pick' && 'dictionary' in field.options) refs.set(field.options.dictionary, field.options)

  async function loadDictionary({ dictionary: code, shape }: DictionaryRef) {
    const as = session.training()
    const items =
      shape === 'tree'
        ? ((r) => r?.success && r.data?.[0]?.children)(await user.dictionary(as, { code }))
        : ((r) => r?.success && r.data)(await user.dictionarynew(as, { code }))
    if (items) lists[code] = items.map((item) => ({ key: String(item.dictKey), value: item.dictValue }))
  }

  async function loadRecord() {
    state.value = 'loading'
    const loaded = await spec.load()
    if (loaded) {
      Object.assign(record, loaded)
      for (const rule of spec.derive ?? []) Object.assign(record, rule.apply(record))
    }
    state.value = loaded ? 'ready' : 'failed'
  }

  return {
    record,
    state,
    /** What is typed before the record has arrived would be lost under it. */
    open: computed(() => state.value !== 'loading'),
    async load() {
      await Promise.all([loadRecord(), ...[...refs.values()].map(loadDictionary)])
    },
    options: (from: Option[] | DictionaryRef): Option[] =>
      'dictionary' in from ? (lists[from.dictionary] ?? []) : from,
    typed,
    write,
    /** The first objection; nothing when all is well. */
    async objection(): Promise<string | undefined> {
      const refused = spec.checks.find((check) => check.refuse(record))
      if (refused) return refused.message
      for (const check of spec.remoteChecks ?? []) {
        const message = await check(record)
        if (message) return message
      }
      return undefined
    },
  }
}
export type ProfileFormState<R extends object> = ReturnType<typeof createProfileForm<R>>
