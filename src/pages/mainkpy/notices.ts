import { examiner } from '@/common/script/examiner'
import { pagedRows } from '@/training/parts/pages'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'

/** Notices for examiners, read with the client credential alone. */
export async function examinerNotices(current: number, size: number) {
  await settingsReady()
  return pagedRows(examiner.getNotice({ token: systemConfig.gdToken }, { current, size, category: 2 }))
}
