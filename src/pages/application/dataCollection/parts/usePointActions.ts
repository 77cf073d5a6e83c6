/* What the buttons in the list of hazard points do: view, edit and delete a point. There is one set of actions for points
   on the server, and one for points on the phone. */
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { isEditable, NOT_EDITABLE_MESSAGE } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { isSaved, refusalReason } from '@/common/script/request'
import { session } from '@/common/script/session'
import { useSubmit } from '@/common/script/submit'
import { confirmAndDelete, DELETE_LOCAL_COPY_QUESTION, notUploadedWarning } from '@/hazard/confirmAndDelete'
import { confirmEditing, deleteLocalCopyUnlessPending, deleteLocalPoint } from '@/hazard/deleteLocalRecords'
import { kindByNameOrSlope, type HazardKind } from '@/hazard/kinds'
import { findPendingUploadsByRecord, hasPendingUpload } from '@/hazard/offline/pendingUploads'
import { compareWithNewPoint, findNewPoint } from '@/hazard/offline/samePoint'
import { usePage } from '@/platform/pages'
import type { QueryInput, Row } from '@/platform/types'
import type { TableList } from '@/record/list/useList'

/** The actions for one point. `listed`: the point as the list shows it. */
interface PointActions {
  view(listed: Row): Promise<unknown>
  edit(listed: Row): Promise<unknown>
  remove(listed: Row): Promise<unknown>
}
/** What the actions need from the page with the list. */
interface PointList {
  list: TableList<Row, Row>
  openForm(kind: HazardKind, query: QueryInput): void
  /** Returns the names of the point's files that only the phone has. */
  unsentFilesOf(point: Row): string | undefined
}

const DELETED_FOR_ALL_WARNING = '服务器上的数据也会删除，别人也看不到了。'

/** Returns a function that returns the actions for the current session mode. */
export function usePointActions({ list, openForm, unsentFilesOf }: PointList): () => PointActions {
  const page = usePage()
  const { submit, open } = useSubmit()
  const runUnlessBusy = (action: () => unknown) => submit(action, '正在处理，请稍候')

  const openView = ({ DISASTERTYPE, SJLY, SJLYID, UNIFIEDCODE }: Row) =>
    page.push(kindByNameOrSlope(DISASTERTYPE).viewRoute, { sjly: SJLY, UNIFIEDCODE, origin: 'st', sjlyid: SJLYID })
  const openSurvey = ({ DISASTERTYPE, SJLYID, UNIFIEDCODE }: Row) =>
    openForm(kindByNameOrSlope(DISASTERTYPE), { sjly: '3', sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })

  // ---- points on the server
  async function readServerVersion({ UNIFIEDCODE }: Row): Promise<Row | undefined> {
    const reply = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(hazardToken(), UNIFIEDCODE)
    // If the user has continued offline meanwhile, the list shows the points on the phone. A late response must not
    // lead to a change on the server.
    const current = session.mode === 'online' ? reply?.Result?.resultdata : undefined
    if (!current) {
      // A successful response also has a message, such as 操作成功.
      const reason = isSaved(reply) ? '' : refusalReason(reply)
      page.toast(`没有取到该灾害点的信息，请重试。${reason}`, { at: 'bottom' })
    }
    return current
  }
  /** Runs an action with the server version: a colleague may have changed the point since the list was loaded. */
  async function withServerVersion(listed: Row, action: (current: Row) => unknown): Promise<void> {
    const current = await open(() => readServerVersion(listed), '加载中')
    if (current) await runUnlessBusy(() => action(current))
  }
  /** Like `withServerVersion`, but the action does not run if an approval forbids changes. */
  const withEditableVersion = (listed: Row, action: (current: Row) => unknown) =>
    withServerVersion(listed, (current) => {
      // Some servers return the status only in the list.
      const AUDITSTATUS = current.AUDITSTATUS ?? listed.AUDITSTATUS
      if (isEditable({ AUDITSTATUS })) return action(current)
      page.toast(NOT_EDITABLE_MESSAGE, { at: 'bottom' })
    })
  /**
   * Returns whether to edit the server version. If the phone has pending changes to the point, asks the user first,
   * because the form won't show these changes.
   */
  async function confirmServerVersion(point: Row): Promise<boolean> {
    const { DISASTERTYPE, UNIFIEDCODE } = point
    if (!(await hasPendingUpload(kindByNameOrSlope(DISASTERTYPE).localTable, UNIFIEDCODE))) return true
    if ((await compareWithNewPoint(point)) === 'other') return true
    const text = '手机上还有这个灾害点的内容没有上传，这里看不到。先上传再修改？'
    const answer = await page.dialog({ title: '提示', text, ok: '去上传', other: '直接修改', cancel: false })
    if (answer === 'ok') page.push('pages/user/offlineData/offlineData')
    return answer === 'other'
  }
  async function deleteFromServer(point: Row) {
    const reply = await hazardBasicInfoApi.DeleteEntity(hazardToken(), point.UNIFIEDCODE)
    // Not awaited: the user does not have to wait until the local copy is deleted.
    if (isSaved(reply)) void deleteLocalCopyUnlessPending(point)
    return reply
  }
  const onServer: PointActions = {
    view: (listed) => withServerVersion(listed, openView),
    edit: (listed) =>
      withEditableVersion(listed, async (current) => {
        if (await confirmServerVersion(current)) openSurvey(current)
      }),
    remove: (listed) =>
      withEditableVersion(listed, ({ DISASTERNAME }) => {
        // The question has to name the point that is deleted: by now, another point may have the code of the listed one.
        const point = { ...listed, DISASTERNAME }
        // Offline, the same button deletes only the copy on the phone.
        return confirmAndDelete(list, page, point, () => deleteFromServer(listed), DELETED_FOR_ALL_WARNING)
      }),
  }

  // ---- points on the phone
  async function confirmAndDeleteFromPhone(point: Row) {
    const pendingUploads = await findPendingUploadsByRecord()
    // Also warn if the phone database can't be read: the point may have a pending upload.
    const pending = pendingUploads ? pendingUploads.get(point.UNIFIEDCODE) : {}
    const warning = notUploadedWarning(pending, unsentFilesOf(point))
    // The server does not have a new point, so its deletion is final.
    const mayBeNew = !pendingUploads || (pending && (await findNewPoint(point.UNIFIEDCODE)))
    const question = mayBeNew ? undefined : DELETE_LOCAL_COPY_QUESTION
    const deletePoint = async () => ({ Success: await deleteLocalPoint(point) })
    await confirmAndDelete(list, page, point, deletePoint, warning, question)
  }
  const onPhone: PointActions = {
    view: (point) => runUnlessBusy(() => openView(point)),
    edit: (point) =>
      runUnlessBusy(async () => {
        if (await confirmEditing(page, point)) openSurvey(point)
      }),
    remove: (point) => runUnlessBusy(() => confirmAndDeleteFromPhone(point)),
  }

  return () => (session.mode === 'online' ? onServer : onPhone)
}
