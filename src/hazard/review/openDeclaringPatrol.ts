import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { showNetworkError } from '@/common/script/submit'
import type { Declaration } from '@/core/records'
import type { Page, Row } from '@/platform/types'
import { findRowInPages } from '@/record/form/findSent'

/**
 * Opens the patrol that has made this declaration, read-only. An approval knows only the key of the declaration, so the
 * function looks for it in the list of tasks.
 */
export async function openDeclaringPatrol(page: Page, { GUID, DISASTERNAME }: Declaration): Promise<void> {
  const task = await findRowInPages<Row>(
    (number, size) => screenApi.getTaskList(number, size, hazardToken(), { DISASTERNAME, STATUS: '已巡查,待巡查' }),
    (row) => row.DECLAREGUID === GUID,
  )
  if (task === 'noResponse') return showNetworkError(page)
  // The declaration may have given the point another name than the task has.
  if (task === 'absent') return page.toast('没有找到这次巡查，请在“巡排查”中查看')
  page.push('pages/application/Screen/tabForm/tabForm', {
    type: 'browse',
    GUID: task.GUID,
    UNIFIEDCODE: task.UNIFIEDCODE,
    ZHLX: task.DISASTERTYPE,
    DISASTERUNITNAME: task.DISASTERNAME,
    XCRECORDGUID: task.XCRECORDGUID,
    DECLAREGUID: task.DECLAREGUID,
    ISYHDCHANGE: task.ISYHDCHANGE,
  })
}
