/* Where the record of a survey form comes from and goes to. */
import { definitionOf } from '@/common/script/db/tableDefinitions'
import { localRecords } from '@/common/script/db/localRecords'
import { SURVEY } from '@/components/m-video/localMedia'
import type { Row } from '@/platform/types'
import { refused, type Outcome, type FormStore, type Saving } from '@/record/form/store'
import { allRows, fieldsOf } from '@/record/form/table'
import { overTheirs } from '../offline/merge'
import { togetherIn } from '../offline/surveyWords'
import { familyOf, findMade, keyOf, readLocalRecord, readServerRecord, saveOnServer } from '../records'
import type { Opening } from './opening'
import { keyToSave, recordToSave, type HostKeys } from './saving'
import type { SurveyTable } from './table'

const text = (value: unknown) => String(value ?? '')

/** Every column of the phone and every field of the form, empty. */
function blank(form: SurveyTable): Row {
  const columns = [...Object.keys(definitionOf(form.kind.localTable)?.DTO ?? {}), ...allRows(form).flatMap(fieldsOf)]
  const empty = Object.fromEntries(columns.map((column) => [column, '']))
  for (const own of ['ISUPLOAD', 'DATASTATUS', 'ZHDADDREASON']) delete empty[own]
  return empty
}

/** `host`: asked at the moment of saving. */
export function surveyStore(
  form: SurveyTable,
  { read, save: target, preset }: Opening,
  online: boolean,
  host: () => HostKeys = () => ({}),
): FormStore {
  const { kind } = form
  const family = familyOf(target.sjly)
  const named = host().draft || target.sjlyid || target.UNIFIEDCODE || `new ${text(preset.F_PROJECTID)}`

  async function saveOnline(record: Row, { opened, note, noted }: Saving): Promise<Outcome> {
    let body = recordToSave(record, target, host())
    const loaded = opened.isNew ? undefined : opened.record
    let key = keyToSave(family, target, loaded, host())
    if (!key) {
      // A save without an answer may have made the record; the next one must not make another.
      const sent = noted<string>('sent')
      const made = sent ? await findMade(kind, { ...body, UNIFIEDCODE: sent }) : { key: '' }
      if (!made) return refused()
      key = made.key
      await note('sent', text(body.UNIFIEDCODE))
    }
    // A colleague may have saved it while it was open here.
    if (loaded && read && familyOf(read.sjly) === family && key === text(loaded[keyOf(family)])) {
      const there = await readServerRecord(kind, read)
      if (!there) return refused()
      if (there.record) body = overTheirs(body, loaded, there.record, togetherIn(allRows(form)))
    }
    const sent = await saveOnServer(kind, family, key, body)
    if (!sent.ok) {
      if (sent.message) void note('sent', undefined)
      return refused(sent.message)
    }
    return { ok: true, added: !!opened.isNew, keys: sent.keys, record: { [keyOf(family)]: sent.keys[0] } }
  }

  async function saveOnPhone(record: Row, { opened }: Saving): Promise<Outcome> {
    const loaded = opened.isNew ? undefined : opened.record
    const { ok, guid } = await localRecords.save(kind.localTable, recordToSave(record, target), loaded)
    if (!ok) return refused()
    const there = await localRecords.find(kind.localTable, 'GUID', guid)
    return { ok: true, added: !target.UNIFIEDCODE, keys: [], record: there ?? undefined }
  }

  return {
    draft: ['survey', kind.tableCode, family, named].join(':'),
    async open(GUID) {
      const kept = online ? {} : { onPhone: SURVEY }
      const found =
        read && (await (online ? readServerRecord(kind, read) : readLocalRecord(kind, text(read.UNIFIEDCODE))))
      if (read && !found) return undefined
      if (found?.record) return { record: { ...preset, ...found.record }, key: found.mediaKey, ...kept }
      return {
        record: { ...blank(form), ...form.starts, ...preset, UNIFIEDCODE: text(target.UNIFIEDCODE), GUID },
        isNew: true,
        // Photos of a record that is only on the phone are kept under its key at once.
        key: online ? '' : GUID,
        ...kept,
      }
    },
    save: online ? saveOnline : saveOnPhone,
  }
}
