import type { AddressBookEntry } from '@/common/script/assumedTraining'
import { body200, endpoint } from '@/common/script/request'
import type { HazardPage, HazardResult } from '@/common/types'

/** Users of the hazard side by name, a page at a time. */
export const findPeople = endpoint<
  [token: string, query: { PageSize: number; PageIndex: number; UserName: string }],
  HazardResult<HazardPage<AddressBookEntry>> | undefined
>({
  method: 'POST',
  path: '/api/UserApi/QueryUserInfoPaged',
  data: (_token, query) => query,
  as: (token) => ({ token }),
  reply: body200,
})
