import { toOptionsWithLetterCodes } from '@/core/options'
import { recordTable, named, plain, type ViewRow, type ViewTable } from '@/record/view/table'
import { flowSigns } from '../signs'
import { weatherLetterOptions } from '../weather'

const seen = (label: string, field: string): ViewRow =>
  named(label, field, toOptionsWithLetterCodes('是 否'), { unknown: 'itself' })
const head = [
  plain('隐患点名称', 'DISASTERNAME'),
  plain('巡查时间', 'MONITORTIME'),
  named('天气', 'WEATHER', weatherLetterOptions, { unknown: 'itself' }),
]

export const flowPatrolView: ViewTable = {
  sections: [
    {
      title: '详细信息',
      rows: [
        ...head,
        plain('泥石流类型', 'DEBRISFLOWTYPE'),
        plain('泥(水)位高度(m)', 'MUDLEVEL'),
        plain('沟坡发生滑坡', 'GULLYSLOPE'),
        plain('水流情况', 'WATERFLOW'),
        ...[...flowSigns.exposed, ...flowSigns.before].map(([label, field]) => seen(label!, field!)),
      ],
    },
    { title: '多媒体信息', rows: 'media', key: 'GUID' },
  ],
}

export const slopePatrolView: ViewTable = {
  sections: [
    {
      title: '详细信息',
      rows: [
        ...head,
        seen('斜坡上部下挫', 'FALLOFUPPER'),
        seen('斜坡中部洼地', 'MIDDLEDEPRESSION'),
        seen('斜坡坡脚上隆', 'TOEUPLIFT'),
        seen('坡表坠落、掉块、溜滑', 'SLOPESUEFACE'),
        seen('其他变形', 'OTHERDEFORMATION'),
        seen('墙体歪斜', 'WALLASKEW'),
        seen('地板裂缝', 'FLOORCRACKS'),
        seen('房屋垮塌', 'HOUSECOLLAPSE'),
        seen('路面下沉', 'ROADSUBSIDENCE'),
        seen('树木歪斜', 'TREESASKEW'),
        seen('其他承灾体变形', 'OTHERBODIES'),
        seen('干泉复活', 'DRYSPRING'),
        seen('泉水干涸、浑浊', 'DRYANDTURBID'),
        seen('树木枯萎', 'WITHEROFTREES'),
        seen('动物惊慌异常', 'ANIMALSABNORMAL'),
        plain('备注', 'REMARKS'),
        recordTable('widths', [plain('裂缝编号', 'MONITORPOINTCODE'), plain('裂缝宽度(mm)', 'MONITORVALUE')], {
          isClickable: true,
        }),
      ],
    },
    { title: '多媒体信息', rows: 'media', key: 'GUID' },
  ],
}

export const crackWidthsView: ViewTable = {
  sections: [
    {
      title: '监测数据',
      rows: [recordTable('widths', [plain('宽度(mm)', 'MONITORVALUE'), plain('时间', 'MONITORTIME')])],
    },
  ],
}
