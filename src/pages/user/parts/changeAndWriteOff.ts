/* Form tables for a change and a write-off of a hazard point, as separate pages. No button of the app opens these pages.
   `refusingStore` tells the user at the save where to declare a change. The forms store names, not codes. */
import { dictionary } from '@/common/script/dictionary'
import { removeOptionCodes, optionsWithoutCodes } from '@/core/options'
import { PATROLS_PLACE } from '@/core/review'
import { hazardKinds } from '@/hazard/kinds'
import { threatenedObjects } from '@/hazard/surveyOptions'
import { refusedOutcome, type FormStore } from '@/record/form/store'
import {
  date,
  decimal,
  integer,
  multiline,
  customRow,
  pick,
  radio,
  star,
  text,
  type FormRow,
  type FormTable,
} from '@/record/form/table'
import PhotosRow from './PhotosRow.vue'
import PlaceRow from './PlaceRow.vue'

/**
 * A function, so that the dictionary is read when the options are requested and not while this
 * module loads.
 */
const levels = () => removeOptionCodes(dictionary.options('DISASTERLEVEL'))
/**
 * Settings of the rows that the user cannot edit: the place names and the coordinates. Where a row
 * also needs `star`, these are spread last, so they win if both set the same key.
 */
const locked = { disabled: true, placeholder: '请输入' }

/**
 * Builds the rows that both forms share. The caller supplies the row of the level, because the two
 * forms take its options from different sources, and the rows `more`, which go between the scale
 * and the opinion of the declaring unit. A change here affects both forms. `checks` and
 * `saveMessages` are empty, as `refusingStore` answers a save at once.
 */
const form = (level: FormRow, more: FormRow[]): FormTable => ({
  sections: [
    {
      title: '基本信息',
      rows: [
        text('隐患点名称', 'DISASTERNAME', { ...star, placeholder: '请输入隐患点名称' }),
        level,
        pick('隐患点类型', 'DISASTERTYPE', optionsWithoutCodes(hazardKinds.map(({ name }) => name).join(' ')), {
          ...star,
          disabled: true,
          placeholder: '请选择隐患点类型',
        }),
        text('隐患点编号', 'UNIFIEDCODE', { ...star, placeholder: '请输入隐患点编号' }),
        customRow(PlaceRow, '地理位置', 'LOCATION', { ...star, placeholder: '请点击定位' }),
        text('省', 'PROVINCENAME', locked),
        text('市', 'CITYNAME', locked),
        text('县', 'COUNTY', locked),
        text('乡镇', 'TOWN', locked),
        text('村', 'VILLAGE', locked),
        text('组', 'TEAM', locked),
        date('发生(发现)时间', 'OCCURTIME', { typed: true }),
        text('经度', 'LONGITUDE', { ...star, ...locked }),
        text('纬度', 'LATITUDE', { ...star, ...locked }),
        integer('威胁人数/户', 'WXHS', star),
        integer('威胁人数/人', 'THREATENPEOPLE', star),
        decimal('威胁财产/万元', 'THREATENASSETS', star),
        text('规模(m³/m²)', 'SCALE'),
        ...more,
        multiline('申报单位意见', 'SBDWYJ', { placeholder: '请输入申报单位意见' }),
        text('联系人', 'LXR'),
        text('联系人电话', 'LXRDH'),
        date('申报日期', 'SBDATE', { typed: true }),
        text('申报人', 'EDITOR'),
      ],
    },
    { title: '多媒体', rows: [customRow(PhotosRow, '平面图', 'plan'), customRow(PhotosRow, '剖面图', 'section')] },
  ],
  checks: [],
  saveMessages: { busy: '', failed: '' },
})

/**
 * Here the levels come from the dictionary, while `writeOffForm` has a fixed list. The field
 * `XGCL` is in both forms, but under a different label in each.
 */
export const changeForm = form(pick('灾害等级', 'DISASTERLEVEL', levels, { ...star, placeholder: '请选择灾害等级' }), [
  pick('威胁对象', 'WXDX', removeOptionCodes(threatenedObjects), { ...star, placeholder: '请选择威胁对象' }),
  multiline('威胁对象备注', 'WXDXXQ', {
    above: true,
    placeholder: '具体描述受威胁的财产(如公路、房屋、农作物等)、人口情况',
  }),
  radio('申报类型', 'STATETYPE', optionsWithoutCodes('批量导入 新增 变更 核销')),
  text('基本信息', 'JBXX'),
  text('相关材料', 'XGCL'),
])

/**
 * One text holds all the conditions with a space between them, so a condition must not contain a
 * space itself.
 */
const conditions = optionsWithoutCodes(
  '自行搬迁避让 政府组织搬迁避让 自行治理 简易治理 工程治理 排危除险 地质环境条件改变 无直接威胁对象 其他',
)
/**
 * Of the rows added for a write-off, only the explanation has `star`; the details of a move or of
 * the houses do not apply to every reason.
 */
export const writeOffForm = form(
  pick('灾害等级', 'DISASTERLEVEL', optionsWithoutCodes('小型 中型 大型 特大型'), {
    ...star,
    placeholder: '请选择灾害等级',
  }),
  [
    multiline('核销说明', 'HXSM', { ...star, placeholder: '请输入核销说明' }),
    pick('符合核销条件', 'FHHXTJ', conditions, { placeholder: '请选择符合核销条件' }),
    date('搬迁时间', 'BQSJ', { typed: true }),
    integer('搬迁户', 'BQHS'),
    integer('搬迁人', 'BQRS'),
    radio('房屋现状', 'FWXZ', optionsWithoutCodes('全部拆除 部分拆除 未拆除')),
    text('资料清单', 'XGCL'),
  ],
)

/** Store that refuses every save: a declaration can only be saved with the patrol of its point. */
export const refusingStore: FormStore = {
  draftKey: '',
  // Gives a new empty record at each opening, so nothing from an earlier visit appears in the
  // form.
  open: async () => ({ record: {}, isNew: true }),
  // Resolves with a refusal instead of throwing, and sends nothing. The message takes the name of
  // the place from `PATROLS_PLACE`.
  save: async () => refusedOutcome(`变更和核销随巡排查一起申报，请在${PATROLS_PLACE}中选择任务填写`),
}
