/*
 * The survey of a patrol while there is no network. Its words wait in the draft of the declaration, which is filled in
 * later, with one; its photos lie on the phone under a key of their own, which that draft names.
 */
import { session } from '@/common/script/session'
import { dropRows, moveLocalMedia, unsentMedia } from '@/components/m-video/localMedia'
import type { Page, Row } from '@/platform/types'
import { goesOn } from '@/record/form/draft'
import type { FormStore, Outcome } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useForm'
import type { HazardKind } from '../kinds'
import { outOfSight, saveForSight } from '../offline/forSight'

interface Around {
  page: Page
  kind: HazardKind
  form: RecordForm
  /** '': it belongs to no patrol. */
  photos: string
  /** Of the point. */
  code: string
  /** Where the declaration has its survey. */
  declared: () => FormStore
  /** Opens the form again. */
  anew: () => void
}
export function saidOnHill({ page, kind, form, photos, code, declared, anew }: Around) {
  const isHere = () => !!photos && !!form.onPhone() && !form.opened.value.isNew
  const begunHere = session.mode === 'offline'
  const earlier = begunHere ? unsentMedia(photos) : Promise.resolve([])
  const offer = async (fields: Row = {}): Promise<boolean> =>
    isHere() && !!(await form.offerTo(declared(), { fields, keptUnder: photos }))

  /** It has gone up, or nobody wants it any more: the phone shows the point as it is. */
  const over = () => void (photos && !form.onPhone() && outOfSight(kind, code).catch(() => undefined))

  return {
    over,
    async load(): Promise<void> {
      await form.load()
      if (form.state.value === 'ready' && !Object.keys(form.changed()).length) over()
    },
    photographed: () => void offer(),
    /** As a part of the patrol. */
    save: (): Promise<Outcome> =>
      form.Savedata((own) => ({
        ...own,
        async save(record, saving) {
          if (!isHere()) return own.save(record, saving)
          const GUID = String(saving.opened.record?.GUID ?? '')
          const fields = form.changed()
          async function isSafe() {
            const isOffered = await offer(fields)
            if (!isOffered) await moveLocalMedia(photos, GUID)
            return isOffered
          }
          return saveForSight(kind, GUID, record, async () => own.save(record, saving), isSafe)
        },
      })),
    /** With a network again, it goes on as the survey of the declaration before that is saved. */
    async toDeclaration(): Promise<void> {
      if (!isHere() || !begunHere) return
      await form.allCame()
      if (!(await offer(form.changed()))) return
      await form.forget()
      goesOn(page)
      anew()
    },
    /** The photos of this visit go, too. */
    async forget(): Promise<void> {
      await form.forget()
      if (!isHere()) return
      const known = (await earlier).map(({ id }) => id)
      await dropRows((await unsentMedia(photos)).filter(({ id }) => !known.includes(id)))
      await offer()
    },
  }
}
