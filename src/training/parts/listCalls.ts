import { mainHome } from '@/common/script/mainHome'
import type { ApiResult, ListResult, TrainingPage } from '@/common/types'
import { getOpenPages } from '@/platform/pages'
import { outcomeOf, refusedOutcome, type Outcome } from '@/record/form/store'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'

/**
 * Waits for a call that reads a page of a list. Returns that page, or the server's reason for a refusal. `undefined`:
 * no response.
 */
export async function awaitListPage<T>(
  call: Promise<ApiResult<TrainingPage<T>> | undefined>,
): Promise<ListResult<T> | undefined> {
  const body = await call
  if (body?.success) return { rows: body.data?.records ?? [], total: body.data?.total ?? 0 }
  return body && { refused: body.msg ?? '' }
}

/** Reads all pages of a list. `undefined`: a page could not be read. */
export async function readAllPages<T>(
  read: (page: number, size: number) => Promise<ListResult<T> | undefined>,
): Promise<T[] | undefined> {
  const rows: T[] = []
  for (let page = 1; ; page++) {
    const result = await read(page, 100)
    if (!result || result.refused !== undefined) return undefined
    rows.push(...(result.rows ?? []))
    if (!result.rows?.length || rows.length >= Number(result.total)) return rows
  }
}

/**
 * Reads one page of notices, also for users who are not signed in. The call uses the client credential from the
 * settings.
 */
export async function readNotices(page: number, size: number) {
  await settingsReady()
  return awaitListPage(mainHome.getNotice(systemConfig.gdToken, page, size))
}

/** Reloads the lists of all open pages, after a change that they may show. */
export const refreshListsOfOpenPages = () => getOpenPages().forEach((page) => page.api.refreshCaseList?.())

/** Converts the training back-end's response to a save to the outcome that a form expects. */
export const outcomeFromTrainingReply = (reply: ApiResult | undefined): Outcome =>
  reply && !reply.success ? refusedOutcome(reply.msg) : outcomeOf(reply)
