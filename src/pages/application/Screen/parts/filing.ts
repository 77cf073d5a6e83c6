/*
 * All that one patrol brings, stored in the order in which it belongs together: the declaration, the record that names
 * it, the survey of the point. What the server has taken is noted at once, and a later try goes on from there.
 */
import { handIn } from '@/common/hazard/handIn'
import { accepted } from '@/common/script/request'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { UNCHANGED } from '@/core/review'
import { kindOf } from '@/hazard/kinds'
import { readServerRecord } from '@/hazard/records'
import type { PatrolRecord } from '@/core/records'
import { answered, type Outcome, type Way } from '@/record/form/store'
import { declarationToSave } from './declarationStore'

/** What the server has of a patrol that is not complete yet. */
export interface Filed {
  XC_RECORDGUID: string
  DECLAREGUID: string
  /** The survey record that the server has made for the declaration. */
  ZhdGuid: string
}

/** A form of the page. */
export interface Part {
  isSaved(): boolean
  Savedata(way?: Way): Promise<Outcome>
}

export interface Patrol {
  /** "1" no change, "2" a change, "3" a write-off. */
  answer: string
  record: Part & {
    /** What stands against the whole patrol by now, on the server. */
    against?(): Promise<Outcome | undefined>
  }
  declaration?: Part
  survey?: Part
  /** Of a point that nobody has known: record and declaration are made in one go. */
  application?: { PROJECTGUID: string; XCRecordDto: PatrolRecord }
  /** The declaration goes to its approval as well. */
  submits: boolean
  filed: Filed
  /** Notes in `filed` what has been reached. */
  reached(now: Partial<Filed>): void
}

/** `there`: an earlier try had made both already; what was changed since then is still to be sent. */
async function apply({ record, declaration, application, reached }: Patrol): Promise<Outcome & { there?: boolean }> {
  const { PROJECTGUID, XCRecordDto } = application!
  let GUID: string = XCRecordDto.GUID
  let there = false

  const way: Way = {
    async save(declared, { made }) {
      const body = { XCRecordDto, PROJECTGUID, DeclareDto: declarationToSave(declared) }
      there = !!made
      const reply = made ? undefined : await screenApi.SaveEntity_XZ(hazardToken(), body)
      if (!made && !accepted(reply)) return answered(reply, undefined, false)
      const DECLAREGUID = made || reply!.Result.resultdata.DECLAREGUID
      GUID = reply?.Result.resultdata.XC_RECORDGUID ?? GUID
      // The answer does not name the survey record that the server makes for a declaration.
      const kind = kindOf(declared.DISASTERTYPE)
      const survey = kind && (await readServerRecord(kind, { sjly: '2', sjlyid: DECLAREGUID }))
      reached({ XC_RECORDGUID: GUID, DECLAREGUID, ZhdGuid: String(survey?.record?.GUID ?? '') })
      return { ok: true, keys: [DECLAREGUID], record: { GUID: DECLAREGUID } }
    },
    /** Both are made in one go, under keys of this phone. */
    async find({ data }) {
      const both = await Promise.all([
        user.GetDetail(hazardToken(), GUID),
        screenApi.GetFormData(hazardToken(), data.GUID),
      ])
      if (!both.every(Boolean)) return undefined
      return both.every((reply) => reply!.Result) && String(data.GUID)
    },
  }
  const outcome = await declaration!.Savedata(way)
  if (!outcome.ok) return outcome
  const stored = await record.Savedata({ save: async () => ({ ok: true, keys: [GUID], record: { GUID } }) })
  return { ...stored, there }
}

export async function file(patrol: Patrol): Promise<Outcome> {
  const { answer, record, declaration, survey, application, submits, filed, reached } = patrol
  let resends = false
  if (application && !filed.DECLAREGUID) {
    const outcome = await apply(patrol)
    if (!outcome.ok) return outcome
    resends = !!outcome.there
  }

  const declares = !!application || answer !== UNCHANGED
  const waits = (part: Part | undefined): part is Part => !!part && (!part.isSaved() || resends)
  const parts = declares ? [declaration, record, survey] : [record]
  // The record asks by itself, but it may not be the first to go.
  const first = parts.find(waits)
  const against = first && first !== record && (await record.against?.())
  if (against) return against
  for (const part of parts) {
    if (!waits(part)) continue
    const outcome = await part.Savedata()
    if (!outcome.ok) return outcome
    if (part === record && outcome.keys[0]) reached({ XC_RECORDGUID: outcome.keys[0] })
  }

  // Last: what an approval has cannot be changed any more.
  const sent = submits && declares ? await handIn(filed.XC_RECORDGUID, filed.DECLAREGUID) : undefined
  return sent && !sent.ok ? sent : { ok: true, keys: [], left: sent?.left }
}
