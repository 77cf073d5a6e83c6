/*
 * The survey of a patrol while there is no network. Its words wait in the draft of the declaration, which is filled in
 * later, with one; its photos lie on the phone under a key of their own, which that draft names. The phone's own record
 * of the point knows nothing of them: it is shown with these words over it.
 */
import { moveLocalMedia } from '@/components/m-video/localMedia'
import type { Page } from '@/platform/types'
import { goesOn } from '@/record/form/draft'
import type { Typed } from '@/record/form/laidOver'
import type { FormStore, OpenedForm, Outcome } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useForm'

interface Around {
  page: Page
  form: RecordForm
  /** '': it belongs to no patrol. */
  photos: string
  /** It was opened on the phone. */
  begunHere: boolean
  /** Where the declaration has its survey. */
  declared: () => FormStore
  /** Opens the form again. */
  anew: () => void
}
export function saidOnHill({ page, form, photos, begunHere, declared, anew }: Around) {
  const isHere = () => !!photos && form.onPhone() && !form.opened.value.isNew
  const offer = async (typed: Typed = { fields: {} }, saved = false): Promise<boolean> =>
    isHere() && !!(await form.offerTo(declared(), typed, saved))

  return {
    /** The phone's record, as the patrol has it. */
    async opened(found?: OpenedForm): Promise<OpenedForm | undefined> {
      if (!photos || !found?.record || found.isNew) return found
      // A form that comes here since the network went brings them along.
      const left = form.state.value === 'ready' ? [] : await form.leftFor(declared(), photos)
      const record = Object.assign({ ...found.record }, ...left.map(({ fields }) => fields))
      return { ...found, key: photos, record, stays: left.length > 0 }
    },
    photographed: () => void offer(),
    /** As a part of the patrol. */
    save: (): Promise<Outcome> =>
      form.Savedata((own) => ({
        ...own,
        async save(record, saving) {
          if (!isHere()) return own.save(record, saving)
          if (await offer(form.typedSoFar(), true)) return { ok: true, keys: [] }
          // Without room for it there, it waits with the point.
          await moveLocalMedia(photos, String(record.GUID))
          return own.save(record, saving)
        },
      })),
    /** With a network again, it goes on as the survey of the declaration before that is saved. */
    async toDeclaration(): Promise<void> {
      if (!isHere() || !(begunHere || form.opened.value.stays)) return
      await form.allCame()
      if (!(await offer(form.typedSoFar()))) return
      await form.end()
      goesOn(page)
      anew()
    },
    async forget(all?: boolean): Promise<void> {
      await form.forget(all)
      // It brought along what had been taken up with a network.
      if (isHere() && !begunHere && form.opened.value.stays) await form.forgetFor(declared())
      // Its photos may have been all that there was.
      await offer()
    },
  }
}
