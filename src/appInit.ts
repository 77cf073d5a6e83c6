import { namePlace } from './common/script/places'
import { apiRequest } from './common/script/request'
import { routeGuard } from './common/script/routeGuard'
import { versionManager } from './common/script/version-manager'
import { useAddressService } from './platform/device'

/** Runs once, before the first page exists. */
export function appInit(): void {
  apiRequest.initRequest()
  useAddressService(namePlace)
  routeGuard.initRoute()
  versionManager.initVersion()
}
