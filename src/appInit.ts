import { apiRequest } from './common/script/request'
import { versionManager } from './common/script/version-manager'

/** Runs once, before the first page exists. */
export function appInit(): void {
  apiRequest.initRequest()
  versionManager.initVersion()
}
