/* What of a patrol lies on this phone and not on the server: as long as it does, the patrol is not handed in. */
import { session } from '@/common/script/session'
import { endsTask, WRITTEN_OFF } from '@/core/review'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { isDrafted, leftUnder, type Shared } from '@/record/form/draft'
import type { Sent } from '@/record/form/store'
import { findWaiting } from '../offline/waiting'
import { formNames, NEW_POINT, patrolName } from './patrolForm'

const text = (value: unknown) => String(value ?? '')
const EDIT = '请在“巡排查”中编辑这条任务，保存后再提交'
export const UNSAVED = `这次巡查还有填写的内容可能没有保存到服务器，${EDIT}`
const UNSENT = '这次巡查在手机上修改过，还没有上传，请上传后再提交'

/** Where it is noted how far the patrol of that name has come. */
export const filedAt = (name: string): string => `filed:${session.userId()}:${name}`
/** What was begun as a new point: its name, the record as it was sent, and what was typed. */
interface Begun {
  name: string
  record?: Row
  left: Shared[]
}
/**
 * New points whose answer was lost, and that are this patrol by now. `point`: what it declares. The server may have given
 * it a key of its own; and a code alone says nothing, since what has never arrived leaves its own to the next point.
 */
export async function begunAsNew(patrol: Row, point?: Row | null): Promise<Begun[]> {
  const isSent = ({ data }: Sent) =>
    !!point?.UNIFIEDCODE && ['UNIFIEDCODE', 'DISASTERUNITNAME'].every((field) => data[field] === point[field])
  const found = await Promise.all(
    (await kept.keys(filedAt(NEW_POINT))).map(async (place) => {
      const name = place.slice(filedAt('').length)
      const left = (await leftUnder(name)).filter((offer) => offer.name === name)
      const { XC_RECORDGUID, record } = { ...(await kept.get<{ XC_RECORDGUID?: string; record?: Row }>(place)) }
      const isThis = XC_RECORDGUID
        ? XC_RECORDGUID === patrol.GUID
        : record?.GUID === patrol.GUID || left.some(({ draft }) => draft.achieved?.tries.some(isSent))
      return isThis ? [{ name, record, left }] : []
    }),
  )
  return found.flat()
}

/** The forms that count, by what the patrol has found; a new point is declared whatever that is. */
function formsOf(patrol: Row): string[] {
  const { record, change, writeOff, survey } = formNames
  if (text(patrol.ISYHDCHANGE) === WRITTEN_OFF) return [record, writeOff]
  return endsTask(patrol) ? [record] : [record, change, survey]
}

/** Why it can't be handed in yet. `declared`: what goes to its approval with it. */
export async function unfinished(record: Row, declared?: Row | null): Promise<string | undefined> {
  const forms = formsOf(record).map((name) => `${name}:`)
  const begun = await begunAsNew(record, declared)
  for (const name of [patrolName(record.TASKGUID, record.GUID), ...begun.map(({ name }) => name)])
    if (await isDrafted(forms, name)) return UNSAVED
  const task = text(record.TASKGUID)
  return task && (await findWaiting()).has(task) ? UNSENT : undefined
}
