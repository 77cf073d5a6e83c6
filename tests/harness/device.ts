/* Exposes the device services to the browser tests. */
import { findAddress } from '@/common/script/addresses'
import { apiRequest } from '@/common/script/request'
import { device, setAddressService } from '@/platform/device'

document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
apiRequest.initRequest()
setAddressService(findAddress)
Object.assign(window, { device })
