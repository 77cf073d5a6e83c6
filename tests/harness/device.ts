/* Exposes the device services to the browser tests. */
import { namePlace } from '@/common/script/places'
import { apiRequest } from '@/common/script/request'
import { device, useAddressService } from '@/platform/device'

document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
apiRequest.initRequest()
useAddressService(namePlace)
Object.assign(window, { device })
