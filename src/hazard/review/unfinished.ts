/* What of a patrol lies on this phone and not on the server: as long as it does, the patrol is not handed in. */
import { session } from '@/common/script/session'
import { UNCHANGED, WRITTEN_OFF } from '@/core/review'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { isDrafted } from '@/record/form/draft'
import { holds } from '@/record/form/search'
import { findWaiting } from '../offline/waiting'

const text = (value: unknown) => String(value ?? '')
const EDIT = '请在“巡排查”中编辑这条任务，保存后再提交'
const UNSAVED = `这次巡查还有填写的内容可能没有保存到服务器，${EDIT}`
const UNSENT = '这次巡查在手机上修改过，还没有上传，请上传后再提交'

/** Where it is noted how far the patrol of that name has come. */
export const filedAt = (name: string): string => `filed:${session.userId()}:${name}`
/** `record`: of a new point, as it was sent. Its key may be the server's own. */
type Noted = { XC_RECORDGUID?: string; record?: Row } | undefined
function isNotedOf(patrol: Row, noted: Noted): boolean {
  const { XC_RECORDGUID, record } = { ...noted }
  if (XC_RECORDGUID || !record) return XC_RECORDGUID === patrol.GUID
  const { XCTIME, XCPEOPLE, XCINFO } = record
  return record.GUID === patrol.GUID || holds(patrol, { XCTIME, XCPEOPLE, XCINFO })
}
/** Names under which the page of a patrol has kept its forms: a new point has no task while it is filled in. */
async function namesOf(patrol: Row): Promise<string[]> {
  const { GUID, TASKGUID } = patrol
  const places = await kept.keys(filedAt(''))
  const noted = await Promise.all(places.map((place) => kept.get<Noted>(place)))
  const own = places.filter((_, at) => isNotedOf(patrol, noted[at])).map((place) => place.slice(filedAt('').length))
  return [...new Set([text(TASKGUID || GUID), ...own])]
}

/** The forms that count, by what the patrol has found; a new point is declared whatever that is. */
function formsOf({ ISYHDCHANGE, DECLAREGUID }: Row): string[] {
  const answer = text(ISYHDCHANGE)
  if (answer === WRITTEN_OFF) return ['patrol:', 'declaration:writeOff:']
  return answer === UNCHANGED && !DECLAREGUID ? ['patrol:'] : ['patrol:', 'declaration:change:', 'survey:']
}

/** Why it can't be handed in yet. */
export async function unfinished(record: Row): Promise<string | undefined> {
  const forms = formsOf(record)
  for (const name of await namesOf(record)) if (await isDrafted(forms, name)) return UNSAVED
  const task = text(record.TASKGUID)
  return task && (await findWaiting()).has(task) ? UNSENT : undefined
}
