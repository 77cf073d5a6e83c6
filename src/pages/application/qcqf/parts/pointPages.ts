/* The documents and lists of a hazard point that the user can open from the page of the point. */
import type { Route } from '@/platform/types'

export interface PointPage {
  title: string
  icon: string
  route: Route
}
/**
 * Neither folder ends in a slash; the entries below add it before the page name.
 */
const documents = 'pages/application/disasterreport/disasterdetailtabs'
const pointLists = 'pages/application/qcqf/qcqfdetail'
/**
 * Takes the icon as a bare file name: 'yufang' becomes /static/img/yufang.png. The route is passed
 * on unchanged.
 */
const pointPage = (title: string, icon: string, route: Route): PointPage => ({
  title,
  icon: `/static/img/${icon}.png`,
  route,
})

/**
 * Entries may share an icon: six of them use zhili. Only the route tells all entries apart, so use
 * that where a unique key is needed.
 */
export const pointPages: readonly PointPage[] = [
  pointPage('防灾预案表', 'yufang', `${documents}/preventionplan`),
  pointPage('工作明白卡', 'mingbaika', `${documents}/mbworkcard`),
  pointPage('避灾明白卡', 'bizaika', `${documents}/bzmblist`),
  pointPage('搬迁避让', 'banqian', `${documents}/moveavoid`),
  pointPage('搬迁避让列表', 'banqian', `${documents}/moveavoidlist`),
  pointPage('治理工程', 'zhili', `${documents}/manageproject`),
  pointPage('治理工程列表', 'zhili', `${documents}/manageprojectlist`),
  pointPage('群测群防装备', 'zhili', `${pointLists}/qcqfequipment`),
  pointPage('地质灾害三查', 'zhili', `${pointLists}/dzzhsc`),
  pointPage('应急演练', 'zhili', `${pointLists}/yjyllist`),
  pointPage('应急避险', 'zhili', `${pointLists}/yjhedging`),
]
