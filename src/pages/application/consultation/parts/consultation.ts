import { consultationApi, hasEnded, type Consultation, type Person } from '@/common/script/consultationApi'
import { pageOf, saved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { NO_ANSWER } from '@/common/script/submit'
import { util } from '@/common/script/util'
import { device } from '@/platform/device'
import type { Row } from '@/platform/types'
import { changes } from '@/record/form/changes'
import { refused, type FormStore, type OpenedForm, type Outcome } from '@/record/form/store'
import { multiline, star, text, type FormState, type FormTable } from '@/record/form/table'
import { changing, importAccounts } from './messaging'

const lockedWhen = ({ record }: FormState) => hasEnded(record)

/** Beside the record itself the form holds `invited`: people who are chosen and not in the group yet. */
export const consultation: FormTable = {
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
  saving: { done: '保存成功!', marked: true, failed: '保存失败!', leaveAfter: 500, tells: 'hsAddSuccess' },
}

const token = () => session.hazard().token ?? ''
const idsOf = (people: Person[]) => people.map(({ F_UserId }) => F_UserId)
const asRecord = ({ invited: _, ...record }: Row) => record as Consultation
const answer = (reply: Awaited<ReturnType<typeof consultationApi.SaveYJHSForm>>, key: string): Outcome =>
  saved(reply) ? { ok: true, added: !key, keys: [] } : refused(reply ? (reply.Result?.message ?? '') : NO_ANSWER)

/** First the group, then the record that points to it. What was reached is kept for the next try. */
export function newConsultation(): FormStore {
  let place = { LONGITUDE: null as number | null, LATITUDE: null as number | null }
  void device.locate({ datum: 'wgs84' }).then((fix) => {
    if (fix) place = { LONGITUDE: fix.longitude, LATITUDE: fix.latitude }
  })
  let key = ''
  return {
    draft: 'consultation:new',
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
      }
      return { record: { ...record, invited: [] }, isNew: true }
    },
    async save(given, { step, note, noted }) {
      const people = given.invited as Person[]
      const record = { ...asRecord(given), ...place }
      let reason = ''
      const members = idsOf(people)
      const group = await step<{ id: string; members: string[] }>('group', members, async (before) => {
        await importAccounts(people)
        const made = await changing(async (client) => {
          if (!before) {
            const owner = String(session.user().userId)
            return client.createGroup({ name: record.HSNAME.slice(0, 8), owner, members, key })
          }
          const gone = before.members.filter((id) => !members.includes(id))
          const removed = gone.length ? await client.removeMembers(before.id, gone, '踢你！') : undefined
          const added = removed?.ok === false ? removed : await client.addMembers(before.id, members)
          return added.ok ? { ok: true, data: before.id } : added
        })
        if (made.ok) return { id: made.data, members }
        reason = made.message
      })
      if (!group) return refused(reason)
      // An earlier try may have had no answer, and the server the record all the same.
      let known = ''
      if (noted('sent')) {
        const newest = pageOf(await consultationApi.getConsultation(1, 10, token(), ''))
        if (!newest) return refused(NO_ANSWER)
        known = newest.rows.find(({ CHATID }) => CHATID === group.id)?.YJHSID ?? ''
      }
      await note('sent', true)
      const sent = { ...record, YJHSID: known, CHATID: group.id }
      return answer(await consultationApi.SaveYJHSForm(token(), sent, known), known)
    },
  }
}

/** `members`: who is in the group already. */
export function knownConsultation(hsId: string, chatId: string, members: () => Person[]): FormStore {
  async function open(): Promise<OpenedForm | undefined> {
    const reply = await consultationApi.GetListById(token(), hsId)
    const record = reply?.Success ? reply.Result[0] : undefined
    return reply && (record ? { record: { ...record, invited: [] } } : { refused: '没有查到会商' })
  }
  return {
    draft: `consultation:${hsId}`,
    open,
    async save(typed, { opened }) {
      // What another member changed meanwhile stays, above all that it has ended.
      const now = await open()
      if (!now?.record) return refused(now?.refused ?? NO_ANSWER)
      const record: Row = { ...now.record, ...changes(typed, opened.record ?? {}) }
      const outcome = answer(await consultationApi.SaveYJHSForm(token(), asRecord(record), hsId), hsId)
      if (!outcome.ok || hasEnded(record)) return outcome
      const people = record.invited as Person[]
      await importAccounts(people)
      const added = await changing((client) => client.addMembers(chatId, idsOf([...members(), ...people])))
      return added.ok ? outcome : refused(added.message)
    },
  }
}
