import type { ApiResult } from '@/common/types'
import type { Fix } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { body, endpoint } from './request'

/** Named parts of a position's address. The service may be an outside one: it gets no credentials. */
export const namePlace = endpoint<[at: { longitude: number; latitude: number }], Fix['address']>({
  method: 'GET',
  path: () => systemConfig.addressService,
  data: (at) => at,
  as: () => undefined,
  reply: (r) => {
    const named = body<ApiResult<Fix['address']>>(r)
    return named?.success ? named.data : undefined
  },
})

/** Parts of an address that nobody writes on a letter. */
const UNWRITTEN = ['country', 'cityCode']

/** The address as one text; '' where it is not known. */
export const addressText = (address: Fix['address']): string =>
  (address ?? [])
    .filter(([part]) => !UNWRITTEN.includes(part))
    .map(([, text]) => text)
    .join('')

/** The same, with the degrees where the address is not known. */
export const placeText = ({ address, longitude, latitude }: Fix): string =>
  addressText(address) || `${longitude.toFixed(6)},${latitude.toFixed(6)}`
