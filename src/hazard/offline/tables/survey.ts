/* Survey records of all kinds, each with its files. */
import { textOf } from '@/common/script/db/db'
import { rangesFollow } from '@/common/script/db/localRecords'
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { regionCodeApi } from '@/common/script/regionCodeApi'
import type { Statement } from '@/platform/types'
import { isOpenToChanges, UNDER_APPROVAL } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { recordToSave } from '../../survey/saving'
import { hazardKinds, type HazardKind } from '../../kinds'
import { familyOf, findMade, keyIn, readServerRecord, saveOnServer } from '../../records'
import { nextSerial, serialOf } from '../../unifiedCode'
import { note, readRows } from '../beside'
import { surveyWords } from '../surveyWords'
import { DELETED_THERE, mayGo, noAnswer, REFUSED, Trouble, type Sending, type UploadTable } from '../uploadTable'

const LISTED = 'tbl_hazardbasicinfo_history'

/** New points belong to a survey project, as those that are added on the server. */
const NEW = '3'

/** The next one of the server, unless a point has got it here that is not there yet. */
async function freeCode(kind: HazardKind, county: string): Promise<string> {
  const next = await regionCodeApi.GetMaxCodeNew(hazardToken(), county)
  if (!next?.Success || !next.Result) throw noAnswer()
  const ofKind = county + kind.typeCode
  const sql = `select UNIFIEDCODE from ${LISTED} where substr(UNIFIEDCODE, 1, 8) = ?`
  const here = (await readRows(sql, [ofKind])).map(({ UNIFIEDCODE }) => UNIFIEDCODE)
  const code = ofKind + serialOf(next.Result)
  return here.includes(code) ? ofKind + nextSerial(here) : code
}

/** Somebody else has given the code away meanwhile. */
async function renumber(kind: HazardKind, { own: record, ask, tell }: Sending): Promise<void> {
  const before: string = record.UNIFIEDCODE
  const code = await freeCode(kind, before.slice(0, 6))
  const text = `“${record.DISASTERUNITNAME}”的统一编号 ${before} 已被其他灾害点使用，改用 ${code} 上传？`
  if (!(await ask(text, '改用新编号', '全部改用新编号'))) throw new Trouble('统一编号已被其他灾害点使用')
  const rename = (table: string): Statement => ({
    sql: `update ${table} set UNIFIEDCODE = ? where UNIFIEDCODE = ?`,
    values: [code, before],
  })
  await note(rename(kind.localTable), rename(LISTED), ...rangesFollow(before, code))
  record.UNIFIEDCODE = code
  tell(`统一编号改为 ${code}`)
}

const tableOf = (kind: HazardKind): UploadTable => ({
  table: kind.localTable,
  of: 'UNIFIEDCODE',
  listed: { table: LISTED, by: 'UNIFIEDCODE' },
  title: (row) => row.DISASTERUNITNAME || kind.name,
  words: () => surveyWords(kind),
  filesOf: keyIn,

  async refuses({ own, came, known }) {
    if (!known) return undefined
    const listed = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), came?.UNIFIEDCODE || own.UNIFIEDCODE)
    if (!listed) throw noAnswer()
    return isOpenToChanges(listed.Result?.resultdata ?? {}) ? undefined : UNDER_APPROVAL + mayGo()
  },

  async find(row) {
    const { own, came, known } = row
    if (!own.UNIFIEDCODE) throw new Trouble('没有统一编号，请补充后再上传')
    let sjly = textOf(own.SJLY)
    let key = keyIn(came ?? own)
    if (!known) {
      // It may have been sent without an answer, and under a code that it had then.
      const tried = came && came.UNIFIEDCODE !== own.UNIFIEDCODE && (await findMade(kind, came))
      const made = tried && tried.key ? tried : await findMade(kind, own)
      if (!made || (came && tried === undefined)) throw noAnswer()
      if (made.taken) await renumber(kind, row)
      if (!made.key) return { key: '' }
      sjly = NEW
      key = made.key
    }
    // The survey of a report or a patrol is found by that, and saved by a key of its own.
    const sjlyid = familyOf(sjly) === 'history' ? textOf((came ?? own).SJLYID || key) : key
    const there = await readServerRecord(kind, { sjly, sjlyid, UNIFIEDCODE: came?.UNIFIEDCODE || own.UNIFIEDCODE })
    if (!there) throw noAnswer()
    if (there.refused) throw new Trouble(there.refused)
    if (!there.record) throw new Trouble(DELETED_THERE)
    // As the phone keeps it, and every save of a survey: the county has two fields.
    const { COUNTY, COUNTYCODE } = there.record
    return { key, record: { ...there.record, ...(COUNTY && COUNTY !== COUNTYCODE && { COUNTYCODE: COUNTY }) } }
  },

  async sends(key, record, { own, known, author }, theirs) {
    const sjly = known ? textOf(own.SJLY) : NEW
    const family = familyOf(sjly)
    const body = known ? record : recordToSave(record, { sjly })
    if (!known && author) body.CREATEUSER ||= author.name
    const sent = await saveOnServer(kind, family, key, body, textOf(theirs?.UNIFIEDCODE ?? ''))
    if (!sent.ok) throw sent.silence ? noAnswer() : new Trouble(sent.message || REFUSED)
    const { keys } = sent
    // Its photos would belong to nobody: the next upload looks for it again.
    if (!keys[0]) throw noAnswer()
    const source = family === 'project' && { SJLYID: keys[0] }
    // Its files on the phone go by its key there.
    return { keys, row: { ...body, SJLY: sjly, ...source, GUID: own.GUID } }
  },
})

export default hazardKinds.map(tableOf)
