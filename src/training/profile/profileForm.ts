/*
 * Parts for the profile forms of trainees and examiners: rows for a photo and an SMS code, and a store that sends the
 * profile.
 */
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { DictionaryItem } from '@/common/training/profileApi'
import type { ApiResult } from '@/common/types'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import { NoRecordResult } from '@/components/useRecord'
import { outcomeOf, refusedOutcome, type FormStore, type SaveContext } from '@/record/form/store'
import { customRow, type ServerList, type FormRow, type FormTable, type RowSettings } from '@/record/form/table'
import PhotoRow from './PhotoRow.vue'
import SmsCodeField from './SmsCodeField.vue'

/**
 * Options from a list of the training back-end. If the server refuses the request, there are no options. If there is no
 * response, the form offers to retry.
 */
export const createServerOptions = <T>(
  list: string,
  call: () => Promise<ApiResult<T> | undefined>,
  options: (found: T) => Option[] | undefined,
): ServerList => ({
  list,
  async load() {
    const reply = await call()
    return reply && ((reply.success && options(reply.data)) || [])
  },
})
const toOptions = (items: DictionaryItem[] | undefined) =>
  items?.map(({ dictKey, dictValue }) => ({ key: String(dictKey), value: dictValue }))
/**
 * Options from a code list of the server: `serverOptionsFromFlatCodeList` for a list without levels,
 * `serverOptionsBelowTreeRoot` for the children of the first item of a tree.
 */
export const serverOptionsFromFlatCodeList = (code: string) =>
  createServerOptions(code, () => user.dictionarynew(session.trainingCredentials(), { code }), toOptions)
export const serverOptionsBelowTreeRoot = (code: string) =>
  createServerOptions(
    code,
    () => user.dictionary(session.trainingCredentials(), { code }),
    (found) => toOptions(found?.[0]?.children),
  )

/**
 * A row for a photo. The photo is uploaded as soon as the user has chosen it, and the record gets its path on the
 * server.
 */
export const photoRow = (label: string, field: string) => customRow(PhotoRow, label, field, { photo: true })
/**
 * A row for a code that the user gets by SMS. `send` requests the code and resolves with an error message if that
 * fails.
 */
export const smsCodeRow = (field: string, send: (r: Row) => Promise<string | undefined>, more: RowSettings = {}) =>
  customRow(SmsCodeField, '短信验证码', field, { ...more, props: { send } })

/** Message for a second tap in a form that only checks the input, and passes it to the next page. */
export const CHECKING_MESSAGE = '正在核对信息，请稍候'

/**
 * Builds the table of a profile form, which has a single card. If the phone closes the app, the form restores the input
 * without asking the user. `again`: message for a second tap on the button.
 */
export const createProfileFormTable = (
  rows: FormRow[],
  { again = '数据已提交，请勿频繁操作', ...more }: Pick<FormTable, 'checks' | 'derive'> & { again?: string },
): FormTable => ({
  sections: [{ title: '', rows }],
  layout: 'cards',
  drafts: 'returned',
  saveMessages: { busy: '', failed: '', failedAt: 'centre', again },
  ...more,
})

export interface ProfileCalls<R extends object> {
  /** Reads the record from the server. `undefined`: no response. */
  load(): Promise<R | NoRecordResult | undefined>
  /**
   * Validations that run one after the other before the record is sent. Each resolves with an error message if the
   * record is invalid.
   */
  checks?: ((r: R) => Promise<string | undefined>)[]
  /** Sends the record. Resolves with an error message; `undefined`: it was saved; `false`: no response. */
  send(r: R, saving: SaveContext): Promise<string | false | undefined>
}
export const createProfileStore = <R extends object>({ load, checks = [], send }: ProfileCalls<R>): FormStore => ({
  draftKey: '',
  async open() {
    const record = await load()
    if (record instanceof NoRecordResult) return { refused: record.reason }
    return record && { record: { ...record } }
  },
  async save(record, saving) {
    const r = record as R
    for (const check of checks) {
      const error = await check(r)
      if (error) return refusedOutcome(error)
    }
    const error = await send(r, saving)
    if (error === false) return outcomeOf(undefined)
    return error === undefined ? { ok: true, keys: [] } : refusedOutcome(error)
  },
})
