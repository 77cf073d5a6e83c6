import { examiner } from '@/common/script/examiner'
import { awaitListPage } from '@/training/parts/listCalls'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'

/** Reads the notices for examiners. The call uses the app's own token instead of the user's. */
export async function readExaminerNotices(current: number, size: number) {
  await settingsReady()
  return awaitListPage(examiner.getNotice({ token: systemConfig.gdToken }, { current, size, category: 2 }))
}
