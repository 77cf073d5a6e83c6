/*
 * Lays out a stored debris flow survey as data: titled sections whose rows pair a label with a
 * field name. Coded fields go through `named`, which finds the text of a code in a dictionary or
 * in one of the short option lists defined here. Some rows depend on other fields:
 * `selectedOrAnswer` picks between an answer and its options, THREATENPEOPLE depends on its two
 * partial counts being empty, and HIDDENDANGER falls back to HIDDENPOINT. Numbered field names,
 * such as SCORE1 to SCORE15 or DISHISTORYDEATHS1 to DISHISTORYDEATHS5, are built in code, so a
 * search for the full name won't find them here.
 */
import { toOptionsWithLetterCodes, type Option } from '@/core/options'
import { dict, type CodeFormat } from '@/record/codes'
import { numberedRows, grid, heading, ifCodeIs, ifAllEmpty, named, plain, when } from '@/record/view/table'
import { kindByName } from '../kinds'
import type { SurveyViewTable } from '../view/surveyViewStore'
import { positionRowsWithDigitCodes, regionRows, nameAndCodeRows } from '../view/surveyRows'

/**
 * Codes follow the position of the words, so their order is tied to the stored data: A is
 * 河形弯曲主流偏移, B is 主流偏移, C is 主流只在高水位偏移 and D is 主流不偏. A record with C in
 * MIZSECTORLANDEXTRUSIONRIVER therefore shows 主流只在高水位偏移. Moving a word, or adding one before the
 * end, would change what the codes in existing records mean; add a new choice at the end. Spaces
 * separate the options, so the text of an option can't contain one.
 */
const riverShifts = toOptionsWithLetterCodes('河形弯曲主流偏移 主流偏移 主流只在高水位偏移 主流不偏')
/**
 * 有 gets the code A and 无 the code B. `selectedOrAnswer` compares with the literal B, so swapping
 * the words would reverse its logic. With answer B, its first row shows 无 and its second row is
 * left out, even if the record still holds options. With answer A and no options, the second row
 * falls back to the answer and shows 有. With A and some options, only the options appear. A record
 * without an answer also uses the second row, because an empty code is not B.
 */
const yesNo = toOptionsWithLetterCodes('有 无')
/**
 * Codes A to D in this order, stored in CONTROMEASURETYPE; CONTROLMEASTATUSQ holds the matching
 * yes/no answer. With answer A and the codes A,D, the row shows 稳拦 and 生物工程. With answer A and no
 * codes, it shows 有. A fifth word would get the code E, and a stored E would then appear as that
 * word instead of as the bare letter.
 */
const measures = toOptionsWithLetterCodes('稳拦 排导 避绕 生物工程')
/**
 * Codes A to C in this order, stored in MONITORMEASURETYPE; MONITORMEASURE holds the matching
 * yes/no answer. A code that is missing from this list is looked up in the MONITORSUGGESTION
 * dictionary instead. So A,C shows 雨情,专人值守, while 0,2 shows 定期目视巡查,地面位移监测. Both kinds of record
 * can share the field because a digit matches no letter of this list. Keep the letters here: with
 * digit codes, this list would hide the dictionary and change the text of older records.
 */
const monitoring = toOptionsWithLetterCodes('雨情 泥位 专人值守')

/**
 * Rows for a yes/no question (`answer`) and the options that belong to it (`field`). If the user answered no or
 * selected no option, the view shows the answer. Otherwise it shows the selected options.
 */
const selectedOrAnswer = (label: string, field: string, from: Option[], answer: string, how: CodeFormat = {}) => [
  named(label, answer, yesNo, ifCodeIs(answer, 'B')),
  named(label, field, from, {
    ...how,
    ifEmpty: { field: answer, from: yesNo },
    ...when(answer, (code) => code !== 'B'),
  }),
]

