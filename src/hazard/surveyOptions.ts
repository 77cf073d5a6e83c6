/* Options that the survey forms of several hazard kinds share, and for which the server has no dictionary. */
import { toOptionsCodedFromZero, toOptionsWithLetterCodes } from '@/core/options'

export const projectionZones = toOptionsCodedFromZero('3度分带 6度分带')
export const coordinateSystems = toOptionsCodedFromZero('北京54坐标系 西安80坐标系')
/** Slopes and ground fissures use letters as the codes of these options. */
export const projectionZonesWithLetterCodes = toOptionsWithLetterCodes('3度分带 6度分带')
export const coordinateSystemsWithLetterCodes = toOptionsWithLetterCodes('北京54坐标系 西安80坐标系')

export const landforms = toOptionsWithLetterCodes('陡崖 陡坡 缓坡 平台 陡岩')
export const groundwater = toOptionsWithLetterCodes('孔隙水 裂隙水 岩溶水 潜水')
export const riversides = toOptionsWithLetterCodes('左岸 右岸 凹岸 凸岸')
export const landUse = toOptionsWithLetterCodes('旱地 草地 水田 灌木 森林 裸露 建筑')
export const groundwaterSources = toOptionsWithLetterCodes('降雨 地表水 融雪 人工')
export const triggers = toOptionsWithLetterCodes(
  '降雨 地震 人工加载 开挖坡脚 坡脚冲刷 坡脚浸润 坡体切割 风化 卸荷 动水压力 爆破振动',
)
/** Objects that a hazard harms or threatens. */
export const threatenedObjects = toOptionsWithLetterCodes(
  '县城 村镇 居民点 学校 矿山 工厂 水库 电站 农田 饮灌渠道 森林 公路 大江大河 铁路 输电线路 通讯设施 国防设施 其他',
)
export const monitoring = toOptionsWithLetterCodes('定期目视巡查 安装简易监测设施 地面位移监测 深部位移监测')
export const massMonitoring = toOptionsWithLetterCodes(
  '村级监测预警 乡级监测预警 县级监测预警 市级监测预警 省级监测预警 国家级监测预警 交通级监测预警',
)
export const professionalMonitoring = toOptionsWithLetterCodes('县级监测预警 市级监测预警 省级监测预警 国家级监测预警')
export const relocationMeasures = toOptionsWithLetterCodes('部分搬迁避让 整村搬迁避让')
export const engineeringMeasures = toOptionsWithLetterCodes(
  '裂缝填埋 地表排水 地下排水 削方减载 坡面防护 反压坡脚 支挡 锚固 灌浆 植树种草 坡改梯 水改旱 减少震动 生物工程',
)
