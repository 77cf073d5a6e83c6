import { examiner } from '@/common/script/examiner'
import { rowsOf } from '@/training/parts/pages'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'

/** Notices for examiners, read with the client credential alone. */
export async function examinerNotices(current: number, size: number) {
  await settingsReady()
  return rowsOf(examiner.getNotice({ token: systemConfig.gdToken }, { current, size, category: 2 }))
}
