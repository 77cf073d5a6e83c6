/* What the components reach of the app around their web page. */
import { storage } from '@/platform/storage'
import type { BridgeFrame, FrameBridge, HttpRequest } from '@/platform/types'
import { http } from '@/platform/http'
import { getStorage } from '@/map/web/common'
import { mapSettings, pageAddress } from '@/map/web/settings'

export const host = (): FrameBridge => (window.frameElement as BridgeFrame).bridge!
export const notice = (text: string) => host().messages.toast(text)

/** The division code of the signed-in person, six digits. */
export const userCode = (): string => String(storage.get('userInfo')?.xzqhcode ?? '')

/** The only cookie that a component asks for holds the leading digits of the person's division. */
export const getCookie = (name: string): string => (name === 'userDistrictcode' ? userCode().replace(/(00)+$/, '') : '')

/** Servers of the web pages besides the one of the maps. */
export const hazardUrl = (path: string) => mapSettings.domain + mapSettings.port3 + path
export const regionUrl = (path: string) => (mapSettings.domainSSO || mapSettings.domain) + mapSettings.port47 + path

/** A call as the signed-in person; the body of a good answer, or undefined. */
export async function ask(request: HttpRequest): Promise<unknown> {
  const header = { Authorization: getStorage('MD5Token') ?? '', ...request.header }
  const reply = await http.request({ ...request, header })
  return reply && reply.statusCode >= 200 && reply.statusCode < 300 ? reply.data : undefined
}

/** Opens another of the local web pages over this one, named as from any of them. */
export function jumptoWin(title: string, page: string, value: object = {}) {
  if (page) host().open(pageAddress(page), title, value)
  else void host().messages.dialog({ title: '提示', text: '没有页面跳转地址', cancel: false })
}
