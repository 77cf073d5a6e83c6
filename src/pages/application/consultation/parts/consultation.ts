/* Form and stores for a consultation (会商): its record, and the chat group of its members. */
import { consultationApi, hasConsultationEnded, type Consultation, type Person } from '@/common/hazard/consultationApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason } from '@/common/script/request'
import { session } from '@/common/script/session'
import { util } from '@/common/script/util'
import { device } from '@/platform/device'
import type { Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import {
  outcomeOf,
  refusedOutcome,
  notSentOutcome,
  type FindSent,
  type FormStore,
  type Outcome,
} from '@/record/form/store'
import { multiline, star, text, type FormState, type FormTable } from '@/record/form/table'
import { signInAndChangeGroup, createMessagingAccounts } from './messaging'

const lockedWhen = ({ record }: FormState) => hasConsultationEnded(record)

/** Form of a consultation. Its record has an extra field `invited`: persons who are chosen but not in the group yet. */
export const consultationForm: FormTable = {
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        text('会商室名称', 'HSNAME', { ...star, placeholder: '请输入', lockedWhen }),
        multiline('公告', 'REMARKS', { placeholder: '请输入', lockedWhen }),
      ],
    },
  ],
  checks: [],
  saveMessages: {
    done: '保存成功!',
    withTick: true,
    failed: '保存失败!',
    failedAlways: true,
    leaveAfter: 500,
    event: 'hsAddSuccess',
  },
}

const idsOf = (people: Person[]) => people.map(({ F_UserId }) => F_UserId)
const asRecord = ({ invited: _, ...record }: Row) => record as Consultation
async function send(record: Row, key: string): Promise<Outcome> {
  return outcomeOf(await consultationApi.SaveYJHSForm(hazardToken(), asRecord(record), key))
}

/** Finds a new consultation on the server by its name and its time of creation. */
const find: FindSent<Row> = ({ data: { HSTIME, HSNAME } }) =>
  findKeyInPages(
    (page, size) => consultationApi.getConsultation(page, size, hazardToken(), ''),
    (one) => matchesSent(one, { HSTIME, HSNAME }),
    { sortedBy: ['HSTIME', HSTIME], keyOf: ({ YJHSID }) => YJHSID },
  )

/** Creates the chat group first, then the record that refers to it. A retry continues after the step that succeeded. */
export function createStoreForNewConsultation(): FormStore {
  const position = device
    .locate({ datum: 'wgs84' })
    .then((fix) => fix && { LONGITUDE: fix.longitude, LATITUDE: fix.latitude })
  let key = ''
  /**
   * Store of the new consultation, once `reread` has found it on the server. Further saves then update this
   * consultation instead of adding a second one.
   */
  let created: FormStore | undefined
  return {
    draftKey: 'consultation:new',
    async open(id) {
      key = id
      const record = {
        YJHSID: '',
        CHATID: '',
        HSNAME: '',
        HSTIME: util.getDateStr(),
        REMARKS: '',
        STATUS: 0,
        DISASTERNAME: '',
        DISTRICTCODE: '',
        DISTRICTNAME: '',
        LOCATION: '',
        LEADINGFACTORS: '',
        LONGITUDE: null,
        LATITUDE: null,
      }
      return { record: { ...record, invited: [] }, isNew: true, lateFields: [position] }
    },
    async reread({ record = {} }) {
      const hsId = created ? '' : await find({ data: record, at: '' })
      if (hsId) created = createStoreForExistingConsultation(hsId, record.CHATID)
      return created ? created.open('') : hsId === false ? { record: undefined, isNew: true } : undefined
    },
    async save(record, saving) {
      if (created) return created.save(record, saving)
      const { runStep, existingKey } = saving
      const people = record.invited as Person[]
      let failure: Outcome = notSentOutcome
      const members = idsOf(people)
      const group = await runStep('group', members, async (before?: { id: string; members: string[] }) => {
        await createMessagingAccounts(people)
        const result = await signInAndChangeGroup(async (client) => {
          if (!before) {
            const owner = String(session.user().userId)
            return client.createGroup({ name: record.HSNAME.slice(0, 8), owner, members, key })
          }
          const removedIds = before.members.filter((id) => !members.includes(id))
          const removed = removedIds.length ? await client.removeMembers(before.id, removedIds, '踢你！') : undefined
          const added = removed?.ok === false ? removed : await client.addMembers(before.id, members)
          return added.ok ? { ok: true, data: before.id } : added
        })
        if (result.ok) return { id: result.data, members }
        failure = refusedOutcome(result.message)
      })
      if (!group) return failure
      const sent = { ...record, YJHSID: existingKey, CHATID: group.id }
      const outcome = await send(sent, existingKey)
      return outcome.ok ? { ...outcome, record: sent } : outcome
    },
    find,
  }
}

export function createStoreForExistingConsultation(hsId: string, chatId: string): FormStore {
  return {
    draftKey: `consultation:${hsId}`,
    find,
    async open() {
      const reply = await consultationApi.GetListById(hazardToken(), hsId)
      const record = reply?.Success ? reply.Result?.[0] : undefined
      return (
        reply &&
        (record ? { record: { ...record, invited: [] } } : { refused: '没有查到会商。' + refusalReason(reply) })
      )
    },
    async save(record) {
      const outcome = await send(record, hsId)
      if (!outcome.ok || hasConsultationEnded(record)) return outcome
      const people = record.invited as Person[]
      await createMessagingAccounts(people)
      const added = await signInAndChangeGroup(async (client) => {
        // Read the members again: some may have been removed since the page was opened.
        const current = await client.members(chatId)
        return current.ok
          ? client.addMembers(chatId, [...current.data.map(({ userID }) => userID), ...idsOf(people)])
          : current
      })
      return added.ok ? outcome : { ...refusedOutcome(added.message), isPartlySaved: true }
    },
  }
}
