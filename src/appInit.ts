import { bus } from './platform/bus'
import { apiRequest } from './common/script/request'
import { routeGuard } from './common/script/routeGuard'
import { versionManager } from './common/script/version-manager'

/** Sets up the services that every page needs. Runs once, before the first page exists. */
export function appInit(): void {
  apiRequest.initRequest()
  routeGuard.initRoute()
  versionManager.initVersion()
  // The messaging service is connected only while the session is online.
  bus.on('onlineSessionStarted', () => void import('./common/script/Im').then((im) => im.default()))
  bus.on('onlineSessionEnded', () => void import('./common/script/Im').then((im) => im.endMessaging()))
}
