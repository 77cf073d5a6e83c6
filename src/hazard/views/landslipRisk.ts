/*
 * Describes the risk survey of a landslide as data: the server call, and rows of which two depend
 * on the type of the slope. SLOPEARCHTYPE decides whether the soil or the rock subtype is shown.
 */
import { fxdcApi } from '@/common/hazard/fxdcApi'
import { ifCodeIs, plain, when } from '@/record/view/table'
import { codeRow, type RiskViewTable } from '../view/riskView'
import { lastSlideAndFissureRows, slideAndFissureRows } from '../view/riskRows'

/**
 * The conditions on SLOPEARCHTYPE are exact opposites, so one subtype row applies at a time: A
 * selects SLOPEARCHTYPEA, and another code, or none, selects SLOPEARCHTYPEB. Change both together.
 * The treatment rows sit between the two shared lists, so the order of the spreads sets the order
 * on the page.
 */
export const landslipRiskView: RiskViewTable = {
  read: fxdcApi.GetLandSlipFormRisk,
  onlySuccess: true,
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('调查编号', 'UNIFIEDCODE'),
        plain('滑坡名称', 'DISASTERUNITNAME'),
        plain('野外编号', 'OUTDOORCODE'),
        plain('地理位置', 'LOCATION'),
        plain('经度', 'YSJD'),
        plain('纬度', 'YSWD'),
        plain('X', 'X'),
        plain('Y', 'Y'),
        codeRow('滑体类型', 'LANDSLIPKIND', 'AvalanHT'),
        codeRow('斜坡结构类型', 'SLOPEARCHTYPE', 'XPJGLX'),
        codeRow('土质斜坡', 'SLOPEARCHTYPEA', 'BTTZXP', ifCodeIs('SLOPEARCHTYPE', 'A')),
        codeRow(
          '岩质斜坡',
          'SLOPEARCHTYPEB',
          'BTYZXP',
          when('SLOPEARCHTYPE', (type) => type !== 'A'),
        ),
        plain('地层岩性', 'LITHOLOGY'),
        codeRow('（潜在）滑面类型', 'LANDSLIPFACETYPE', 'SLIDINGSURFACETYPE'),
        codeRow('宏观稳定性', 'STABILITY', 'DANGERROCKSTABLESTATUSBT'),
        ...slideAndFissureRows,
        codeRow('防治措施', 'ISFZJY', 'EXPCONTSOILNEWFRAC'),
        codeRow('防治类型', 'TREATMENTSTYPE', 'FANGZHITYPE'),
        codeRow('防治措施建议', 'TREATMENTSUGGESTION', 'LANDSLIPFADVISE'),
        ...lastSlideAndFissureRows,
      ],
    },
    { title: '媒体信息', rows: 'media' },
  ],
}
