/* Where new records of watched points go: to the server, or nowhere. */
import { session } from '@/common/script/session'
import type { Row } from '@/platform/types'
import { stopped, type FormStore } from '@/record/form/store'

const OFFLINE = '离线状态不能填报，请恢复在线后再试'

/** Without a network it says so before anything is typed; a draft waits meanwhile. */
export const onlineStore = (store: FormStore): FormStore => ({
  draft: store.draft,
  open: async (id) => (session.mode === 'online' ? store.open(id) : { refused: OFFLINE }),
  save: async (record, saving) => (session.mode === 'online' ? store.save(record, saving) : stopped(OFFLINE)),
})

/** A new record with these fields. */
export const reportStore = (
  draft: string,
  blank: (id: string) => Row | Promise<Row>,
  save: FormStore['save'],
): FormStore => onlineStore({ draft, open: async (id) => ({ record: await blank(id), isNew: true }), save })
