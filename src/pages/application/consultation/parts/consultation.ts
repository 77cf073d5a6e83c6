/* Form and stores for a consultation (会商): its record, and the chat group of its members. */
import { consultationApi, hasConsultationEnded, type Consultation, type Person } from '@/common/hazard/consultationApi'
import { hazardToken } from '@/common/script/hazardToken'
import type { Done } from '@/common/script/Im'
import { refusalReason } from '@/common/script/request'
import { session } from '@/common/script/session'
import { util } from '@/common/script/util'
import { device } from '@/platform/device'
import type { Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, refusedOutcome, type FindSent, type FormStore, type Outcome } from '@/record/form/store'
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

// ---- the chat group
/** The chat group of a new consultation, as an earlier attempt to save the consultation has left it. */
interface Group {
  id: string
  members: string[]
}
const idsOf = (people: Person[]) => people.map(({ F_UserId }) => F_UserId)

/** Creates a chat group and returns its id. A retry with the same `key` returns the same group. */
async function createGroup(name: string, people: Person[], key: string): Promise<Done<string>> {
  await createMessagingAccounts(people)
  return signInAndChangeGroup((client) => {
    const owner = String(session.user().userId)
    return client.createGroup({ name: name.slice(0, 8), owner, members: idsOf(people), key })
  })
}

/** Replaces the members of a group. Returns the id of the group. */
async function replaceMembers(group: Group, people: Person[]): Promise<Done<string>> {
  await createMessagingAccounts(people)
  return signInAndChangeGroup(async (client) => {
    const members = idsOf(people)
    const removedIds = group.members.filter((id) => !members.includes(id))
    if (removedIds.length) {
      const removed = await client.removeMembers(group.id, removedIds, '踢你！')
      if (!removed.ok) return removed
    }
    const added = await client.addMembers(group.id, members)
    return added.ok ? { ok: true, data: group.id } : added
  })
}

async function addMembers(groupId: string, people: Person[]): Promise<Done> {
  await createMessagingAccounts(people)
  return signInAndChangeGroup(async (client) => {
    // Read the members again: some may have been removed since the page was opened.
    const current = await client.members(groupId)
    if (!current.ok) return current
    return client.addMembers(groupId, [...current.data.map(({ userID }) => userID), ...idsOf(people)])
  })
}

// ---- the record
async function sendRecord({ invited: _, ...record }: Row, key: string): Promise<Outcome> {
  return outcomeOf(await consultationApi.SaveYJHSForm(hazardToken(), record as Consultation, key))
}

/** Finds a new consultation on the server by its name and its time of creation. */
const find: FindSent<Row> = ({ data: { HSTIME, HSNAME } }) =>
  findKeyInPages(
    (page, size) => consultationApi.getConsultation(page, size, hazardToken(), ''),
    (one) => matchesSent(one, { HSTIME, HSNAME }),
    { sortedBy: ['HSTIME', HSTIME], keyOf: ({ YJHSID }) => YJHSID },
  )

const createEmptyRecord = (): Consultation => ({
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
})

/** Creates the chat group first, then the record that refers to it. A retry continues after the step that succeeded. */
export function createStoreForNewConsultation(): FormStore {
  const position = device
    .locate({ datum: 'wgs84' })
    .then((fix) => fix && { LONGITUDE: fix.longitude, LATITUDE: fix.latitude })
  /** Makes the messaging service create the group only once. */
  let groupKey = ''
  /**
   * After the first save, `reread` finds the consultation on the server and sets this store. Further saves then update
   * this consultation instead of adding a second one.
   */
  let storeAfterFirstSave: FormStore | undefined
  return {
    draftKey: 'consultation:new',
    async open(id) {
      groupKey = id
      return { record: { ...createEmptyRecord(), invited: [] }, isNew: true, lateFields: [position] }
    },
    async reread({ record = {} }) {
      if (!storeAfterFirstSave) {
        const found = await find({ data: record, at: '' })
        if (found === 'noResponse') return undefined
        if (found === 'absent') return { record: undefined, isNew: true }
        storeAfterFirstSave = createStoreForExistingConsultation(found.key, record.CHATID)
      }
      return storeAfterFirstSave.open('')
    },
    async save(record, saving) {
      if (storeAfterFirstSave) return storeAfterFirstSave.save(record, saving)
      const people = record.invited as Person[]
      let refusal = ''
      const group = await saving.runStep('group', idsOf(people), async (earlier?: Group) => {
        const result = await (earlier ? replaceMembers(earlier, people) : createGroup(record.HSNAME, people, groupKey))
        if (result.ok) return { id: result.data, members: idsOf(people) }
        refusal = result.message
        return undefined
      })
      if (!group) return refusedOutcome(refusal)
      const sent = { ...record, YJHSID: saving.existingKey, CHATID: group.id }
      const outcome = await sendRecord(sent, saving.existingKey)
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
      if (!reply) return undefined
      const record = reply.Success ? reply.Result?.[0] : undefined
      if (!record) return { refused: '没有查到会商。' + refusalReason(reply) }
      return { record: { ...record, invited: [] } }
    },
    async save(record) {
      const outcome = await sendRecord(record, hsId)
      if (!outcome.ok || hasConsultationEnded(record)) return outcome
      const added = await addMembers(chatId, record.invited)
      return added.ok ? outcome : { ...refusedOutcome(added.message), isPartlySaved: true }
    },
  }
}
