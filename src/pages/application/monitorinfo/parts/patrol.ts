/* What the forms of all patrols have in common: point, time and weather, the distance to the point, one record a patrol. */
import { dictionary } from '@/common/script/dictionary'
import type { CallOutcome } from '@/common/script/hazardCall'
import { monitorRecordApi } from '@/common/script/monitorRecordApi'
import { saved } from '@/common/script/request'
import { sameCode } from '@/common/script/sameCode'
import { session } from '@/common/script/session'
import type { HazardResult, SaveResult } from '@/common/types'
import { timeText } from '@/core/dates'
import type { Option } from '@/core/options'
import { pointRow } from '@/hazard/points/pointRow'
import { reportStore } from '@/hazard/watched/reportStore'
import { device } from '@/platform/device'
import type { Query, Row } from '@/platform/types'
import { refused, stopped, type FormStore, type Outcome, type Saving } from '@/record/form/store'
import { date, pick, star, type Check, type SaveWords, type Section } from '@/record/form/table'

const POINT = ['DISASTERNAME', 'UNIFIEDCODE', 'DISASTERTYPE', 'LONGITUDE', 'LATITUDE']
const fromPoint = (point: Row | Query): Row => Object.fromEntries(POINT.map((field) => [field, point[field] ?? '']))

export const basics = (weather: Option[], time: { disabled?: boolean } = {}): Section => ({
  title: '基本信息',
  rows: [
    pointRow('隐患点名称', 'DISASTERNAME', fromPoint, { ...star, placeholder: '请选择' }),
    date('巡查时间', 'MONITORTIME', { ...star, stamp: 'now', placeholder: '请选择', ...time }),
    pick('天气', 'WEATHER', weather),
  ],
})
export const basicChecks: Check[] = [
  { field: 'DISASTERNAME', message: '请选择隐患点名称！' },
  { field: 'MONITORTIME', message: '请选择预警时间！' },
]
export const saving: SaveWords = {
  done: '保存成功！',
  doneAt: 'centre',
  failed: '新增失败!',
  failedAt: 'top',
  tells: 'monitorAddSuccess',
  told: { msg: '页面更新' },
}

/** What stands against a report from where the person is; only east and west count. */
async function tooFar(longitude: unknown): Promise<string | undefined> {
  if (dictionary.name('isOpenDZWL', 'isOpen') !== '1') return undefined
  const limit = dictionary.name('DZWLDistance', 'distance')
  const point = parseFloat(String(longitude ?? ''))
  if (!limit || Number.isNaN(point)) return undefined
  const here = await device.locate({ datum: 'wgs84' })
  if (!here) return '获取当前所在位置失败，请打开手机定位后重试'
  return 111 * Math.abs(here.longitude - point) > Number(limit)
    ? `距离隐患点超过${limit}KM,无法进行采集上报`
    : undefined
}

/** The patrol that an earlier try made although its answer was lost; false: it did not. Nothing: nobody knows. */
async function findMade({ UNIFIEDCODE, MONITORTIME, UPLOADID }: Row): Promise<string | false | undefined> {
  const { success, data } = await monitorRecordApi.getWarnlist(1, 50, session.hazard().token ?? '', UNIFIEDCODE)
  if (!success || !data.Success) return undefined
  const made = data.Result?.rows?.find((row) => row.MONITORTIME === MONITORTIME && sameCode(row.UPLOADID, UPLOADID))
  return made?.GUID ?? false
}

type Send = (token: string, record: Row) => Promise<CallOutcome<HazardResult<SaveResult>>>
/** `complete`: brings in what has to be on the server before the patrol; nothing: it is not. */
export const patrolStore = (
  query: Query,
  first: (point: Row) => Row | Promise<Row>,
  send: Send,
  complete: (record: Row, saving: Saving) => Promise<Row | undefined> = async (record) => record,
): FormStore => {
  async function save(typed: Row, saving: Saving): Promise<Outcome> {
    const against = await tooFar(typed.LONGITUDE)
    if (against) return stopped(against)
    const UPLOADID = session.userId()
    const record = await complete({ ...typed, GUID: '', UPLOADID, UPLOADNAME: session.user().RealName }, saving)
    if (!record) return refused()

    const { UNIFIEDCODE, MONITORTIME } = record
    // What was changed since an earlier try is a patrol of its own; another time alone comes from opening a draft.
    const content = JSON.stringify({ ...record, MONITORTIME: '' })
    const before = saving.noted<Row>('sent')
    const made = before?.content === content ? await findMade(before) : false
    if (made === undefined) return refused()
    if (made) return { ok: true, added: true, keys: [made] }
    await saving.note('sent', { UNIFIEDCODE, MONITORTIME, UPLOADID, content })
    const { success, data } = await send(session.hazard().token ?? '', record)
    if (!success) return refused()
    if (saved(data)) return { ok: true, added: true, keys: [String(data.Result?.resultdata ?? '')] }
    void saving.note('sent', undefined)
    return refused(data.Result?.message)
  }
  const point = fromPoint(query)
  return reportStore(
    `watch:${point.UNIFIEDCODE || 'new'}`,
    async () => ({ ...point, MONITORTIME: timeText(), ...(await first(point)) }),
    save,
  )
}
