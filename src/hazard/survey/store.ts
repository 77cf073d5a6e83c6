/* Where the record of a survey form comes from and goes to. */
import { definitionOf } from '@/common/script/db/tableDefinitions'
import { localRecords } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { changes } from '@/record/form/changes'
import { overTheirs } from '@/record/merge'
import {
  refused,
  unsent,
  type Find,
  type Found,
  type FormStore,
  type OpenedForm,
  type Outcome,
  type Saving,
} from '@/record/form/store'
import { allRows, fieldsOf } from '@/record/form/table'
import { rangesMoved } from '../offline/drawnRanges'
import { renewSurvey } from '../offline/phoneCopy'
import { saveOnPhone } from '../offline/saveOnPhone'
import { familyOf, findMade, keyOf, readLocalRecord, readServerRecord, saveOnServer } from '../records'
import type { Opening } from './opening'
import { PLACES } from './place'
import { keyToSave, recordToSave, type HostKeys } from './saving'
import type { SurveyTable } from './table'

const NOT_HERE = '这个灾害点的调查表不在手机上，请联网下载后再编辑'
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
  const project = text(preset.F_PROJECTID)
  const named = host().patrol || target.sjlyid || target.UNIFIEDCODE || `new ${project}`

  /** As it was read: a save may make another record of it. */
  let came: Row | undefined
  /** Which the point had when it was last read. */
  let code = ''
  async function saveOnline(record: Row, { made, sentAs }: Saving): Promise<Outcome> {
    const keys = { ...host() }
    const { DECLAREID, ZhdGuid } = keys
    if (family === 'history' && DECLAREID && !ZhdGuid && came?.SJLYID !== DECLAREID) {
      // The server has made one for the declaration, and that answer does not always name it.
      const there = await readServerRecord(kind, { sjly: '2', sjlyid: DECLAREID })
      if (!there) return unsent
      if (there.refused) return refused(there.refused)
      keys.ZhdGuid = text(there.record?.GUID)
    }
    const key = keyToSave(family, target, came, keys) || made
    const body = recordToSave(record, target, keys)
    await sentAs(changes(body, record))
    const outcome = await saveOnServer(kind, family, key, body, code)
    if (!outcome.ok) return outcome
    const named = outcome.keys[0] ? { [keyOf(family)]: outcome.keys[0] } : {}
    // The code of a report or a patrol has to be approved first.
    const follow = family === 'history' ? [] : rangesMoved(came ?? {}, record)
    if (follow.length) void database.batch(follow)
    // Nobody waits for the disk.
    void renewSurvey(kind, text(came?.UNIFIEDCODE), { ...body, ...named })
    came = { ...came, UNIFIEDCODE: record.UNIFIEDCODE, ...named }
    return { ...outcome, record: named }
  }
  const find: Find<Row, Found> = async ({ data }) => {
    const made = await findMade(kind, data)
    return made && (made.record ? { key: made.key, record: made.record } : false)
  }

  async function keep(record: Row, { opened, tried }: Saving): Promise<Outcome> {
    const loaded = opened.isNew ? undefined : opened.record
    // An upload may have brought others' words since it was opened.
    const there = loaded && (await localRecords.find(kind.localTable, 'GUID', text(loaded.GUID)))
    const whole = there ? overTheirs(record, loaded, there, { always: PLACES }) : record
    // The phone has one record of a point, and that keeps its source: the survey of a declaration is another one.
    const source = there ? { sjly: text(there.SJLY), sjlyid: text(there.SJLYID) } : target
    const saved = await saveOnPhone(kind.localTable, recordToSave(whole, source), there ?? loaded, tried)
    return saved ? { ok: true, keys: [], record: saved } : refused()
  }

  async function open(GUID: string): Promise<OpenedForm | undefined> {
    const found =
      read && (await (online ? readServerRecord(kind, read) : readLocalRecord(kind, text(read.UNIFIEDCODE))))
    if (read && !found) return undefined
    code = text(found?.record?.UNIFIEDCODE)
    if (found?.refused) return { refused: found.refused }
    if (found?.record) return { record: { ...preset, ...found.record }, key: found.mediaKey }
    // An empty form would make a second point of it.
    if (read && !online) return { refused: NOT_HERE }
    return {
      record: { ...blank(form), ...form.starts, ...preset, UNIFIEDCODE: text(target.UNIFIEDCODE), GUID },
      isNew: true,
    }
  }
  /** What is typed on the phone within a patrol: under its other name lies what waits for the declaration. */
  const onHill = host().patrol && `${familyOf('')}:${named}`
  const begunAs: string[] = []
  // On the hill it belongs to no project yet.
  if (project && named === `new ${project}`) begunAs.push(`${family}:new `)
  if (online && family === 'history' && onHill) begunAs.push(onHill)
  return {
    keptAs: (!online && onHill) || `${family}:${named}`,
    begunAs,
    async open(id) {
      const opened = await open(id)
      came = opened?.isNew ? undefined : opened?.record
      return opened
    },
    /** Read in one place and saved to another: nobody else can have changed it there. */
    async again({ record = {} }) {
      const key = came && keyToSave(family, target, came, host())
      if (!read && online && family !== 'history') {
        // Its first save has made it, and others have it since.
        const made = await findMade(kind, record)
        // Its key may not have been found by then.
        if (made?.key && !key) came = { ...came, [keyOf(family)]: made.key }
        return made && (!key || made.key === key ? { record: made.record } : {})
      }
      const samePlace = read && familyOf(read.sjly) === family && key === text(came?.[keyOf(family)])
      return samePlace ? open('') : {}
    },
    ...(online ? { save: saveOnline, find } : { save: keep, onPhone: true }),
  }
}
