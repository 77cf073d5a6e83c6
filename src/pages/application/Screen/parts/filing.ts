/*
 * All that one patrol brings, stored in the order in which it belongs together: the declaration, the record that names
 * it, the survey of the point. What the server has taken is noted at once, and a later try goes on from there.
 */
import { screenApi } from '@/common/script/screenApi'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import { UNCHANGED } from '@/core/review'
import { kindOf } from '@/hazard/kinds'
import { readServerRecord } from '@/hazard/records'
import { accepted } from '@/hazard/review/records'
import type { Row } from '@/platform/types'
import { refused, type FormStore, type Outcome, type Saving } from '@/record/form/store'
import { declarationToSave } from './declarationStore'

/** What the server has of a patrol that is not complete yet. */
export interface Filed {
  XC_RECORDGUID: string
  DECLAREGUID: string
  /** The survey record that the server has made for the declaration. */
  ZhdGuid: string
  /** The record was sent in; its declaration may not have been. */
  submitted: boolean
}

/** A form of the page. */
export interface Part {
  isSaved(): boolean
  Savedata(send?: FormStore['save']): Promise<Outcome>
}

export interface Patrol {
  /** "1" no change, "2" a change, "3" a write-off. */
  answer: string
  record: Part
  declaration?: Part
  survey?: Part
  /** Of a point that nobody has known: record and declaration are made in one go. */
  application?: { PROJECTGUID: string; XCRecordDto: Row }
  /** The declaration goes to its approval as well. */
  submits: boolean
  filed: Filed
  /** Notes in `filed` what has been reached. */
  reached(now: Partial<Filed>): void
}

const token = () => session.hazard().token ?? ''
type Made = Pick<Filed, 'XC_RECORDGUID' | 'DECLAREGUID'>

/** Nothing: no answer. */
async function findMade({ XC_RECORDGUID, DECLAREGUID }: Made): Promise<boolean | undefined> {
  const there = await Promise.all([user.GetDetail(token(), XC_RECORDGUID), screenApi.GetFormData(token(), DECLAREGUID)])
  return there.every(Boolean) ? there.every((reply) => reply!.Result) : undefined
}

async function apply({ record, declaration, application, reached }: Patrol): Promise<Outcome> {
  const { PROJECTGUID, XCRecordDto } = application!
  let made: Made = { XC_RECORDGUID: XCRecordDto.GUID, DECLAREGUID: '' }

  async function send(declared: Row, { note, noted }: Saving): Promise<Outcome> {
    made.DECLAREGUID = declared.GUID
    // The answer of the last try was lost, but both may be there.
    const there = noted('sent') ? await findMade(made) : false
    if (there === undefined) return refused()
    if (!there) {
      await note('sent', true)
      const body = { XCRecordDto, PROJECTGUID, DeclareDto: declarationToSave(declared) }
      const reply = await screenApi.SaveEntity_XZ(token(), body)
      if (!accepted(reply)) return refused(reply?.Result?.message)
      made = reply!.Result.resultdata
    }
    const { DECLAREGUID } = made
    // The answer does not name the survey record that the server makes for a declaration.
    const kind = kindOf(declared.DISASTERTYPE)
    const survey = kind && (await readServerRecord(kind, { sjly: '2', sjlyid: DECLAREGUID }))
    reached({ ...made, ZhdGuid: String(survey?.record?.GUID ?? '') })
    return { ok: true, added: true, keys: [DECLAREGUID], record: { GUID: DECLAREGUID } }
  }
  const outcome = await declaration!.Savedata(send)
  if (!outcome.ok) return outcome
  const { XC_RECORDGUID: GUID } = made
  return record.Savedata(async () => ({ ok: true, added: true, keys: [GUID], record: { GUID } }))
}

export async function file(patrol: Patrol): Promise<Outcome> {
  const { answer, record, declaration, survey, application, submits, filed, reached } = patrol
  if (application && !filed.DECLAREGUID) {
    const outcome = await apply(patrol)
    if (!outcome.ok) return outcome
  }

  const declares = !!application || answer !== UNCHANGED
  for (const part of declares ? [declaration, record, survey] : [record]) {
    if (!part || part.isSaved()) continue
    const outcome = await part.Savedata()
    if (!outcome.ok) return outcome
    if (part === record && outcome.keys[0]) reached({ XC_RECORDGUID: outcome.keys[0] })
  }

  // Last: what an approval has cannot be changed any more.
  if (submits && declares) {
    if (!filed.submitted) {
      const sent = await screenApi.SubmitEntity(token(), filed.XC_RECORDGUID)
      if (!accepted(sent)) return refused(sent?.Result?.message)
      reached({ submitted: true })
    }
    const committed = await screenApi.CommitSH(token(), filed.DECLAREGUID)
    if (!accepted(committed)) return refused(committed?.Result?.message)
  }
  return { ok: true, added: !!application, keys: [] }
}
