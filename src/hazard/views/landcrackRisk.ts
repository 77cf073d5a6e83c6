import { fxdcApi } from '@/common/hazard/fxdcApi'
import { plain, text } from '@/record/view/table'
import { code, type RiskView } from '../view/risk'
import { closing, slide } from '../view/riskRows'

export const landcrackRisk: RiskView = {
  read: fxdcApi.GetLandCrackFormRisk,
  onlySuccess: true,
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('调查编号', 'UNIFIEDCODE'),
        plain('地裂缝名称', 'DISASTERUNITNAME'),
        plain('野外编号', 'OUTDOORCODE'),
        text('地理位置', '{LOCATION}[{VILLAGE}村][{TEAM}组]'),
        plain('经度', 'YSJD'),
        plain('纬度', 'YSWD'),
        plain('X', 'X'),
        plain('Y', 'Y'),
        code('地裂缝类型', 'LANDCRACKTYPE', 'DLFLX'),
        code('岩土体类型', 'LITHOLOGY', 'YTTLX'),
        code('发展变化', 'DEVELOPMENT', 'FZBH'),
        code('地裂缝扩展方式', 'EXPANSIONMODE', 'DLFKZFS'),
        plain('发生时间', 'OCCURTIME'),
        ...slide,
        ...closing,
      ],
    },
    { title: '媒体信息', rows: 'media' },
  ],
}
