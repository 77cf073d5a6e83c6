/* Watched points, which are hazard points that local residents patrol and measure: their patrols, measurements,
   documents and equipment. */
import { DAY_MS, dayFromNow, HOUR_MS, timeFromNow } from '../clock'
import type { Rec, Store } from '../store'
import { demoUsers } from './accounts'
import { fixedRandom } from './monitoring'

/**
 * Only `kind` and `n` tell records apart, so callers multiply the point's index by a factor larger
 * than the inner number, such as `at * 10 + n` for fewer than ten items.
 */
const guid = (kind: string, n: number) => `${kind}-0000-4000-8000-${String(n).padStart(12, '0')}`
/**
 * This account must exist in `demoUsers`. Otherwise the next line fails as soon as the module is
 * loaded.
 */
const watcher = demoUsers.find((p) => p.account === 'diaocha')!
const reporter = { UPLOADID: watcher.userId, UPLOADNAME: watcher.name }
const round = (value: number) => Number(value.toFixed(1))

/** Hazard kinds for which the patrols of watched points measure cracks. */
const SLOPES = ['滑坡', '崩塌', '斜坡']
/**
 * The names become fields of the patrol record. Their order matters too, because `signsOf` picks
 * one by its position.
 */
const SIGNS = [
  ...['SLOPEPOSTERIOR', 'SLOPEMIDDLE', 'SLOPEFRONT', 'FALLOFUPPER', 'MIDDLEDEPRESSION', 'TOEUPLIFT', 'SLOPESUEFACE'],
  ...['OTHERDEFORMATION', 'WALLASKEW', 'FLOORCRACKS', 'HOUSECOLLAPSE', 'ROADSUBSIDENCE', 'TREESASKEW', 'OTHERBODIES'],
  ...['DRYSPRING', 'DRYANDTURBID', 'WITHEROFTREES', 'ANIMALSABNORMAL'],
]
const FLOWS = [
  ...['HOUSEFLOOD', 'FARMLANDINUNDATION', 'ROADDESTRUCTION', 'GULLYBOOM', 'GULLYDIM', 'RIVERRISE', 'RIVERINTERRUPT'],
  'ANIMALSABNORMAL',
]
/**
 * Marks a sign with 'A' at a chance of about 12 percent, otherwise with 'B'. The sign at position
 * `n % signs.length` has a limit of 1.12, which every random number is below, so each patrol shows
 * at least one sign. With the 18 slope signs, patrol 20 always marks SLOPEFRONT.
 */
const signsOf = (signs: string[], n: number) =>
  Object.fromEntries(
    signs.map((sign, at) => [sign, fixedRandom(sign, n) < 0.12 + (at === n % signs.length ? 1 : 0) ? 'A' : 'B']),
  )

function addPatrols(store: Store, point: Rec, at: number) {
  const { UNIFIEDCODE, DISASTERNAME, DISASTERTYPE } = point
  const slope = SLOPES.includes(DISASTERTYPE)
  // Other kinds of hazard get no patrols at all. Debris flows (泥石流) pass, but have no cracks and
  // so no crack widths.
  if (!slope && DISASTERTYPE !== '泥石流') return
  // Points with an even index have three cracks, and those with an odd index have two, without
  // 斜坡前缘.
  const cracks = (slope ? ['斜坡后缘', '斜坡中部', '斜坡前缘'] : []).slice(0, 3 - (at % 2)).map((MONITORTYPE, n) => ({
    GUID: guid('crack000', at * 10 + n),
    UNIFIEDCODE,
    MONITORPOINTCODE: `LF0${n + 1}`,
    MONITORTYPE,
  }))
  store.rows('QCQF_RELATION').push(...cracks)
  // The first point has 48 weekly patrols, and every other point has four.
  for (let n = at ? 4 : 48; n > 0; n--) {
    // `n` counts down, so the oldest patrol is added first. The offset of `at` hours keeps patrols
    // of different points from having the same time.
    const MONITORTIME = timeFromNow(-n * 7 * DAY_MS - at * HOUR_MS)
    store.rows('QCQF_MONITORRECORD').push({
      GUID: guid('patrol00', at * 100 + n),
      UNIFIEDCODE,
      DISASTERNAME,
      DISASTERTYPE,
      MONITORTIME,
      ...reporter,
      ...(slope
        ? {
            WEATHER: 'ABD'[n % 3],
            ...signsOf(SIGNS, n),
            REMARKS: n % 4 ? '' : '后缘裂缝雨后略有加宽，已用水泥砂浆封填。',
          }
        : {
            WEATHER: ['晴天', '阴天', '小雨'][n % 3],
            DEBRISFLOWTYPE: '沟谷型',
            MUDLEVEL: String(round(0.3 + fixedRandom(at, n))),
            GULLYSLOPE: '未堵沟道',
            WATERFLOW: '沟内水流正常',
            ...signsOf(FLOWS, n),
          }),
    })
    cracks.forEach((crack, c) => {
      // The third crack has no old readings, because it was found later. Other readings are missing at random.
      if ((c === 2 && n > 20) || fixedRandom(crack.GUID, n) < 0.08) return
      // Each crack starts 9 wider than the one before. On the first point the width grows by 0.35
      // a week: the first crack goes from about 12 at `n` = 48 to about 28.5 at `n` = 1, plus up
      // to 1.5 at random.
      store.rows('QCQF_VALUE').push({
        GUID: guid('width000', at * 1000 + n * 10 + c),
        UNIFIEDCODE,
        MONITORTIME,
        MONITORGUID: crack.GUID,
        MONITORPOINTCODE: crack.MONITORPOINTCODE,
        MONITORVALUE: round(12 + c * 9 + (at ? 4 : 48 - n) * 0.35 + fixedRandom(n, c) * 1.5),
      })
    })
  }
}

