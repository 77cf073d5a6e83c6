import { bus } from './platform/bus'
import { apiRequest } from './common/script/request'
import { routeGuard } from './common/script/routeGuard'
import { versionManager } from './common/script/version-manager'

/** Sets up the services that every page needs. Runs once, before the first page exists. */
export function appInit(): void {
  apiRequest.initRequest()
  routeGuard.initRoute()
  versionManager.initVersion()
  // The session with the messaging service starts and ends together with the user's session.
  bus.on('sessionOpen', () => void import('./common/script/Im').then((im) => im.default()))
  bus.on('sessionClosed', () => void import('./common/script/Im').then((im) => im.end()))
}
