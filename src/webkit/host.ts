/* Functions that connect the web components with the app around their web page. */
import { storage } from '@/platform/storage'
import type { BridgeFrame, FrameBridge, HttpRequest } from '@/platform/types'
import { http } from '@/platform/http'
import { getStorage } from '@/map/web/common'
import { mapSettings, pageAddress } from '@/map/web/settings'

export const host = (): FrameBridge => (window.frameElement as BridgeFrame).bridge!
export const showToast = (text: string) => host().messages.toast(text)

/** Six-digit code of the user's division. */
export const userCode = (): string => String(storage.get('userInfo')?.xzqhcode ?? '')

/** Imitates the only cookie that the components read: the leading digits of the user's division. */
export const getCookie = (name: string): string => (name === 'userDistrictcode' ? userCode().replace(/(00)+$/, '') : '')

/** Addresses on the hazard server and the region server. */
export const hazardUrl = (path: string) => mapSettings.domain + mapSettings.port3 + path
export const regionUrl = (path: string) => (mapSettings.domainSSO || mapSettings.domain) + mapSettings.port47 + path

/** Sends a request with the user's token. Returns the response body, or `undefined` after a failure. */
export async function sendRequest(request: HttpRequest): Promise<unknown> {
  const header = { Authorization: getStorage('MD5Token') ?? '', ...request.header }
  const reply = await http.request({ ...request, header })
  return reply && reply.statusCode >= 200 && reply.statusCode < 300 ? reply.data : undefined
}

/** Opens another local web page over this one. `page` is relative, as in any local web page. */
export function jumptoWin(title: string, page: string, value: object = {}) {
  if (page) host().open(pageAddress(page), title, value)
  else void host().messages.dialog({ title: '提示', text: '没有页面跳转地址', cancel: false })
}
