/* Technical consultations, and the people who can be invited to them. */
import { consultationCalls } from '@/common/uncalled/hazardCalls'
import type { HazardPage } from '@/common/types'
import type { AddressBookEntry } from '@/common/training/assumedTraining'
import { hazardGetCall, hazardPageCall, hazardPostCall } from './hazardCall'

export interface Consultation {
  /** Key of the consultation; '' if it is new. */
  YJHSID: string
  /** Key of the group chat on the messaging service. */
  CHATID: string
  HSNAME: string
  HSTIME: string
  REMARKS: string
  /** 1: the consultation has ended. */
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
  /** Key of the user. It is also the name of their account on the messaging service. */
  F_UserId: string
  F_RealName: string
}

export const hasConsultationEnded = ({ STATUS }: { STATUS?: unknown }): boolean => String(STATUS) === '1'

export class consultationApi extends consultationCalls {
  static getConsultation = hazardPageCall<[HSNAME: string], HazardPage<Consultation>>(
    'POST',
    '/api/YJHSApi/GetYJHSPageListJson',
    (HSNAME) => ({ sidx: 'HSTIME', sord: 'desc', queryJson: JSON.stringify({ HSNAME }) }),
  )
  static GetListById = hazardGetCall<[key: string], Consultation[]>('/api/YJHSApi/GetListById', (YJHSID) => ({
    YJHSID,
  }))
  static SaveYJHSForm = hazardPostCall<[record: Consultation, key: string]>(
    '/api/YJHSApi/SaveYJHSForm',
    (_, keyValue) => ({ keyValue }),
    (record) => record,
  )
  /** Finds users of the hazard side by name. */
  static QueryUserInfoPaged = hazardPostCall<
    [query: { PageSize: number; PageIndex: number; UserName: string }],
    HazardPage<AddressBookEntry>
  >(
    '/api/UserApi/QueryUserInfoPaged',
    () => ({}),
    (query) => query,
  )
}
