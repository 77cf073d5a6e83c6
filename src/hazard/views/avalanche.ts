/*
 * Describes the read-only view of a rockfall survey as data: sections with a title and a list of
 * rows, where each row names the record field it shows and, for codes, the list that holds their
 * names. Rows that other surveys share are spread in between the rows of this kind, so a change to
 * a shared row also changes this view. Conditions passed as a last argument decide whether a row
 * appears for a given record. The last section has no rows of its own but shows the media, which
 * load when the user selects it.
 */
import { dict } from '@/record/codes'
import { attitude, numberedRows, group, heading, unlessEmptied, named, plain, text, when } from '@/record/view/table'
import { kindByName } from '../kinds'
import { monitoring } from '../surveyOptions'
import type { SurveyViewTable } from '../view/surveyViewStore'
import {
  groundRows,
  inducedDisasterRows,
  olderMonitoringField,
  positionRowsWithDigitCodes,
  regionRows,
  rockRows,
  deformationSignRows,
  surroundingRows,
  surveyorRows,
  threatenedRows,
  nameAndCodeRows,
} from '../view/surveyRows'

/** For rockfalls (崩塌), which the server calls "avalanche". */
export const avalancheView: SurveyViewTable = {
  kind: kindByName('崩塌')!,
  tabs: 'top',
  sections: [
    {
      title: '基本信息',
      rows: [
        ...nameAndCodeRows,
        plain('室内编号', 'INDOORCODE'),
        ...regionRows,
        plain('野外编号', 'OUTDOORCODE'),
        ...positionRowsWithDigitCodes,
        named('崩塌类型', 'AVALANCHETYPE', dict('BTTYPE')),
        plain('坡顶标高(米)', 'ALTTOP'),
        plain('坡底标高(米)', 'ALTBOTOM'),
        named('斜坡类型', 'SLOPETYPE', dict('SLOPETYPEBT')),
        plain('群测群防人员', 'GROUPMONITORINGSTAFF'),
        plain('群测群防人员电话', 'GROUPMONITORINGSTAFFTEL'),
        plain('责任人', 'VILLAGEHEADER'),
        plain('电话', 'PHONE'),
        ...surveyorRows,
      ],
    },
    {
      title: '崩塌环境',
      rows: [
        heading('地质岩性'),
        ...surroundingRows,
        plain('流域', 'RIVERBASIN'),
        named('斜坡与河流相对位置', 'POSITIONTORIVER', dict('POSITIONTORIVERBT')),
        named('土地使用', 'LANDUSAGE', dict('LANDUSAGE')),
      ],
    },
    {
      title: '崩塌特征',
      rows: [
        heading('外形特征'),
        plain('坡高(m)', 'SLOPEHEIGHT'),
        plain('坡长(m)', 'SLOPELENGTH'),
        plain('坡宽(m)', 'SLOPEWIDTH'),
        plain('体积(m³)', 'SCALE'),
        named('规模等级', 'SCALELEVEL', dict('DISASTERLEVEL')),
        plain('坡度(°)', 'SLOPEANGLE'),
        plain('坡向(°)', 'SLOPEDIRECTION'),
        named('坡面形态', 'ACCUMULATIONBODYFLATSHAPE', dict('ACCUMULATIONBODYFLATSHAPE')),
        ...rockRows,
        heading('控制面结构'),
        ...numberedRows(4, (n) => {
          // Always show the first control surface (控制面). Show a row of the second or third unless the user has emptied
          // its field. Show a row of the fourth only if its field has a value, because local records don't have these
          // fields.
          const shown = (field: string) =>
            n === 1 ? {} : n === 4 ? when(`${field}4`, Boolean) : unlessEmptied(`${field}${n}`)
          // `shown` adds the number itself, so it takes the field name without one: for n = 3,
          // `shown('CTRLSURFTYPE')` tests `CTRLSURFTYPE3`. Each row has its own condition, so a
          // surface can appear with some of its rows left out. The attitude row shows two fields
          // but depends on one of them: the angle for the second surface, the direction for the
          // third and fourth. For the second surface, an emptied `CTRLSURFANGLE2` therefore hides
          // the row even if `CTRLSURFDIRECTION2` has a value.
          return [
            named(`类型${n}`, `CTRLSURFTYPE${n}`, dict('CONTROLSURFACETYPE'), shown('CTRLSURFTYPE')),
            attitude(
              `产状${n}`,
              `CTRLSURFDIRECTION${n}`,
              `CTRLSURFANGLE${n}`,
              shown(n === 2 ? 'CTRLSURFANGLE' : 'CTRLSURFDIRECTION'),
            ),
            plain(`长度(m)${n}`, `CTRLSURFLENGTH${n}`, shown('CTRLSURFLENGTH')),
            plain(`间距(m)${n}`, `CTRLSURFSPACE${n}`, shown('CTRLSURFSPACE')),
          ]
        }),
        ...groundRows,
        plain('埋深', 'BEDROCKDEPTH'),
        heading('地下水'),
        plain('埋深(m)', 'GROUNDWATERDEPTH'),
        named('露头', 'GROUNDWATEROUTCROP', dict('GROUNDWATEROUTCROP')),
        named('补给类型', 'GROUNDWATERSUPPLYTYPE', dict('GROUNDWATERSUPPLYTYPE')),
      ],
    },
    {
      title: '堆积体特征',
      rows: [
        plain('长度(m)', 'ACCUMULATIONBODYLENGTH'),
        plain('宽度(m)', 'ACCUMULATIONBODYWIDTH'),
        plain('厚度(m)', 'ACCUMULATIONBODYDEPTH'),
        plain('体积(m³)', 'ACCUMULATIONBODYVOLUME'),
        plain('坡度(°)', 'ACCUMULATIONBODYANGLE'),
        plain('坡向(°)', 'ACCUMULATIONBODYDIRECTION'),
        named('坡面形态', 'ACCUMULATIONBODYFLATSHAPE', dict('HPPX')),
        named('可能失稳因素', 'ACCUMULATIONBODYASTABLEFACTOR', dict('ACCUMULATIONBODYASTABLEFACTORBT')),
        named('目前稳定程度', 'ACCUMULATIONBODYSTABLESTATUS', dict('ACCUMULATIONBODYSTABLESTATUSBT')),
        named('发展趋势分析', 'ACCUMULATIONBODYSTABLETREND', dict('ACCUMULATIONBODYSTABLETRENDBT')),
      ],
    },
    {
      title: '崩塌危害',
      rows: [
        heading('已造成危害'),
        plain('死亡人数(人)', 'DEATHSPEOPLE'),
        text('损坏房屋', '{DESTROYEDHOUSE}户{DESTROYEDHOME}间'),
        plain('毁路(m)', 'DESTROYEDROAD'),
        plain('毁渠(m)', 'DESTROYEDCHANNEL'),
        plain('其他危害', 'DESTROYEDOTHERS'),
        plain('直接损失(万元)', 'DIRECTLOSS'),
        plain('间接损失(万元)', 'INDIRECTLOSS'),
        named('灾情等级', 'DISASTERLEVEL', dict('DISASTERLEVEL')),
        named('危害对象', 'DESTROYEDOBJECT', dict('DISASTERBEARINGTYPE')),
        ...inducedDisasterRows,
        heading('潜在危害'),
        text('威胁房屋', '{THREATENHOME}户{THREATENHOME1}间'),
        ...threatenedRows,
      ],
    },
    {
      title: '变形活动',
      rows: [
        heading('变形发育史'),
        plain('形成时间', 'DISTORTIONFORMDATE'),
        plain('发生崩塌次数(次)', 'AVALANCHETIMES'),
        ...numberedRows(3, (n) => {
          // The rows of the first collapse have no condition, so they appear even in a record
          // without any past collapse. In contrast to the helper for the control surfaces, this
          // one expects the complete field name, including the number. A name without it would
          // test a field that does not belong to the entry.
          const shown = (field: string) => (n === 1 ? {} : unlessEmptied(field))
          // Uses one field both as the value and as the condition, so that a row cannot depend on
          // a field other than the one it shows.
          const past = (label: string, field: string) => plain(label, field, shown(field))
          // The labels carry no number, so the entries differ only by their order and by the value
          // of `AVALANCHENO`. For n = 2 the rows read `AVALANCHENO2`, `OCCURREDTIME2` and so on,
          // and each disappears on its own if its field was emptied. The cause needs a dictionary,
          // so it cannot use `past` and has to pass its field to `shown` again. The 1 in the
          // dictionary name `INDUCEDFACTOR1` is fixed: all three entries take their names from
          // that dictionary, so it must not be replaced by `n`.
          return [
            past('序号', `AVALANCHENO${n}`),
            past('发生时间', `OCCURREDTIME${n}`),
            past('规模', `OCCURREDVOLUME${n}`),
            named('诱发因素', `INDUCEDFACTOR${n}`, dict('INDUCEDFACTOR1'), shown(`INDUCEDFACTOR${n}`)),
            past('死亡人数', `DEATHPEOPLE${n}`),
            past('直接经济损失(万元)', `DIRECTLOSS${n}`),
          ]
        }),
        heading('现今变形破坏迹象'),
        ...numberedRows(7, (n) => [group(n === 1 ? {} : unlessEmptied(`DISTORTIONSIGN${n}`), deformationSignRows(n))]),
      ],
    },
    {
      title: '防治措施及建议',
      rows: [
        named('监测建议', 'MONITORSUGGESTION', monitoring, { ifEmpty: olderMonitoringField }),
        heading('防治建议'),
        named('群测群防', 'MASSMONITORING', dict('MASSMONITORING')),
        named('专业监测', 'PROFESSIONMONITORING', dict('PROFESSIONMONITORING')),
        named('搬迁避让', 'RELOCATION', dict('RELOCATIONYH')),
        plain('应急排险', 'YJPX'),
        named('工程治理', 'ENGINEERINGMANAGEMENT', dict('ENGINEERINGMANAGEMENT')),
        plain('立警示牌', 'ISWARNING'),
        plain('野外记录信息', 'OUTDOORRECORD'),
        named('遥感解释点', 'ISRSPNT', dict('HIDDENDANGER')),
        named('勘察点', 'ISSURVEYPNT', dict('HIDDENDANGER')),
        named('测绘点', 'ISMEASURINGPNT', dict('HIDDENDANGER')),
        named('防灾预案/群测群防点', 'PREVENTIONPLAN', dict('HIDDENDANGER')),
      ],
    },
    { title: '多媒体', rows: 'media', loadsWhenSelected: true },
  ],
}
