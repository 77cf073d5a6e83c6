/* What the forms of trainees and examiners have beyond other forms: their rows, and how their records are sent. */
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { DictionaryItem } from '@/common/training/profileApi'
import type { ApiResult } from '@/common/types'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import { NoRecord } from '@/components/useRecord'
import { answered, refused, type FormStore, type Saving } from '@/record/form/store'
import { own, type AskedList, type FormRow, type FormTable, type RowSettings } from '@/record/form/table'
import PhotoRow from './PhotoRow.vue'
import SmsCodeField from './SmsCodeField.vue'

/** A list of the training back-end. What is refused is empty; without an answer the form offers to ask again. */
export const asked = <T>(
  list: string,
  call: () => Promise<ApiResult<T> | undefined>,
  options: (found: T) => Option[] | undefined,
): AskedList => ({
  list,
  async ask() {
    const reply = await call()
    return reply && ((reply.success && options(reply.data)) || [])
  },
})
const listed = (items: DictionaryItem[] | undefined) =>
  items?.map(({ dictKey, dictValue }) => ({ key: String(dictKey), value: dictValue }))
/** Code lists: some it answers flat, others as a tree. */
export const flat = (code: string) => asked(code, () => user.dictionarynew(session.training(), { code }), listed)
export const tree = (code: string) =>
  asked(
    code,
    () => user.dictionary(session.training(), { code }),
    (found) => listed(found?.[0]?.children),
  )

/** A picture, sent when it is chosen; the record holds its stored path. */
export const photo = (label: string, field: string) => own(PhotoRow, label, field, { photo: true })
/** Asks for a code; `send` resolves with what to say when none was sent. */
export const smsCode = (field: string, send: (r: Row) => Promise<string | undefined>, more: RowSettings = {}) =>
  own(SmsCodeField, '短信验证码', field, { ...more, props: { send } })

/** A form of one card, which comes back by itself when the phone has closed the app. */
export const profileTable = (rows: FormRow[], more: Pick<FormTable, 'checks' | 'derive'>): FormTable => ({
  sections: [{ title: '', rows }],
  layout: 'cards',
  drafts: 'returned',
  saving: { busy: '', failed: '', failedAt: 'centre', again: '数据已提交，请勿频繁操作' },
  ...more,
})

export interface ProfileSending<R extends object> {
  /** The record as the server keeps it. Nothing: no answer. */
  load(): Promise<R | NoRecord | undefined>
  /** Asked one after the other before it is sent; each resolves with its message or with nothing. */
  ask?: ((r: R) => Promise<string | undefined>)[]
  /** What it resolves with is shown; false: there was no answer. */
  send(r: R, saving: Saving): Promise<string | false | undefined>
}
export const profileStore = <R extends object>({ load, ask = [], send }: ProfileSending<R>): FormStore => ({
  keptAs: '',
  async open() {
    const record = await load()
    if (record instanceof NoRecord) return { refused: record.why }
    return record && { record: { ...record } }
  },
  async save(record, saving) {
    const r = record as R
    for (const question of ask) {
      const objection = await question(r)
      if (objection) return refused(objection)
    }
    const told = await send(r, saving)
    if (told === false) return answered(undefined)
    return told === undefined ? { ok: true, keys: [] } : refused(told)
  },
})
