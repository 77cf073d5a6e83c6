import { guardedRoutes } from '@/common/uncalled/guardedRoutes'
import { pages, routeOf } from '@/platform/pages'
import { routePermission } from '@/static/config/routePermission'

export class routeGuard extends guardedRoutes {
  static navigateToLogin(): void {
    pages.relaunch(routeOf(routePermission.loginPage))
  }
}