/**
 * Pairs the code prefix of a place with the field that holds its reading. The numbers of readings
 * in `addMeasurements` follow this order.
 */
const measuringPlaces = [
  ['DG', 'TODRUMHEIGH'],
  ['DL', 'SLITWIDTH'],
  ['QL', 'SLITWIDTH'],
  ['JS', 'WELLLEVEL'],
  ['QS', 'SPRINGAMOUNT'],
] as const

function addMeasurements(store: Store, point: Rec, at: number) {
  // Each reading first sets all value fields to empty, then fills the one named by `field`, so
  // that spread has to come later. The value is about 21 - `n`: the 13 readings of the second
  // place rise from about 8 to about 20.
  measuringPlaces.forEach(([prefix, field], p) => {
    const MONITORPOINTGUID = guid('spot0000', at * 10 + p)
    store.rows('QCQF_LAYOUTPOINTINFO').push({
      GUID: MONITORPOINTGUID,
      UNIFIEDCODE: point.UNIFIEDCODE,
      MONITORPOINTCODE: `${prefix}0${p + 1}`,
      MONITORPOINTTYPE: prefix,
    })
    // Test data for long and empty lists: one place has 13 readings, and another place has none.
    for (let n = [4, 13, 0, 3, 3][p]; n > 0; n--)
      store.rows('QCQF_POINTRECORD').push({
        GUID: guid('reading0', at * 1000 + p * 100 + n),
        MONITORPOINTGUID,
        MONITORTIME: timeFromNow(-n * 3 * DAY_MS),
        ...reporter,
        TODRUMHEIGH: '',
        SLITWIDTH: '',
        SPRINGAMOUNT: '',
        SPRINGVOICING: '',
        WELLLEVEL: '',
        WELLVOICING: '',
        [field]: String(round(8 + 13 - n + fixedRandom(p, n))),
        ...(prefix === 'QS' && { SPRINGVOICING: n % 2 }),
        ...(prefix === 'JS' && { WELLVOICING: n % 2 }),
      })
  })
  const marks = ['NEWSLIT', 'NEWTODRUM', 'NEWSUBSIDE', 'SMALLCOLLAPSES', 'HOUSEDEFORMATION', 'NEWSPRING', 'WELLLEAK']
  marks.push('TREESSKEW', 'UNDEDERVOICE', 'ANIMALSABNORMAL')
  // A mark is set when `m + n` is a multiple of 4, which gives two or three marks per record.
  // Record 1 sets SMALLCOLLAPSES and TREESSKEW.
  for (let n = 1; n <= 5; n++)
    store.rows('QCQF_AROUNDRECORD').push({
      GUID: guid('around00', at * 10 + n),
      UNIFIEDCODE: point.UNIFIEDCODE,
      MONITORTIME: timeFromNow(-n * 5 * DAY_MS),
      ...reporter,
      ...Object.fromEntries(marks.map((mark, m) => [mark, (m + n) % 4 ? 0 : 1])),
      REMARK: n % 2 ? '雨后巡查，后缘裂缝未见明显加宽，坡脚有少量渗水。' : '',
    })
}

