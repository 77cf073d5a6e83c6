/* Functions with which the components of the web pages call the app around their page, and the servers. */
import { storage } from '@/platform/storage'
import type { FrameWithBridge, FrameBridge, HttpRequest } from '@/platform/types'
import { http } from '@/platform/http'
import { getStorage } from '@/map/web/common'
import { mapSettings, toWebFileUrl } from '@/map/web/settings'

export const getAppBridge = (): FrameBridge => (window.frameElement as FrameWithBridge).bridge!
export const showToast = (text: string) => getAppBridge().messages.toast(text)

/** Returns the six-digit code of the user's administrative division. */
export const userCode = (): string => String(storage.get('userInfo')?.xzqhcode ?? '')

/**
 * Returns the cookie `userDistrictcode`: the code of the user's administrative division without the zeros at its end.
 * The app has no real cookies, so any other name returns ''.
 */
export const getCookie = (name: string): string => (name === 'userDistrictcode' ? userCode().replace(/(00)+$/, '') : '')

/** Returns the full URL of a path on the hazard server. `toRegionUrl` does the same for the region server. */
export const toHazardUrl = (path: string) => mapSettings.domain + mapSettings.port3 + path
export const toRegionUrl = (path: string) => (mapSettings.domainSSO || mapSettings.domain) + mapSettings.port47 + path

/** Sends a request with the user's token. Returns the response body, or `undefined` after a failure. */
export async function sendRequest(request: HttpRequest): Promise<unknown> {
  const header = { Authorization: getStorage('MD5Token') ?? '', ...request.header }
  const reply = await http.request({ ...request, header })
  return reply && reply.statusCode >= 200 && reply.statusCode < 300 ? reply.data : undefined
}

/** Opens another local web page over the current page. `page` is its path relative to `hybrid/html/views/page/`. */
export function jumptoWin(title: string, page: string, value: object = {}) {
  if (page) getAppBridge().open(toWebFileUrl(page), title, value)
  else void getAppBridge().messages.dialog({ title: '提示', text: '没有页面跳转地址', cancel: false })
}
