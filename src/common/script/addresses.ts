import type { ApiResult } from '@/common/types'
import type { PositionFix } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { responseBody, endpoint } from './request'

/**
 * Finds the postal address of a position. The result is a list of address parts, each with its name. The call sends no
 * credentials, because the service may belong to a third party.
 */
export const findAddress = endpoint<[at: { longitude: number; latitude: number }], PositionFix['address']>({
  method: 'GET',
  path: () => systemConfig.addressService,
  data: (at) => at,
  credentials: () => undefined,
  reply: (r) => {
    const named = responseBody<ApiResult<PositionFix['address']>>(r)
    return named?.success ? named.data : undefined
  },
})

const HIDDEN_PARTS = ['country', 'cityCode']

/** Returns the address as one text; '' if it is unknown. */
export const addressText = (address: PositionFix['address']): string =>
  (address ?? [])
    .filter(([part]) => !HIDDEN_PARTS.includes(part))
    .map(([, text]) => text)
    .join('')

/** Returns the address as one text, or the coordinates if the address is unknown. */
export const addressOrCoordinates = ({ address, longitude, latitude }: PositionFix): string =>
  addressText(address) || `${longitude.toFixed(6)},${latitude.toFixed(6)}`
