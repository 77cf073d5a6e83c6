/* Entries of the hub: tiles and rows that open pages of the hazard side. */
import type { RouteWithAnyQuery, Route } from '@/platform/types'

export interface Tile {
  /** Text below the tile. The user's menu contains the same text for this entry. */
  title: string
  imgSrc: string
  url: Route
}
const tile = (title: string, picture: string, url: Route): Tile => ({
  title,
  imgSrc: `static/img/${picture}.png`,
  url,
})

/** All tiles. Online, the user's menu decides which of them the hub shows. */
export const applicList: Tile[] = [
  tile('灾情上报', 'yy_zaiqing', 'pages/application/disasterreport/disasterreport'),
  tile('两卡一表', 'yy_qunfang', 'pages/application/qcqf/qcqfList'),
  tile('值班表', 'zbb', 'pages/application/dutylog/dutyTable'),
  tile('值班日志', 'yy_zhiban', 'pages/application/dutylog/dutylogList'),
  tile('通讯录', 'yy_tongxunlu', 'pages/application/addressbook/addressbook'),
  tile('群测群防巡查', 'yy_jiance', 'pages/application/monitorinfo/monitorinfolist'),
  tile('签到', 'yy_paiban', 'pages/application/daka/daka'),
  tile('地灾数据采集', 'zddc', 'pages/application/dataCollection/selectXM'),
  tile('审批', 'yy_yujing', 'pages/application/AuditList/AuditList'),
  tile('核查', 'yy_liuyan', 'pages/application/onCheck/onCheck'),
  tile('巡排查', 'xpc', 'pages/application/Screen/WorkList/WorkList'),
  tile('技术会商', 'yy_zhishi', 'pages/application/consultation/consultationList'),
  tile('下载', 'download', 'pages/application/downLoad/downLoad'),
]
/** The tiles that the hub shows offline. */
export const menuOff: Tile[] = [
  tile('地灾数据采集', 'zddc', 'pages/application/dataCollection/selectXM'),
  tile('巡排查', 'xpc', 'pages/application/Screen/Screen'),
  tile('核查', 'yy_liuyan', 'pages/application/onCheck/onCheck'),
]

/** Returns the tiles for the entries of a menu, in the same order. Ignores entries that have no tile. */
export const tilesForMenu = (menu: { F_FullName: string }[]): Tile[] =>
  menu.flatMap(({ F_FullName }) => applicList.filter(({ title }) => title === F_FullName))

/** A page without a tile, which the hub lists as a row below the tiles. */
export interface HubRow {
  title: string
  route: RouteWithAnyQuery
  /** Titles of tiles. The row is visible only to users who have at least one of these tiles. */
  needsTile?: string[]
  /** Whether the hub also shows this row offline. */
  offline?: true
  /** Number that the row shows: open items of the user's to-do list, or pending uploads. */
  badge?: 'open' | 'waiting'
}
const REVIEW = ['审批', '核查', '巡排查']
export const hubRows: HubRow[] = [
  { title: '我的待办', route: 'pages/user/myTodo/myTodo', needsTile: REVIEW, badge: 'open' },
  { title: '已处理', route: 'pages/user/processed/processed', needsTile: REVIEW },
  { title: '灾害地图', route: 'pages/application/hazardMap/hazardMap' },
  { title: '监测地图', route: 'pages/mapview/mapview' },
  { title: '预报预警', route: 'pages/application/forecastwarning/forecastwarninglist' },
  { title: '防灾知识', route: 'pages/application/fzknowledge/fzknowledgelist' },
  { title: '协管协防留言板', route: 'pages/application/messageBoard/messageBoardList' },
  { title: '信息发布', route: 'pages/application/noticemessage/noticemessagelist' },
  { title: '信息公开', route: 'pages/application/infoDisclosure/infoDisclosure' },
  { title: '离线数据', route: 'pages/user/offlineData/offlineData', offline: true, badge: 'waiting' },
]
export const visibleHubRows = (tiles: Tile[], online: boolean): HubRow[] =>
  hubRows.filter(
    ({ needsTile, offline }) =>
      (online || offline) && (!needsTile || tiles.some(({ title }) => needsTile.includes(title))),
  )
