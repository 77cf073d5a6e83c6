/*
 * Describes the risk survey of a ground fissure as data: `read` holds the server call, and the
 * sections list the rows to fill from its reply.
 */
import { fxdcApi } from '@/common/hazard/fxdcApi'
import { plain, text } from '@/record/view/table'
import { codeRow, type RiskViewTable } from '../view/riskView'
import { lastSlideAndFissureRows, slideAndFissureRows } from '../view/riskRows'

/**
 * One `text` row combines LOCATION, VILLAGE and TEAM. The two shared row lists follow each other
 * directly here, whereas the landslip view puts its treatment rows between them.
 */
export const landcrackRiskView: RiskViewTable = {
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
        codeRow('地裂缝类型', 'LANDCRACKTYPE', 'DLFLX'),
        codeRow('岩土体类型', 'LITHOLOGY', 'YTTLX'),
        codeRow('发展变化', 'DEVELOPMENT', 'FZBH'),
        codeRow('地裂缝扩展方式', 'EXPANSIONMODE', 'DLFKZFS'),
        plain('发生时间', 'OCCURTIME'),
        ...slideAndFissureRows,
        ...lastSlideAndFissureRows,
      ],
    },
    { title: '媒体信息', rows: 'media' },
  ],
}
