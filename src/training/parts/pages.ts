import { mainHome } from '@/common/script/mainHome'
import type { ApiResult, Listed, TrainingPage } from '@/common/types'
import { openPages } from '@/platform/pages'
import { answered, refused, type Outcome } from '@/record/form/store'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'

/** One page for a list. Nothing: no answer. */
export async function pagedRows<T>(
  reply: Promise<ApiResult<TrainingPage<T>> | undefined>,
): Promise<Listed<T> | undefined> {
  const body = await reply
  if (body?.success) return { rows: body.data?.records ?? [], total: body.data?.total ?? 0 }
  return body && { refused: body.msg ?? '' }
}

/** Every row of a list that comes in pages. Nothing: one of them did not come. */
export async function everyRow<T>(
  ask: (page: number, size: number) => Promise<Listed<T> | undefined>,
): Promise<T[] | undefined> {
  const rows: T[] = []
  for (let page = 1; ; page++) {
    const found = await ask(page, 100)
    if (!found || found.refused !== undefined) return undefined
    rows.push(...(found.rows ?? []))
    if (!found.rows?.length || rows.length >= Number(found.total)) return rows
  }
}

/** Notices are read with the client credential, which comes with the settings. */
export async function noticePage(page: number, size: number) {
  await settingsReady()
  return pagedRows(mainHome.getNotice(systemConfig.gdToken, page, size))
}

/** After a change that pages further down show as well: each reads again what it lists. */
export const refreshLists = () => openPages().forEach((page) => page.api.refreshCaseList?.())

/** What the answer to something sent once means. */
export const taken = (reply: ApiResult | undefined): Outcome =>
  reply && !reply.success ? refused(reply.msg) : answered(reply)
