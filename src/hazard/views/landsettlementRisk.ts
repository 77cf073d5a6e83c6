/*
 * Describes the risk survey of land subsidence as data: the server call that reads the record, and
 * the sections that show it. Rows made with `codeRow` name a list of codes after the field, while
 * `plain` rows need only the label and the field.
 */
import { fxdcApi } from '@/common/hazard/fxdcApi'
import { plain } from '@/record/view/table'
import { codeRow, type RiskViewTable } from '../view/riskView'
import { exposureRows } from '../view/riskRows'

/**
 * The third argument of `codeRow` is the name of a code list, not of a field, even where the two
 * look alike: DISASTERLEVEL is both in its row. ISRSPNT is a field in the 不详 row, but the code
 * list of the four rows from 遥感解译点 to 防灾预案/群测群防点. Unlike the fissure and landslip views, this one
 * doesn't set `onlySuccess`, and it takes its shared rows from `exposureRows`.
 */
export const landsettlementRiskView: RiskViewTable = {
  read: fxdcApi.GetLANDSETTLEMENTRisk,
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('调查编号', 'UNIFIEDCODE'),
        plain('名称', 'DISASTERUNITNAME'),
        plain('野外编号', 'OUTDOORCODE'),
        plain('地理位置', 'LOCATION'),
        plain('乡', 'TOWN'),
        plain('村', 'VILLAGE'),
        plain('组', 'TEAM'),
        plain('经度', 'YSJD'),
        plain('纬度', 'YSWD'),
        plain('X', 'X'),
        plain('Y', 'Y'),
        codeRow('沉降类型', 'SETTLEMENTKIND', 'DMCJLX'),
        plain('发生时间', 'OCCURTIME'),
        plain('不详', 'ISRSPNT'),
        plain('引发沉降原因', 'SETTLEMENTCAUSE'),
        plain('变化规律', 'CHANGERULE'),
        plain('沉降现状', 'SETTLEMENTSTATUS'),
        plain('发展趋势', 'DEVTREND'),
        plain('死亡人数（人）', 'DEATHSPEOPLE'),
        plain('威胁人数（人）', 'THREATENPEOPLE'),
        plain('直接损失（万元）', 'DIRECTLOSS'),
        plain('威胁财产（万元）', 'THREATENASSETS'),
        codeRow('灾情等级', 'DISASTERLEVEL', 'DISASTERLEVEL'),
        codeRow('险情等级', 'DANGERLEVEL', 'DANGERLEVEL'),
      ],
    },
    {
      title: '沉降规模',
      rows: [
        plain('沉降区面积（km2）', 'SETTLEMENTAREA'),
        plain('累计沉降量（mm）', 'CUMULATIVEHIGH'),
        plain('近3年内平均沉降量（mm）', 'AVGHIGHIN3Y'),
        codeRow('规模等级', 'SCALELEVEL', 'GMLEVEL'),
        plain('地形地貌', 'TOPOGRAPHY'),
        plain('地质构造及活动情况', 'GEOLOGICALMOVEMENT'),
      ],
    },
    {
      title: '第四系覆盖层',
      rows: [
        plain('岩性', 'LITHOLOGY'),
        plain('厚度（m）', 'THICKNESS'),
        plain('结构', 'STRUCTURE'),
        plain('空间变化规律', 'SPACECHANGERULE'),
        plain('主要沉降层位', 'SETTLEMENTLAYPOSITION'),
        plain('水文地质特征', 'HYDROGEOLOGICAL'),
      ],
    },
    {
      title: '承灾体调查',
      rows: [
        ...exposureRows,
        codeRow('风险定性评判', 'RISKEVALUATION', 'FXDXPG'),
        plain('主要危害及造成损失', 'HAZARDLOSS'),
        plain('治理措施及效果', 'MEASURES'),
        codeRow('遥感解译点', 'ISYGJY', 'ISRSPNT'),
        codeRow('勘察点', 'ISSURVEY', 'ISRSPNT'),
        codeRow('测绘点', 'ISMAPPING', 'ISRSPNT'),
        codeRow('防灾预案/群测群防点', 'ISQCQF', 'ISRSPNT'),
      ],
    },
    { title: '媒体信息', rows: 'media' },
  ],
}
