/*
 * All that one patrol brings, stored in the order in which it belongs together: the declaration, the record that names
 * it, the survey of the point. What the server has taken is noted at once, and a later try goes on from there.
 */
import { handIn } from '@/common/hazard/handIn'
import { accepted } from '@/common/script/request'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { PatrolRecord } from '@/core/records'
import { placeOf } from '@/hazard/records'
import type { Row } from '@/platform/types'
import { keyInPages } from '@/record/form/search'
import { answered, unsent, type Found, type Outcome, type Way } from '@/record/form/store'
import { declarationToSave, placeTyped } from './declarationStore'

/** What the server has of a patrol that is not complete yet. */
export interface Filed {
  XC_RECORDGUID: string
  DECLAREGUID: string
  /** The survey record that the server has made for the declaration. */
  ZhdGuid: string
  /** The record of a new point, as it was sent last. */
  record?: Row
}

/** A form of the page. */
export interface Part {
  isSaved(): boolean
  Savedata(way?: (own: Way) => Way): Promise<Outcome>
}

export interface Patrol {
  record: Part & {
    /** What stands against the whole patrol by now, on the server. */
    against?(): Promise<Outcome | undefined>
  }
  /** What there is to declare, with the survey of the point. */
  declaration?: Part
  survey?: Part
  /** Of a point that nobody has known: record and declaration are made in one go. */
  application?: { PROJECTGUID: string }
  /** It is handed in, and its declaration goes to its approval. */
  submits: boolean
  filed: Filed
  /** Notes in `filed` what has been reached. */
  reached(now: Partial<Filed>): void
}

/** The task that the server has made for a new point; false: none. Nothing: no answer. */
async function taskOf(declared: Row, { PROJECTGUID }: Row): Promise<Row | false | undefined> {
  const { UNIFIEDCODE, DISASTERUNITNAME: DISASTERNAME } = declared
  let task: Row = {}
  const found = await keyInPages<Row>(
    (page, size) => screenApi.getTaskList(page, size, hazardToken(), { PROJECTGUID, DISASTERNAME }),
    (row) => row.UNIFIEDCODE === UNIFIEDCODE && row.DISASTERNAME === DISASTERNAME && !!(task = row),
  )
  return typeof found === 'string' ? task : found
}
/**
 * Whether a colleague has filed the patrol of that task: two people at one landslide may give it the same code and name,
 * and a position that neither has typed is the same, too. Nothing: no answer.
 */
async function isColleagues({ XCRECORDGUID }: Row, record: Row = {}): Promise<boolean | undefined> {
  const reply = await user.GetDetail(hazardToken(), XCRECORDGUID)
  const there: Row = reply?.Result ?? {}
  const people = String(there.XCPEOPLE ?? '')
  const { RealName, userName } = session.user()
  return reply && !!people && people !== record.XCPEOPLE && !people.includes(RealName || userName || '')
}
/** Makes both, unless an earlier try has: then each form goes on with what is there. */
const makeBoth =
  ({ record, application, filed, reached }: Patrol) =>
  (own: Way): Way => ({
    async find(sent) {
      const { data } = sent
      const there = await own.find!(sent)
      if (there !== false) return there
      // The server may have given keys of its own.
      const task = await taskOf(data, application!)
      const found = task && (await own.find!({ ...sent, data: { ...data, GUID: task.DECLAREGUID } }))
      if (!task || !found) return task && found
      // Codes are given anew until a point is approved: two new ones may have the same.
      if (placeOf((found as Found).record) !== placeOf({ ...data, ...placeTyped(data, true) })) return false
      const isTheirs = await isColleagues(task, filed.record)
      if (isTheirs !== false) return isTheirs && false
      reached({ XC_RECORDGUID: task.XCRECORDGUID })
      return found
    },
    async save(declared, saving) {
      if (saving.made) return own.save(declared, saving)
      const placed = placeTyped(declared, true)
      await saving.sentAs(placed)
      let DECLAREGUID = ''
      const outcome = await record.Savedata((alone) => ({
        ...alone,
        async save(XCRecordDto, { made }) {
          // It has arrived since it was looked for.
          if (made) return unsent
          const body = {
            XCRecordDto: XCRecordDto as PatrolRecord,
            ...application!,
            DeclareDto: declarationToSave({ ...declared, ...placed }),
          }
          const reply = await screenApi.SaveEntity_XZ(hazardToken(), body)
          return answered(
            reply,
            ({ Result }) => {
              const { XC_RECORDGUID } = Result.resultdata
              DECLAREGUID = Result.resultdata.DECLAREGUID
              reached({ XC_RECORDGUID, DECLAREGUID })
              return { keys: [XC_RECORDGUID], record: { GUID: XC_RECORDGUID, DECLAREGUID } }
            },
            accepted(reply),
          )
        },
      }))
      return outcome.ok ? { ok: true, keys: [DECLAREGUID], record: { GUID: DECLAREGUID, ...placed } } : outcome
    },
  })

export async function file(patrol: Patrol): Promise<Outcome> {
  const { record, declaration, survey, application, submits, filed, reached } = patrol
  const parts = [declaration, record, survey]
  const waits = (part: Part | undefined): part is Part => !!part && !part.isSaved()
  // The record asks by itself, but it may not be the first to go.
  const first = parts.find(waits)
  const against = first && first !== record && (await record.against?.())
  if (against) return against
  /** The record of a new point: it may have got a key of the server's own, and always goes with the declaration. */
  const withItsKeys = (own: Way): Way => ({
    ...own,
    async find({ data, at }) {
      const there = await own.find!({ data: { ...data, GUID: filed.XC_RECORDGUID || data.GUID }, at })
      const { key, record } = (there || {}) as Found
      return there && { key, record: { ...record, DECLAREGUID: data.DECLAREGUID } }
    },
    save: (found, saving) => own.save({ ...found, DECLAREGUID: filed.DECLAREGUID }, saving),
  })
  for (const part of parts) {
    if (!waits(part)) continue
    const makes = part === declaration && !filed.DECLAREGUID
    const way = makes ? makeBoth(patrol) : part === record ? withItsKeys : undefined
    const outcome = await part.Savedata(application && way)
    if (!outcome.ok) return outcome
    if (part === record && outcome.keys[0]) reached({ XC_RECORDGUID: outcome.keys[0] })
  }

  // Last: what an approval has cannot be changed any more.
  const sent = submits ? await handIn(filed.XC_RECORDGUID, filed.DECLAREGUID) : undefined
  return sent && !sent.ok ? sent : { ok: true, keys: [], left: sent?.left }
}
