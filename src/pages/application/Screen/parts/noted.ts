/*
 * What the server has of a patrol that is not complete yet, as far as its page knows. It is noted on the phone at once: a
 * later try goes on from there, also after the app was closed.
 */
import { reactive } from 'vue'
import type { PatrolRecord } from '@/core/records'
import { CHANGED, WRITTEN_OFF } from '@/core/review'
import { CHANGE, WRITE_OFF } from '@/hazard/review/patrolForm'
import { filedAt } from '@/hazard/review/unfinished'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import type { Filed, Part } from './filing'

interface Noted extends Filed {
  /** The form that its declaration was last saved on, and what was typed there. */
  by: string
  typed: Row
}

/** The form on which a patrol with such an answer declares something. */
const formOf = (answer: unknown) => ({ [CHANGED]: CHANGE, [WRITTEN_OFF]: WRITE_OFF })[String(answer)] ?? ''
const notedOf = ({ GUID = '', DECLAREGUID = '', ISYHDCHANGE }: Partial<PatrolRecord>): Noted => ({
  XC_RECORDGUID: GUID,
  DECLAREGUID: GUID && DECLAREGUID,
  ZhdGuid: '',
  by: GUID && formOf(ISYHDCHANGE),
  typed: {},
})

/**
 * `name`: of the patrol; `listed`: its record, as the list of tasks tells of it; `offer` keeps what was typed into a form
 * until that is opened again.
 */
export function noteFiled(
  name: string,
  listed: Partial<PatrolRecord>,
  offer: (form: string, typed: Row) => Promise<unknown>,
) {
  const place = filedAt(name)
  const filed = reactive(notedOf(listed))
  function reached(now: Partial<Noted>): void {
    Object.assign(filed, now)
    void kept.set(place, filed)
  }
  return {
    filed,
    reached,
    /** Goes on from an earlier try, unless the list knows more. */
    async resume(): Promise<void> {
      const before = await kept.get<Noted>(place)
      if (before && !listed.GUID) Object.assign(filed, before)
    },
    over: () => kept.remove(place),
    declaredAs: (answer: string) => (formOf(answer) === filed.by ? filed.DECLAREGUID : ''),
    /**
     * The list may not have heard yet that there is a record, with its declaration. When that is a colleague's, what was
     * declared from here before is offered on his. true: there was something new.
     */
    async hear(record: Partial<PatrolRecord>): Promise<boolean> {
      const { DECLAREGUID } = record
      if (filed.XC_RECORDGUID || !DECLAREGUID || filed.DECLAREGUID === DECLAREGUID) return false
      if (filed.DECLAREGUID) {
        await offer(filed.by, filed.typed)
        await kept.remove(place)
      }
      Object.assign(filed, notedOf(record))
      return true
    },
    /** A declaration form; the other kind may have been saved over it. */
    asLast: (form: Part & { changed(): Row }, by: string): Part => ({
      isSaved: () => form.isSaved() && filed.by === by,
      async Savedata(way) {
        const typed = { ...filed.typed, ...form.changed() }
        const outcome = await form.Savedata(way)
        if (outcome.ok) reached({ typed })
        return outcome
      },
    }),
  }
}
