/* Views of points that were written off (核销). Each type of reason for a write-off has its own view. */
import { dcxmBasicInfoApi } from '@/common/hazard/dcxmBasicInfoApi'
import { zhRelationApi } from '@/common/hazard/zhRelationApi'
import { combineStores, type RecordStore } from '@/record/store'
import { dateRow, heading, plain, type ViewItem, type ViewTable } from '@/record/view/table'
import { recordStoreByKey } from '../recordByKey'
import { codeRow } from '../view/riskView'

/** `prefix`: comes before the field names in a view that combines several records (see `combineStores`). */
const worksRows = (prefix: string): ViewItem[] => [
  heading('完成工程治理'),
  plain('防治工程等级/工程投资', `${prefix}ZLGCQK`),
  plain('主要防治措施', `${prefix}ZLGCQK2`),
  plain('工程竣工时间与竣工验收情况', `${prefix}ZLGCQK3`),
  plain('治理效果和监测情况', `${prefix}ZLGCQK4`),
  plain('现场核实治理工程变形情况丶毁损丶完整性丶稳定情况', `${prefix}ZLGCQK5`),
]
const relocationRows = (prefix: string): ViewItem[] => [
  heading('完成搬迁避让'),
  plain('搬迁户数/人数', `${prefix}BQBQQK`),
  plain('搬迁避让项目实施部门', `${prefix}BQBQQK2`),
  plain('是否全部实施搬迁', `${prefix}BQBQQK3`),
  plain('影响范围内有误耕地以外的其他保护对象', `${prefix}BQBQQK4`),
  plain('搬迁后房屋是否全部拆除丶居民有无回流可能', `${prefix}BQBQQK5`),
  plain('搬迁地质灾害点是否已设置警示标志', `${prefix}BQBQQK6`),
]
const opinionRows = (prefix: string): ViewItem[] => [
  plain('同意核销意见', `${prefix}BZ`),
  plain('填表单位', `${prefix}FILLTABLEUNIT`),
  dateRow('填表时间', `${prefix}FILLTABLEDATE`),
  plain('填表人', `${prefix}FILLTABLEPEOPLE`),
  plain('复核人', `${prefix}VERIFYPEOPLE`),
]

/**
 * Returns a view that shows the point and its write-off. `reasonRows` returns the rows for the reason of the write-off.
 */
const writeOffView = (reasonRows: (prefix: string) => ViewItem[]): ViewTable => ({
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('灾害点编号', 'point.UNIFIEDCODE'),
        plain('灾害点名称', 'point.DISASTERNAME'),
        plain('灾害类型', 'point.DISASTERTYPE'),
        codeRow('灾害规模', 'point.SCALELEVEL', 'PREDICTIVESCALELEVEL'),
        plain('威胁人数(人)', 'point.THREATENPEOPLE'),
        plain('威胁财产(万元)', 'point.THREATENASSETS'),
        plain('地理位置', 'point.LOCATION'),
        dateRow('批准核销时间', 'writeOff.XHSJ'),
      ],
    },
    { title: '批准核销原因', rows: [...reasonRows('writeOff.'), ...opinionRows('writeOff.')] },
    { title: '媒体信息', rows: 'media', key: 'writeOff.GUID' },
  ],
})
export const writeOffByRelocationView = writeOffView(relocationRows)
export const writeOffByWorksView = writeOffView(worksRows)

/** Returns the store for a view of a write-off. `GUID`: key of the record that justifies the write-off. */
export const createWriteOffStore = (GUID: string, UNIFIEDCODE = ''): RecordStore =>
  combineStores({
    point: recordStoreByKey(async (token, F_OBJECTID) => {
      const reply = await zhRelationApi.GetList(token, {
        F_OBJECTID,
        ...(UNIFIEDCODE ? { UNIFIEDCODE } : { ISFILTERXH: '1' }),
      })
      return reply && { ...reply, Result: reply.Result?.[0] ?? null }
    }, GUID),
    writeOff: recordStoreByKey(
      (token, DCXM_GUID) => zhRelationApi.GetEntityByCode(token, JSON.stringify({ UNIFIEDCODE, DCXM_GUID })),
      GUID,
    ),
  })

export const writeOffBySurveyView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('灾害点名称', 'DISASTERNAME'),
        plain('野外编号', 'OUTDOORCODE'),
        codeRow('灾害类型', 'DISASTERTYPE', 'HazardType'),
        plain('地理位置', 'LOCATION'),
        plain('经度', 'LONGITUDE'),
        plain('纬度', 'LATITUDE'),
        plain('批准核销时间', 'XHSJ'),
      ],
    },
    {
      title: '批准核销原因',
      rows: [
        ...worksRows(''),
        ...relocationRows(''),
        heading('确认责任主体'),
        plain('责任主体明确情况', 'ZRZTQK'),
        heading('其他'),
        plain('灾害点现状', 'ZHDXZ'),
        ...opinionRows(''),
      ],
    },
    { title: '媒体信息', rows: 'media', key: 'GUID' },
  ],
}
export const createWriteOffBySurveyStore = (GUID: string) => recordStoreByKey(dcxmBasicInfoApi.GetST, GUID)
