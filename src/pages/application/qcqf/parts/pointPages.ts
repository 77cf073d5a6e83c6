/* The documents and lists of a hazard point that its page offers to open. */
import type { Route } from '@/platform/types'

export interface PointPage {
  title: string
  icon: string
  route: Route
}
const documents = 'pages/application/disasterreport/disasterdetailtabs'
const own = 'pages/application/qcqf/qcqfdetail'
const paper = (title: string, icon: string, route: Route): PointPage => ({
  title,
  icon: `/static/img/${icon}.png`,
  route,
})

export const pointPages: readonly PointPage[] = [
  paper('防灾预案表', 'yufang', `${documents}/preventionplan`),
  paper('工作明白卡', 'mingbaika', `${documents}/mbworkcard`),
  paper('避灾明白卡', 'bizaika', `${documents}/bzmblist`),
  paper('搬迁避让', 'banqian', `${documents}/moveavoid`),
  paper('搬迁避让列表', 'banqian', `${documents}/moveavoidlist`),
  paper('治理工程', 'zhili', `${documents}/manageproject`),
  paper('治理工程列表', 'zhili', `${documents}/manageprojectlist`),
  paper('群测群防装备', 'zhili', `${own}/qcqfequipment`),
  paper('地质灾害三查', 'zhili', `${own}/dzzhsc`),
  paper('应急演练', 'zhili', `${own}/yjyllist`),
  paper('应急避险', 'zhili', `${own}/yjhedging`),
]
