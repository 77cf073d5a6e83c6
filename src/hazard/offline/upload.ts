/*
 * Brings the work that was done without a network onto the server, point by point: survey record, files, ranges; then
 * patrol records. Every step is noted on the phone as soon as the server has taken it, and nothing is sent anew before
 * the server was asked whether it has it. So a run may end anywhere, and the next one goes on from there.
 */
import { reactive } from 'vue'
import { constructionentry } from '@/common/script/constructionentry'
import { change, textOf } from '@/common/script/db/db'
import { localRecords } from '@/common/script/db/localRecords'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { regionCodeApi } from '@/common/script/regionCodeApi'
import { rangeApi } from '@/common/script/rangeApi'
import { saved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import { mediaTable } from '@/components/m-video/localMedia'
import { bindingOf, credentials, groupFor, uploadFile } from '@/components/m-video/mediaServer'
import { database } from '@/platform/db'
import { files } from '@/platform/files'
import { messages } from '@/platform/messages'
import type { Row, Statement } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { recordToSave } from '../form/saving'
import { hazardKinds, type HazardKind } from '../kinds'
import { familyOf, findMade, keyOf, saveOnServer } from '../records'
import { serialOf } from '../unifiedCode'
import { asItCame } from './dataSet'
import { CAME, isUntouched, keepBeside, markDownloaded, watchChanges } from './downloaded'

/** Why something stays on the phone. `lost`: the server gave no usable answer, which may pass. */
class Trouble extends Error {
  constructor(
    readonly reason: string,
    readonly lost = false,
  ) {
    super(reason)
  }
}
const noAnswer = () => new Trouble('服务器没有应答', true)

const BASIC = 'tbl_hazardbasicinfo_history'
const RANGES = 'tbl_spatialinfo_history'
const PATROLS = 'tbl_xc_record'
const token = () => session.hazard().token ?? ''

async function ask(sql: string, values: unknown[] = []): Promise<Row[]> {
  const found = await database.run({ sql, values })
  if (!found.ok) throw new Trouble('本地数据读取失败')
  return found.rows
}
async function note(...statements: Statement[]): Promise<void> {
  if (!(await database.batch(statements)).ok) throw new Trouble('本地数据写入失败')
}
/** The record without what only the phone knows about its row. */
function recordOf(row: Row): Row {
  const record = { ...row }
  for (const own of ['id', 'ISUPLOAD', 'DATASTATUS']) delete record[own]
  return record
}
const notInStep = "coalesce(t.ISUPLOAD, '') <> '2'"

/** It has been on the server: it came from there, or went there. */
const isKnown = async (table: string, guid: string) =>
  (await ask('select 1 from local_downloads where tbl = ? and guid = ?', [table, guid])).length > 0

// ---- what there is to do
interface Job {
  title: string
  run(): Promise<void>
}

/** Rows that came from the server and were left alone are in step with it, whatever their status says. */
async function settle(): Promise<void> {
  const tables = Object.values(tableDefinitions).filter(({ DTO }) => 'ISUPLOAD' in DTO)
  await mediaTable()
  for (const { name } of tables) {
    const untouched = `update ${name} as t set ISUPLOAD = '2' where ${notInStep} and ${isUntouched(name)}`
    await note(...watchChanges(name), { sql: untouched })
  }
}

async function findWork(): Promise<Job[]> {
  const jobs: Job[] = []
  const points = new Set<string>()
  for (const kind of hazardKinds) {
    const found = await ask(
      `select t.GUID, t.UNIFIEDCODE, t.DISASTERUNITNAME, ${notInStep} as changed from ${kind.localTable} t
       where ${notInStep} or exists (select 1 from mediaTable m where m.unifiedcode = t.GUID and m.sent is null)
       order by t.id`,
    )
    for (const row of found) {
      points.add(row.UNIFIEDCODE)
      jobs.push({
        title: row.DISASTERUNITNAME || kind.name,
        async run() {
          const code = row.changed ? await sendRecord(kind, row.GUID) : row.UNIFIEDCODE
          await sendFiles(kind, row.GUID)
          await sendRanges(code)
          await finish(code)
        },
      })
    }
  }
  const ranges = await ask(
    `select t.SUBCODE, t.DESCRIBE from ${RANGES} t where ${notInStep} group by t.SUBCODE order by t.id`,
  )
  for (const { SUBCODE, DESCRIBE } of ranges.filter((range) => !points.has(range.SUBCODE)))
    jobs.push({
      title: DESCRIBE || '灾害点范围',
      async run() {
        await sendRanges(SUBCODE)
        await finish(SUBCODE)
      },
    })
  for (const patrol of await ask(`select t.* from ${PATROLS} t where ${notInStep} order by t.id`))
    jobs.push({ title: patrol.XCUNITNAME || '巡查记录', run: () => sendPatrol(patrol) })
  return jobs
}

/** Codes of points with files or ranges that the server has not got; their own row may be in step. */
export async function withUnsentParts(): Promise<Set<string>> {
  await mediaTable()
  const owners = hazardKinds.map(
    ({ localTable }) =>
      `select t.UNIFIEDCODE from ${localTable} t join mediaTable m on m.unifiedcode = t.GUID where m.sent is null`,
  )
  const found = await database.run({
    sql: [...owners, `select t.SUBCODE from ${RANGES} t where ${notInStep}`].join(' union '),
  })
  return new Set(found.ok ? found.rows.map((row) => row.UNIFIEDCODE) : [])
}

/** The listed row of a point tells of all its parts. */
const finish = (code: string) =>
  note({ sql: `update ${BASIC} set ISUPLOAD = '2' where UNIFIEDCODE = ? and UNIFIEDCODE <> ''`, values: [code] })

// ---- survey records
/** What the server calls the record. */
const keyIn = (record: Row): string => {
  const family = familyOf(record.SJLY)
  return textOf(record[keyOf(family)] || (family === 'project' && record.SJLYID) || '')
}

/**
 * The server's key of a point that was added here. It may have got there in a run whose answer was lost. Somebody else may
 * have given its code away meanwhile: then it needs another one.
 */
async function keyOfNew(kind: HazardKind, record: Row): Promise<string> {
  const made = await findMade(kind, record)
  if (!made) throw noAnswer()
  if (made.taken) await renumber(kind, record)
  return made.key
}

async function renumber(kind: HazardKind, record: Row): Promise<void> {
  const before: string = record.UNIFIEDCODE
  const county = before.slice(0, 6)
  const next = await regionCodeApi.GetMaxCodeNew(token(), county)
  if (!next?.Success || !next.Result) throw noAnswer()
  const code = county + kind.typeCode + serialOf(next.Result)
  const text = `“${record.DISASTERUNITNAME}”的统一编号 ${before} 已被其他灾害点使用，改用 ${code} 上传？`
  const answer = await messages.dialog({ title: '提示', text, ok: '改用新编号', cancel: '暂不上传' })
  if (answer !== 'ok') throw new Trouble('统一编号已被其他灾害点使用')
  const rename = (table: string, column: string): Statement => ({
    sql: `update ${table} set ${column} = ? where ${column} = ?`,
    values: [code, before],
  })
  const rows = [rename(kind.localTable, 'UNIFIEDCODE'), rename(BASIC, 'UNIFIEDCODE')]
  // A range names its point, and in most cases its source by the same code.
  await note(...rows, rename(RANGES, 'SUBCODE'), rename(RANGES, 'SJLYID'))
  record.UNIFIEDCODE = code
}

/** The code under which the point is on the server. */
async function sendRecord(kind: HazardKind, guid: string): Promise<string> {
  const table = kind.localTable
  const own = recordOf((await localRecords.find(table, 'GUID', guid)) ?? {})
  if (!own.UNIFIEDCODE) throw new Trouble('没有统一编号，请补充后再上传')
  const known = await isKnown(table, guid)
  // New points belong to a survey project, as those that are added on the server.
  const sjly = known ? textOf(own.SJLY) : '3'
  const family = familyOf(sjly)
  const key = known ? keyIn(own) : await keyOfNew(kind, own)

  const came = await readBeside<Row>(CAME, guid)
  const whole = recordToSave(own, { sjly })
  const body = came ? asItCame(whole, came) : whole
  const sent = await saveOnServer(kind, family, key, body)
  if (!sent.ok) throw sent.message ? new Trouble(sent.message) : noAnswer()
  const as = { SJLY: sjly, ...(family === 'project' && { SJLYID: sent.keys[0] ?? key }) }
  await note(
    change(table, { GUID: guid, ISUPLOAD: '2', ...as }, 'GUID'),
    change(BASIC, { UNIFIEDCODE: own.UNIFIEDCODE, ...as }, 'UNIFIEDCODE'),
    keepBeside(SENT, guid, sent.keys.length ? sent.keys : [key]),
    ...(came ? [keepBeside(CAME, guid, body)] : []),
    markDownloaded(table, guid),
  )
  return own.UNIFIEDCODE
}

async function readBeside<T>(what: string, guid: string): Promise<T | undefined> {
  const [kept] = await ask('select json from local_extra where tbl = ? and guid = ?', [what, guid])
  return kept && JSON.parse(kept.json)
}
/** Keys that the last save gave. One save may make several records, and the files belong to each. */
const SENT = 'sent'
async function keysOf(kind: HazardKind, guid: string): Promise<string[]> {
  const keys = await readBeside<string[]>(SENT, guid)
  return keys ?? [keyIn((await localRecords.find(kind.localTable, 'GUID', guid)) ?? {})].filter(Boolean)
}

// ---- their files
/** Finds the server's group for a category of the phone. */
async function readNodes(): Promise<(category: string) => string> {
  const of = { nodeMark: systemConfig.nisjbrhc, belongID: '' }
  const nodes = (await constructionentry.getMediaNodelist(credentials(), of))?.fileNodeDTOs
  if (!nodes?.length) throw noAnswer()
  return (category) => groupFor(category, nodes)!.nodeID
}

async function sendFiles(kind: HazardKind, guid: string): Promise<void> {
  const waiting = await ask('select * from mediaTable where unifiedcode = ? and sent is null order by id', [guid])
  if (!waiting.length) return
  const owners = await keysOf(kind, guid)
  const nodeOf = await readNodes()
  for (const { id, path, fileName, ext, name, fileKey } of waiting) {
    const node = nodeOf(name)
    let key: string | undefined = fileKey
    if (!key) {
      if (!(await files.read(path))) throw new Trouble(`文件已不在手机上：${fileName}`)
      const sent = await uploadFile({ path, name: fileName, ext, type: '', size: 0 }, node)
      if (sent.tooLarge) throw new Trouble(`文件超过服务器允许的大小：${fileName}`)
      if (!sent.key) throw noAnswer()
      key = sent.key
      await note({ sql: 'update mediaTable set fileKey = ? where id = ?', values: [key, id] })
    }
    const bindings = owners.map((owner) => bindingOf(key, node, owner))
    if (!(await constructionentry.getAddBusinessInfoAll(credentials(), bindings)).success) throw noAnswer()
    await note({ sql: `update mediaTable set sent = '1' where id = ?`, values: [id] })
  }
}

// ---- drawn ranges
async function sendRanges(code: string): Promise<void> {
  const ranges = await ask(`select t.* from ${RANGES} t where t.SUBCODE = ? and ${notInStep} order by t.id`, [code])
  for (const range of ranges) await sendRange(range)
}

async function sendRange(range: Row): Promise<void> {
  const { GUID, SPATIALNAME, LAYERID, DESCRIBE, SUBTYPE, BOUNDARY, SUBCODE } = range
  const [point] = await ask(`select SJLY from ${BASIC} where UNIFIEDCODE = ?`, [SUBCODE])
  const SJLY = textOf(range.SJLY || point?.SJLY || '')
  const SJLYID = range.SJLYID || SUBCODE
  // Ranges of these sources wait for approval with their record.
  const approval = ['1', '2', '3', '7'].includes(SJLY)
  const keyName = approval ? 'GUID' : 'SPATIALID'

  const stored = async (): Promise<Row | undefined> => {
    const list = await (approval ? rangeApi.GetHistoryLayer : rangeApi.GetLayer)(token(), LAYERID, SJLYID)
    if (!list?.Success) throw noAnswer()
    return ((list.Result?.resultdata ?? []) as Row[]).find((one) => one.BOUNDARY === BOUNDARY)
  }
  let key = (await isKnown(RANGES, GUID)) ? textOf(range[keyName]) : textOf((await stored())?.[keyName] ?? '')
  const body = {
    ...{ SPATIALNAME, LAYERID, DESCRIBE, SUBTYPE, BOUNDARY },
    ...(approval ? { SUBCODE, SJLY, SJLYID } : { SUBCODE: SJLYID }),
  }
  const reply = await (approval ? rangeApi.SaveFormSH : rangeApi.SaveEntity)(token(), key, body)
  if (!reply) throw noAnswer()
  if (!saved(reply)) throw new Trouble(reply.Result?.message || '范围没有保存成功')
  const given = reply.Result?.resultdata
  key ||= typeof given === 'string' && given ? given : textOf((await stored())?.[keyName] ?? '')

  const now = { GUID, SPATIALID: range.SPATIALID, [keyName]: key || range[keyName] }
  await note(change(RANGES, { ...now, SJLY, SJLYID, ISUPLOAD: '2' }, 'GUID', GUID), markDownloaded(RANGES, now.GUID))
}

// ---- patrol records
async function sendPatrol(row: Row): Promise<void> {
  const record = recordOf(row)
  const { GUID, TASKGUID } = record
  let key: string = GUID
  if (!(await isKnown(PATROLS, GUID))) {
    // A task has one record.
    const there = TASKGUID ? await user.GetEntityByTASKGUID(token(), TASKGUID) : { Success: true, Result: null }
    if (!there?.Success) throw noAnswer()
    key = textOf(there.Result?.GUID ?? '')
  }
  const reply = await user.SaveEntityXC(key, token(), key ? { ...record, GUID: key } : record)
  if (!reply) throw noAnswer()
  if (!saved(reply)) throw new Trouble(reply.Result?.message || '巡查记录没有保存成功')
  const now = key || (typeof reply.Result.resultdata === 'string' && reply.Result.resultdata) || GUID
  await note(change(PATROLS, { GUID: now, ISUPLOAD: '2' }, 'GUID', GUID), markDownloaded(PATROLS, now))
}

// ---- a run
/** A server that fails over one point may well take the next. */
const isServerThere = async () => Boolean(await user.WorkProgressCount(token()))

export interface Upload {
  state: 'idle' | 'running' | 'stopping' | 'done' | 'stopped' | 'lost'
  total: number
  sent: number
  /** What is being sent. */
  title: string
  troubles: { title: string; reason: string }[]
}

export function createUpload() {
  const now = reactive<Upload>({ state: 'idle', total: 0, sent: 0, title: '', troubles: [] })

  async function run(): Promise<void> {
    if (now.state === 'running' || now.state === 'stopping') return
    Object.assign(now, { state: 'running', total: 0, sent: 0, title: '', troubles: [] })
    try {
      await settle()
      now.state = await sendAll(await findWork())
    } catch (error) {
      // A fault in one point must not keep the person from seeing how it ended.
      if (!(error instanceof Trouble)) reportError(error)
      now.troubles.push({
        title: now.title || '本地数据',
        reason: error instanceof Trouble ? error.reason : '数据处理出错',
      })
      now.state = 'stopped'
    }
  }

  async function sendAll(jobs: Job[]): Promise<Upload['state']> {
    now.total = jobs.length
    for (const { title, run } of jobs) {
      if (now.state === 'stopping') return 'stopped'
      now.title = title
      try {
        await run()
        now.sent++
      } catch (error) {
        if (!(error instanceof Trouble)) throw error
        now.troubles.push({ title, reason: error.reason })
        if (error.lost && !(await isServerThere())) return 'lost'
      }
    }
    return 'done'
  }

  return {
    now,
    run,
    /** After what is on its way. */
    stop() {
      if (now.state === 'running') now.state = 'stopping'
    },
  }
}
