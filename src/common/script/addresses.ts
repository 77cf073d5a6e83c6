import type { ApiResult } from '@/common/types'
import type { PositionFix } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { body, endpoint } from './request'

/**
 * Looks up the address of a position, as named parts. The call sends no credentials, because the service may belong to
 * a third party.
 */
export const findAddress = endpoint<[at: { longitude: number; latitude: number }], PositionFix['address']>({
  method: 'GET',
  path: () => systemConfig.addressService,
  data: (at) => at,
  as: () => undefined,
  reply: (r) => {
    const named = body<ApiResult<PositionFix['address']>>(r)
    return named?.success ? named.data : undefined
  },
})

/** Parts of an address that are not shown. */
const HIDDEN_PARTS = ['country', 'cityCode']

/** The address as one text; '' if it is unknown. */
export const addressText = (address: PositionFix['address']): string =>
  (address ?? [])
    .filter(([part]) => !HIDDEN_PARTS.includes(part))
    .map(([, text]) => text)
    .join('')

/** The address as one text, or the coordinates if it is unknown. */
export const addressOrCoordinates = ({ address, longitude, latitude }: PositionFix): string =>
  addressText(address) || `${longitude.toFixed(6)},${latitude.toFixed(6)}`