/** Shows the survey of a debris flow (泥石流). */
export const debrisflowView: SurveyViewTable = {
  kind: kindByName('泥石流')!,
  tabs: 'top',
  sections: [
    {
      title: '基本信息',
      rows: [
        ...nameAndCodeRows,
        ...regionRows,
        plain('野外编号', 'OUTDOORCODE'),
        named('滑坡年代', 'LANDSLIPYEAR', dict('LANDSLIPYEARHP')),
        plain('滑坡时间', 'LANDSLIPTIME'),
        ...positionRowsWithDigitCodes,
        plain('水系名称', 'WATERNAME'),
        plain('室内编号', 'INDOORCODE'),
        plain('调查负责人', 'SURVEYHEADER'),
        plain('填表人', 'FILLTABLEPEOPLE'),
        plain('审批人', 'VERIFYPEOPLE'),
        plain('群测群防人员', 'GROUPMONITORINGSTAFF'),
        plain('群测群防人员电话', 'GROUPMONITORINGSTAFFTEL'),
        plain('责任人', 'VILLAGEHEADER'),
        plain('电话', 'PHONE'),
        plain('调查时间', 'FILLTABLEDATE'),
        plain('调查单位', 'SURVEYDEPT'),
        plain('新增点原因', 'ZHDADDREASON'),
      ],
    },
    {
      title: '形成条件',
      rows: [
        heading('泥石流沟与主河关系'),
        plain('主河名称', 'MRIVERNAME'),
        named('泥石流沟位于主河道的', 'MRIVERLOCATION', dict('MRIVERLOCATIONNS')),
        plain('沟口至主河道距离(m)', 'MIZDISTOMRIVER'),
        plain('流动方向(°)', 'FLOWDIRECTION'),
        named('水动力类型', 'HYDRODYNAMICTYPE', dict('HYDRODYNAMICTYPENS')),
        heading('沟口巨石大小(m)'),
        plain('Φa', 'MIZOGUCHIROCKA'),
        plain('Φb', 'MIZOGUCHIROCKB'),
        plain('Φc', 'MIZOGUCHIROCKC'),
        named('泥沙补给途径', 'SEDIMENTSUPPLYROUTE', dict('SEDIMENTSUPPLYROUTENS')),
        named('补给区位置', 'RECHARGEZONE', dict('RECHARGEZONENS')),
        heading('降雨特征值(mm)'),
        plain('H年MAX', 'YEARMAXIMUMRAINFALL'),
        plain('Η年CP', 'YEARAVERAGERAINFALL'),
        plain('Η日MAX', 'DAYMAXIMUMRAINFALL'),
        plain('Η日CP', 'DAYAVERAGERAINFALL'),
        plain('H时MAX', 'HOURMAXIMUMRAINFALL'),
        plain('Η时CP', 'HOURAVERAGERAINFALL'),
        plain('Η10分钟MAX', 'MINUTES10MAXIMUMRAINFALL'),
        plain('Η10分钟CP', 'MINUTES10AVERAGERAINFALL'),
        heading('沟口扇形地特征'),
        plain('扇形地完整性(%)', 'MIZSECTORLANDINTEGRITY'),
        plain('扇面冲淤变幅', 'MIZSECTORLANDAMPLITUDE'),
        named('发展趋势', 'MIZSECTORLANDTRENDS', dict('MIZSECTORLANDTRENDSNS')),
        plain('扇长(m)', 'MIZSECTORLANDFANLONG'),
        plain('扇宽(m)', 'MIZSECTORLANDFANKUAN'),
        plain('扩散角(°)', 'MIZSECTORLANDSPREADANGLE'),
        named('挤压大河', 'MIZSECTORLANDEXTRUSIONRIVER', riverShifts),
        plain('流域', 'RIVERBASIN'),
        named('地质构造', 'GEOLOGICALSTRUCTURE', dict('GEOLOGICALSTRUCTURENS')),
        named('地震烈度', 'EARTHQUAKEINTENSITY', dict('DIZHENLIEDU')),
        heading('滑坡不良地质体情况'),
        named('活动程度', 'SCALEACTIVITYDEGREE', dict('SCALEACTIVITYDEGREENS')),
        named('规模', 'SCALEIANDSLIDE', dict('SCALEIANDSLIDENS')),
        heading('人工弃林不良地质体情况'),
        named('活动程度', 'ARTIFICIALABDBODYACTDEGREE', dict('ARTIFICIALABDBODYACTDEGREENS')),
        named('规模', 'ARTIFICIALABDBODYSCALE', dict('ARTIFICIALABDBODYSCALENS')),
        heading('自然堆积不良地质体情况'),
        named('活动程度', 'NATURALACCACTDEGREE', dict('NATURALACCACTDEGREENS')),
        named('规模', 'NATURALACCSCALE', dict('NATURALACCSCALENS')),
        heading('土地利用(%)'),
        plain('森林', 'FOREST'),
        plain('灌丛', 'SHRUB'),
        plain('草地', 'LAWN'),
        plain('缓坡耕地', 'GENTSLOPEARALAND'),
        plain('荒地', 'WASTELAND'),
        plain('陡坡耕地', 'STEEPLAND'),
        plain('建筑用地', 'BUILDINGLAND'),
        plain('其他', 'OTHERSITES'),
        heading('泥石流特征'),
        plain('容量', 'DEBRISFLOWCAPACITY'),
        plain('流量', 'DEBRISFLOWDISCHARGE'),
        plain('泥位(m)', 'DEBRISFLOWMUDPOSITION'),
        plain('冲出放量', 'DEBRISFLOWOUTSQUCAP'),
        plain('暴发频率(次/年)', 'OCCURREDFREQUENCY'),
        named('泥石流类型', 'DEBRISFLOWTYPE', dict('DEBRISFLOWTYPE')),
      ],
    },
    {
      title: '泥石流综合评判',
      rows: [
        named('1.不良地质现象', 'BADGEOLOGICALPHENOMENA', dict('BADGEOLOGICALPHENOMENANS')),
        plain('2.补给段长度比(%)', 'SUPPLYLENGTHRATIO'),
        named('3.沟口扇形地', 'MIZOGUCHIFAN', dict('MIZOGUCHIFANNS')),
        plain('4.主沟纵坡(‰)', 'MCHANNELLSLOPE'),
        named('5.新构造影响', 'NEWCONSTRUCTIONAFFECT', dict('NEWCONSTRUCTIONAFFECTNS')),
        plain('6.植被覆盖率(%)', 'VEGETATIONCOVERAGE'),
        plain('7.冲淤变幅(m)', 'EROSIONAMPLITUDE'),
        named('8.岩性因素', 'ROCKFACTOR', dict('ROCKFACTORNS')),
        plain('9.松散物储量(10⁴m³/km²)', 'LOOSEMATRESERVES'),
        plain('10.山坡坡度(°)', 'MOUNTAINSLOPE'),
        named('11.沟槽横断面', 'TRENCHCCROSSSECTIONAL', dict('TRENCHCCROSSSECTIONALNS')),
        plain('12.松散物平均厚度(m)', 'LOOSEMATAVERAGETHICK'),
        plain('13.流域面积(km²)', 'DRAINAGESIZE'),
        plain('14.相对高差(m)', 'RELATIVEHEIGHT'),
        named('15.堵塞程度', 'BLOCKDEGREE', dict('BLOCKDEGREENS')),
        heading('评分'),
        grid(4, [
          ...Array.from({ length: 15 }, (_, at) => plain(String(at + 1), `SCORE${at + 1}`)),
          plain('总分', 'TOTAL'),
        ]),
        named('易发程度', 'PRONEDEGREE', dict('PRONEDEGREENS')),
        named('泥石流类型', 'DEBRISFLOWTYPE', dict('DEBRISFLOWTYPE')),
      ],
    },
    {
      title: '活动历史',
      rows: [
        heading('灾害史'),
        ...numberedRows(5, (n) => [
          plain(`发生时间(年月日)${n}`, `DISHISTORYOCCURT${n}`),
          plain(`死亡人口(人)${n}`, `DISHISTORYDEATHS${n}`),
          plain(`牲畜损失(头)${n}`, `DISHISTORYLOSSLIVESTOCK${n}`),
          heading(`房屋(间)${n}`),
          plain('全毁', `DISHISTORYCOMPDESHOUSES${n}`),
          plain('半毁', `DISHISTORYSDESHOUSES${n}`),
          heading(`农田(亩)${n}`),
          plain('全毁', `DISHISTORYCOMPDESFARMLAND${n}`),
          plain('半毁', `DISHISTORYSDESFARMLAND${n}`),
          heading(`公共设施${n}`),
          plain('道路(km)', `DISHISTORYDESROAD${n}`),
          plain('桥梁(座)', `DISHISTORYDESBRIDGE${n}`),
          plain(`直接损失${n}(万元)`, `DISHISTORYDIRECTLOSS${n}`),
        ]),
        named('危害对象', 'THREATENHARMOBJ', dict('DISASTERBEARINGTYPE')),
        plain('威胁人数(人)', 'THREATENPEOPLE', ifAllEmpty('THREATENPEOPLEGD', 'THREATENPEOPLELD')),
        plain('威胁人数(固定)', 'THREATENPEOPLEGD'),
        plain('威胁人数(流动)', 'THREATENPEOPLELD'),
        plain('威胁财产(万元)', 'THREATENASSETS'),
        plain('威胁户数(户)', 'THREATENHOME'),
        named('隐患点', 'HIDDENDANGER', dict('HIDDENDANGER'), {
          ifEmpty: { field: 'HIDDENPOINT', from: dict('HIDDENDANGER') },
        }),
        named('灾情等级', 'DISASTERLEVEL', dict('DISASTERLEVEL')),
        named('险情等级', 'DANGERLEVEL', dict('DANGERLEVEL')),
        named('发展阶段', 'DEVELOPINGSTAGE', dict('DEVELOPINGSTAGENS')),
      ],
    },
    {
      title: '防治措施及建议',
      rows: [
        // Show unknown values unchanged, because other systems store free text in this field.
        ...selectedOrAnswer('防治措施现状', 'CONTROMEASURETYPE', measures, 'CONTROLMEASTATUSQ', { unknown: 'itself' }),
        // The codes in older records are digits instead of letters.
        ...selectedOrAnswer('监测建议', 'MONITORMEASURETYPE', monitoring, 'MONITORMEASURE', {
          unknown: dict('MONITORSUGGESTION'),
        }),
        heading('防治建议'),
        named('群测群防', 'MASSMONITORING', dict('MASSMONITORING')),
        named('专业监测', 'PROFESSIONMONITORING', dict('PROFESSIONMONITORING')),
        named('搬迁避让', 'RELOCATION', dict('RELOCATIONYH')),
        named('工程治理', 'ENGINEERINGMANAGEMENT', dict('ENGINEERINGMANAGEMENT')),
        plain('应急排险', 'YJPX'),
        plain('立警示牌', 'ISWARNING'),
        plain('野外记录信息', 'OUTDOORRECORD'),
      ],
    },
    { title: '多媒体', rows: 'media' },
  ],
}