function addDocuments(store: Store, { UNIFIEDCODE, DISASTERNAME, LOCATION }: Rec, at: number) {
  const of = { UNIFIEDCODE, DISASTERNAME }
  const things = [
    '裂缝报警器',
    '铜锣',
    '手摇报警器',
    '雨量筒',
    '卷尺',
    '手电筒',
    '雨衣',
    '口哨',
    '对讲机',
    '警戒带',
    '急救包',
  ]
  things.forEach((EQUIPNAME, n) =>
    store.rows('QCQF_EQUIPMENT').push({
      GUID: guid('thing000', at * 100 + n),
      ...of,
      EQUIPNAME,
      EQUIPBRAND: ['川安', '蜀盾'][n % 2],
      EQUIPCODE: `QF-${n + 1}0`,
      EQUIPUNIT: '个',
      EQUIPNUM: (n % 3) + 1,
    }),
  )
  // The year is part of the id, so the factor must exceed four digits: the second point gets 12023
  // for 2023.
  for (const year of [2023, 2024, 2025])
    store.rows('QCQF_SANCHA').push({
      GUID: guid('sancha00', at * 10_000 + year),
      ...of,
      INVESTIGATEYEAR: String(year),
      PREDATE: `${year}-04-12`,
      FLOODDATE: `${year}-07-20`,
      AFTERDATE: `${year}-10-28`,
      OBJECTSCOPE: '坡脚居民6户23人及乡村公路约120米',
      HAZARDTYPE: '滑坡',
      SCALEFEATURE: '小型，土质，后缘拉裂缝两条',
      MONITORMEASURE: '降雨；雨季可能沿后缘裂缝继续蠕滑',
      MEASURES: '设立警示牌，封填裂缝，专人监测',
      TREATMENTSUGGESTION: '后缘修筑截水沟，雨季加密巡查',
      RUNSTATUS: '监测员在岗，记录完整，预警器具可用',
      CZWTJZGYJ: '撤离路线标牌一处损坏，限一周内更换',
      NDFZFAZXQK: '已按年度方案完成三次排查',
      FZYAZXQK: '汛期演练一次，参加18人',
      CZWTJGZJY: '部分住户手机号变更，应及时更新名册',
    })
  // Drill 1 was 160 days ago at level 乡镇级, and drill 2 was 320 days ago at level 村级.
  for (const n of [1, 2])
    store.rows('QCQF_YJDRILL').push({
      GUID: guid('drill000', at * 10 + n),
      ...of,
      DRILLLEVEL: ['村级', '乡镇级'][n % 2],
      LOCATION,
      DRILLFORM: '实地演练',
      DRILLDATE: dayFromNow(-n * 160 * DAY_MS),
      APPROVAL: '已报乡镇政府备案',
      OBJECTIVE: '熟悉预警信号和撤离路线',
      DRILLOBJECT: '受威胁住户',
      DRILLCONTENT: '预警、撤离、清点、安置',
      DRILLPEOPLE: '村干部、监测员、住户共32人',
      DRILLUNIT: '镇应急办、村委会',
      DRILLFUNDS: '2000元',
      ORGANIZATION: '指挥组、疏散组、医疗组',
      DRILLPLANS: '见防灾预案',
      DRILLSCRIPT: '鸣锣后十分钟内全部到达避险点',
      IMPLEMENTATION: '全部人员9分40秒到达',
      ASSESSMENT: '良好',
      ONSITECOMMENTS: '老人行动慢，需专人搀扶',
      POSTSUMMARY: '预警信号清楚，路线合理',
      SUGGESTIONS: '夜间再演练一次',
    })
  store.rows('QCQF_YJBXCS').push({
    GUID: guid('refuge00', at),
    UNIFIEDCODE,
    PLACENAME: '村小学操场',
    EVACUATIONROUTES: '沿村道向东，过石桥后上坡',
    EVACUATIONSIGNAL: '连续鸣锣',
    SAFEHAVEN: '操场入口已立牌',
  })
}

/**
 * HAZARDBASICINFO must be filled before this runs, because its first 14 rows become the watched
 * points.
 */
export function seedWatched(store: Store): void {
  // The fourth point is in the list of watched points, but has no other records.
  const points = store.rows('HAZARDBASICINFO').slice(0, 14)
  points.forEach((point, at) => {
    store
      .rows('QCQF_WATCHED')
      .push({ GUID: guid('watch000', at), UNIFIEDCODE: point.UNIFIEDCODE, PEOPLE: watcher.name })
    if (at === 3) return
    addPatrols(store, point, at)
    // Only the first three points get measurements and documents. Later points stop after their
    // patrols.
    if (at > 3) return
    addMeasurements(store, point, at)
    addDocuments(store, point, at)
  })
  const names = [
    '何敏',
    '罗军',
    '杨兰',
    '谢成',
    '邓平',
    '唐丽',
    '许强',
    '韩梅',
    '刘芳',
    '周伟',
    '李国华',
    '陈志强',
    '马超',
  ]
  const offices = ['都江堰市规划和自然资源局', '都江堰市应急管理局', '龙池镇人民政府']
  // The same index selects the office name and its `Dept` id, so people of one office share both.
  // Every fourth person has a landline, and the others have an empty `Telephone`.
  names.forEach((UserName, n) =>
    store.rows('CONTACTPERSON').push({
      ContactPeopleID: guid('contact0', n),
      UserName,
      LoginName: `lianxi${n + 1}`,
      DeptName: offices[n % 3],
      Dept: `org-${n % 3}`,
      Mobile: `1380003${String(n).padStart(4, '0')}`,
      Telephone: n % 4 ? '' : `028-8712${String(n).padStart(4, '0')}`,
    }),
  )
}
