import { apiRequest } from './common/script/request'
import { routeGuard } from './common/script/routeGuard'
import { versionManager } from './common/script/version-manager'

/** Runs once, before the first page exists. */
export function appInit(): void {
  apiRequest.initRequest()
  routeGuard.initRoute()
  versionManager.initVersion()
}
