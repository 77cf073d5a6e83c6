/* Technical consultations, and the people who can be invited to them. */
import { consultationCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { AddressBookEntry } from '@/common/training/assumedTraining'
import { body200, endpoint } from '@/common/script/request'

export interface Consultation {
  /** '' until the server has given one. */
  YJHSID: string
  /** The group on the messaging service. */
  CHATID: string
  HSNAME: string
  HSTIME: string
  REMARKS: string
  /** 1: ended. */
  STATUS: number | string | null
  LONGITUDE: number | null
  LATITUDE: number | null
  DISASTERNAME: string
  DISTRICTCODE: string
  DISTRICTNAME: string
  LOCATION: string
  LEADINGFACTORS: string
}
export interface Person {
  /** Also the account on the messaging service. */
  F_UserId: string
  F_RealName: string
}
type Reply<T> = HazardResult<T> | undefined

export const hasEnded = ({ STATUS }: { STATUS?: unknown }): boolean => String(STATUS) === '1'

export class consultationApi extends consultationCalls {
  static getConsultation = endpoint<
    [page: number, rows: number, token: string, HSNAME: string],
    Reply<HazardPage<Consultation>>
  >({
    method: 'POST',
    path: '/api/YJHSApi/GetYJHSPageListJson',
    data: (page, rows, _, HSNAME) => ({
      page,
      rows,
      sidx: 'HSTIME',
      sord: 'desc',
      queryJson: JSON.stringify({ HSNAME }),
    }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })
  static GetListById = endpoint<[token: string, key: string], Reply<Consultation[]>>({
    method: 'GET',
    path: '/api/YJHSApi/GetListById',
    address: (_, key) => [['YJHSID', key]],
    as: (token) => ({ token }),
    reply: body200,
  })
  static SaveYJHSForm = endpoint<[token: string, record: Consultation, key: string], Reply<SaveResult>>({
    method: 'POST',
    path: '/api/YJHSApi/SaveYJHSForm',
    address: (_token, _record, key) => [['keyValue', key]],
    data: (_, record) => record,
    as: (token) => ({ token }),
    reply: body200,
  })
  /** Users of the hazard side by name. */
  static QueryUserInfoPaged = endpoint<
    [token: string, query: { PageSize: number; PageIndex: number; UserName: string }],
    Reply<HazardPage<AddressBookEntry>>
  >({
    method: 'POST',
    path: '/api/UserApi/QueryUserInfoPaged',
    data: (_, query) => query,
    as: (token) => ({ token }),
    reply: body200,
  })
}
