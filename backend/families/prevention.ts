/* Documents of hazard points: the prevention plan, the work card, and a card for each household. Also lists of the
   people in charge, of relocated households and of engineering works. */
import { randomUUID } from 'node:crypto'
import { filterRows, parseFilter, sortRows } from '../listing'
import { hazardPage, hazardResult, requireHazardUser, saveRefusal, saveResult } from '../reply'
import { isWomansName } from '../seed/records'
import type { Rec, Store } from '../store'
import type { Call, Family } from '../types'

/**
 * The unified code of a hazard point links these three tables to it. A point has one plan and one
 * work card, but can have many household cards.
 */
const PLAN = 'QCQF_DISASTERPREVENTIO'
const WORK = 'QCQF_WORKUNDERSTANDCARD'
const CARD = 'QCQF_ESCUNDERSTANDCARD'
const OFFICIAL = 'QCQF_ADMINISTRATIVE'
const WATCHER = 'QCQF_OBSERVATION'

/**
 * The same kind and number always give the same id, so one record can refer to another without a
 * lookup: kind 77617463 with 3 ends in 000000000003. Within a table, each number may be used only
 * once per kind.
 */
const guid = (kind: string, n: number) => `${kind}-0000-4000-8000-${String(n).padStart(12, '0')}`

/**
 * The position in this list also decides a person's phone number and id, so a change of order
 * changes both.
 */
const officials = ['刘建国', '王秀英', '赵永强', '蒋丽', '罗文斌', '唐小平', '邓海燕', '冯志刚', '曾勇', '彭芳', '肖军']
const watchers = [
  '李国华',
  '杨德明',
  '吴桂珍',
  '何长寿',
  '周正才',
  '徐玉兰',
  '孙大友',
  '马世全',
  '朱红',
  '胡天贵',
  '林秀',
]
const owners = [
  '张世明',
  '陈桂芳',
  '李万才',
  '王德富',
  '赵玉珍',
  '刘光荣',
  '黄素华',
  '周兴发',
  '吴秀兰',
  '徐大全',
  '孙福贵',
  '马秀英',
]
/**
 * The number is added to 1000 to keep four digits at the end: 3 gives 1003. Officials use numbers
 * from 0 and watchers from 50, so the two groups do not overlap while there are fewer than 51
 * officials.
 */
const phone = (n: number) => `1390804${String(1000 + n)}`

/**
 * Name, phone and id are all picked with the same remainder, so they describe one person. For n =
 * 12 and lists of 11 names, the index is 1, which gives the second official with `phone(1)` and
 * the second watcher with `phone(51)`. `seed` uses the same formulas for the tables of people, so
 * the ids and numbers agree.
 */
const planOf = (point: Rec, n: number): Rec => ({
  GUID: guid('706c616e', n),
  UNIFIEDCODE: point.UNIFIEDCODE,
  DISASTERTIME: '2018-07-11',
  STABILITYANALYSIS: '暴雨工况下欠稳定，坡体后缘裂缝有继续扩大的趋势。',
  TRIGGERFACTORS: '强降雨、坡脚开挖',
  GEOLOGICALENVIRONMENT: '斜坡坡度约35°，上部为粉质粘土夹碎石，下伏砂泥岩互层。',
  HIDDENPOINTTYPE: point.DISASTERTYPE,
  POTENTIALHAZARDS: `威胁${point.THREATENPEOPLE}人，财产${point.THREATENASSETS}万元`,
  DEFORMATIONHISTORICALE: '2018年雨季后缘出现拉张裂缝，长约40米，宽3至8厘米。',
  STATEPREDICTION: '裂缝24小时内加宽超过2厘米，或坡脚出现浑水。',
  MONITORMETHOD: '人工巡查、裂缝量测',
  MONITORCYCLE: '汛期每日一次，非汛期每周一次',
  MONITORRESPONSIBLE: officials[n % officials.length],
  MONITORRESPONSIBLETEL: phone(n % officials.length),
  GROUPMONITORINGSTAFF: watchers[n % watchers.length],
  GROUPMONITORINGSTAFFTEL: phone(50 + (n % watchers.length)),
  GROUPMONITORINGSTAFFID: guid('77617463', n % watchers.length),
  ALARMMETHOD: '手摇报警器、铜锣、电话',
  ALARMSIGNAL: '连续急促锣声',
  ALARMPEOPLE: watchers[n % watchers.length],
  ALARMTEL: phone(50 + (n % watchers.length)),
  BOOKESCAPINGLOCATION: '村委会前广场',
  EVACUATIONROUTES: '沿村道向东侧山脊撤离，不得经过沟口。',
  TREATMENTSUGGESTION: '修建截排水沟，清理坡面危石，汛前完成。',
})

/**
 * When this gets the same `n` as `planOf`, both documents name the same official and the same
 * watcher.
 */
const workOf = (point: Rec, n: number): Rec => ({
  GUID: guid('776f726b', n),
  UNIFIEDCODE: point.UNIFIEDCODE,
  PROVINCE: point.PROVINCE,
  OUTDOORCODE: point.OUTDOORCODE,
  LOCATION: point.LOCATION,
  TYPEANDSIZE: point.TYPEANDSIZE,
  TRIGGERFACTORS: '持续降雨',
  POTENTIALHAZARDS: `${point.THREATENPEOPLE}人及房屋、道路`,
  MONITORHEADER: officials[n % officials.length],
  MONITORHEADERTEL: phone(n % officials.length),
  MONITORMAJORSIGNS: '后缘裂缝加宽、坡脚渗水、树木歪斜',
  MONITORMEANSMETHODS: '卷尺量测裂缝，查看坡脚出水',
  STATEPREDICTION: '坡体发出异响，裂缝明显加宽',
  EVACUATIONCOMMANDPUBLISHER: '刘建国',
  EVACUATIONDUTYPHONE: '028-87120001',
  RISKUNITANDHEADER: '罗文斌',
  RISKUNIT: '镇应急救援中队',
  RISKDUTYPHONE: '028-87120002',
  PUBLICSECURITYUNITANDHEADER: '冯志刚',
  PUBLICSECURITYUNIT: '镇派出所',
  PUBLICSECURITYDUTYPHONE: '028-87120110',
  MEDICALCAREUNITHEADER: '邓海燕',
  MEDICALCAREUNIT: '镇卫生院',
  MEDICALCAREDUTYPHONE: '028-87120120',
  CARDRELEASUNIT: '都江堰市规划和自然资源局',
  CARDRELEASUNITTEL: '028-87130000',
  RELEASEDATE: '2024-04-20',
  CARDUNITSINDIVIDUALS: watchers[n % watchers.length],
  DATECARD: '2024-04-22',
  CARDUNITSINDIVIDUALSTEL: phone(50 + (n % watchers.length)),
})

/**
 * The card holds copies of values from the point, the plan and the work card, so a later change to
 * those does not reach it. Here `n` numbers the household, not the hazard point.
 */
function cardOf(point: Rec, plan: Rec, work: Rec, n: number): Rec {
  const members = [owners[n % owners.length], '杨小红', '张明']
  // One offset from 0 to 6 is added to all three ages, which keeps the gaps between them. For n =
  // 12 it is 5, so the ages are 57, 54 and 28.
  const ages = [52, 49, 23].map((age) => age + (n % 7))
  const slots = [1, 2, 3, 4, 5, 6, 7, 8]
  // Builds the eight numbered columns of one field. Slots 1 to 3 hold the members and slots 4 to 8
  // are empty text, so every column exists. The name `AGE1` gives `AGE11` to `AGE18`, while `AGE`
  // gives `AGE1` to `AGE8`; the former hold ages and the latter dates of birth, and they do not
  // collide.
  const of = (name: string, value: (at: number) => string) =>
    Object.fromEntries(slots.map((slot) => [`${name}${slot}`, slot <= 3 ? value(slot - 1) : '']))
  const copied = (record: Rec, ...fields: string[]) => Object.fromEntries(fields.map((field) => [field, record[field]]))
  return {
    GUID: guid('63617264', n),
    ...copied(point, 'UNIFIEDCODE', 'DISASTERNAME', 'DISASTERTYPE', 'OUTDOORCODE', 'PROVINCE'),
    HOUSEHOLDERNAME: members[0],
    HOUSEHOLDSIZE: '3',
    HOUSINGTYPE: ['砖混', '砖木', '土木'][n % 3],
    ADDRESS: `${point.TOWNNAME}幸福村${(n % 6) + 1}组${n + 1}号`,
    ...of('NAME', (at) => members[at]),
    ...of('SEX', (at) => (isWomansName(members[at]) ? '女' : '男')),
    ...of('AGE1', (at) => String(ages[at])),
    ...of('AGE', (at) => `${new Date().getFullYear() - ages[at]}-01-01`),
    SCALELEVEL: '小型',
    SCALE: '6.6万立方米',
    POSITIONALRELATIONSHIP: '位于滑坡前缘下方约30米',
    HOUSEHOLDNOTES: '家中有老人，撤离时由邻居协助。',
    ...copied(plan, 'TRIGGERFACTORS', 'MONITORRESPONSIBLE', 'MONITORRESPONSIBLETEL', 'ALARMSIGNAL', 'ALARMPEOPLE'),
    ...copied(plan, 'ALARMTEL', 'EVACUATIONROUTES'),
    LEAVEROUTES: '出门向右，沿村道到村委会前广场。',
    ...copied(work, 'RISKUNIT', 'RISKUNITANDHEADER', 'RISKDUTYPHONE', 'MEDICALCAREUNIT', 'MEDICALCAREUNITHEADER'),
    ...copied(work, 'MEDICALCAREDUTYPHONE', 'CARDRELEASUNIT', 'CARDRELEASUNITTEL'),
    CARDRELEASUNITHEADER: '王秀英',
    UPDATETIME: '2024-04-22',
  }
}

/**
 * The remainders keep the values in range: the month runs from 01 to 09, so the fixed zero before
 * it is always right. For n = 30 the month is 04, `MOVEDECIMAL` is 4 and `RESETTLEMENT` is 3, one
 * less as in every record.
 */
const relocationOf = (point: Rec, n: number): Rec => ({
  GUID: guid('6d6f7665', n),
  UNIFIEDCODE: point.UNIFIEDCODE,
  DISASTERNAME: point.DISASTERNAME,
  ANNUAL: '2023',
  XMMC: `${point.TOWNNAME}避险搬迁${n + 1}号`,
  HOUSEHOLDERNAME: owners[n % owners.length],
  MOVEDECIMAL: String(2 + (n % 4)),
  RESETTLEMENT: String(1 + (n % 4)),
  AZDMC: '幸福家园安置点',
  MINENATURE: '农业',
  BQYY: '受滑坡威胁',
  ISYH: '1',
  OLDHJDZ: `${point.LOCATION}幸福村2组`,
  JFDZ: `${point.LOCATION}幸福村2组14号`,
  JFMJ: '120',
  JFJD: point.LONGITUDE,
  JFWD: point.LATITUDE,
  ISDEMOLITION: '1',
  DEMOLITIONTIME: `2023-0${1 + (n % 9)}-15`,
  JFCCSM: '已拆除并复垦',
  NEWHJDZ: `${point.LOCATION}幸福家园`,
  XFDZ: `幸福家园${n + 1}栋`,
  XFMJ: '96',
  XFJD: '103.640000',
  XFWD: '31.010000',
  XFJCDATA: '2023-05-01',
  XFQRDATA: '2023-06-18',
  BZBZ: '4万元/户',
  FFDW: '镇人民政府',
  ZAZBTJE: '4',
  YFJE: '3',
  FFSJ: '2023-07-01',
  DFJR: '1',
  JSR: '蒋丽',
  JDLK: '否',
  SFWC: '1',
  SFYS: '1',
  SFGS: '0',
  SITUATION: '通水通电，离学校和卫生院更近。',
  IDENTITYWHY: '认同，原住房雨季不敢住人。',
  HXGZJY: '落实后续就业帮扶。',
})

/**
 * The number selects the stage. `seed` passes 0 to 5, so each of the three stages occurs twice.
 */
const worksOf = (point: Rec, n: number): Rec => ({
  GUID: guid('64616d73', n),
  UNIFIEDCODE: point.UNIFIEDCODE,
  DISASTERNAME: point.DISASTERNAME,
  ZLSTATE: ['立项', '施工', '竣工验收'][n % 3],
  ZLGCNAME: `${point.DISASTERNAME}治理工程`,
  XMJLXSJ: '2023-03-10',
  LOCATION: point.LOCATION,
  XMPFZJ: '180',
  XMFZDW: '都江堰市规划和自然资源局',
  XMPZBM: '四川省自然资源厅',
  XMPZWH: '川自然资函〔2023〕112号',
  XMJSDW: '四川省地质工程勘察院',
  XMXMRW: '抗滑桩12根，截排水沟260米。',
})

/**
 * The hazard points must already be in the store, because plans, cards, relocations and works are
 * all built from them.
 */
function seed(store: Store) {
  const points = store.rows('HAZARDBASICINFO')
  points.forEach((point, n) => {
    const kind = String(point.DISASTERTYPE)
    const added = { VILLAGE: '幸福村', TEAM: `${(n % 6) + 1}组`, X: '35412345.6', Y: '3437654.3' }
    // The point's own fields come last, so the sample values only fill in what a point does not
    // have.
    Object.assign(point, { ...added, TYPEANDSIZE: `${kind}，小型`, ...point })
  })
  const first = points.filter((point) => point.COUNTY === '510181')
  // Only the first 14 points of this county get documents. The others stay without, which gives
  // the list of points without documents something to show.
  first.slice(0, 14).forEach((point, n) => {
    const [plan, work] = [planOf(point, n), workOf(point, n)]
    store.rows(PLAN).push(plan)
    store.rows(WORK).push(work)
    // The first point gets 12 households, the next ones 2, 3, 1, 2 and so on.
    const households = n ? 1 + (n % 3) : 12
    // Each point has a block of 12 numbers for its cards, so the second point starts at 12. More
    // than 12 households for one point would run into the next block and repeat ids.
    for (let at = 0; at < households; at++) store.rows(CARD).push(cardOf(point, plan, work, n * 12 + at))
  })
  // The second point has so many relocated households that their list needs several pages.
  first.slice(0, 3).forEach((point, n) => {
    // Blocks of 30 numbers leave room for the 23 households of the second point, which take 30 to
    // 52.
    const moved = Array.from({ length: n === 1 ? 23 : 1 }, (_, at) => relocationOf(point, n * 30 + at))
    store.rows('BQBR').push(...moved)
    // The project table gets a copy with the same id, so a change to one row does not alter the
    // other.
    store.rows('BQBRPROJECTINFO').push({ ...moved[0] })
    store.rows('ZLGC').push(worksOf(point, n * 2), worksOf(point, n * 2 + 1))
    store.rows('ZLGCPROJECTINFO').push(worksOf(point, n * 2))
  })

  const home = { PROVINCENAME: '四川省', CITYNAME: '成都市', COUNTYNAME: '都江堰市' }
  const towns = ['青城山镇', '龙池镇', '天马镇']
  officials.forEach((NAME, n) =>
    store
      .rows(OFFICIAL)
      .push({ GUID: guid('6f666669', n), NAME, PHONE: phone(n), ...home, DEPTNAME: towns[n % towns.length] }),
  )
  // The id and the phone number must follow the formulas in `planOf`, because a plan refers to its
  // watcher through them.
  watchers.forEach((OBSERVATIONPEOPLE, n) =>
    store.rows(WATCHER).push({
      GUID: guid('77617463', n),
      OBSERVATIONPEOPLE,
      OBSERVATIONPHONE: phone(50 + n),
      ...home,
      DEPTNAME: towns[n % towns.length],
    }),
  )
}

const family: Family = (server) => {
  const { store } = server
  server.seed(seed)

  const pageOf = (c: Call, rows: Rec[]) =>
    hazardResult(hazardPage(sortRows(rows, c.body?.sidx, 'desc'), c.body?.page, c.body?.rows))
  // An absent or empty search text is part of every text, so a field that the user leaves blank
  // excludes nothing.
  const has = (value: unknown, part: unknown) => String(value ?? '').includes(String(part ?? ''))
  // A plan or a work card alone is enough. Household cards do not count.
  const planned = (code: unknown) => store.find(PLAN, 'UNIFIEDCODE', code) ?? store.find(WORK, 'UNIFIEDCODE', code)

  // ---- hazard points with their documents
  server.on('POST', '/api/TBL_HAZARDBASICINFOApi/GetPageListJsonQCQFSearchNew', (c) => {
    requireHazardUser(c)
    // These four fields are searched by part of their text further down, so they are kept away
    // from `filterRows`. Two of them name people, who are found in the plan.
    const { MONITORRESPONSIBLE, GROUPMONITORINGSTAFF, LOCATION, UNIFIEDCODE, ...query } = parseFilter(c.body?.queryJson)
    const people = ['MONITORRESPONSIBLE', 'MONITORRESPONSIBLETEL', 'GROUPMONITORINGSTAFF', 'GROUPMONITORINGSTAFFTEL']
    const rows = filterRows(store.rows('HAZARDBASICINFO'), query).flatMap((point) => {
      // An empty array makes `flatMap` drop the point.
      if (!planned(point.UNIFIEDCODE)) return []
      const plan = store.find(PLAN, 'UNIFIEDCODE', point.UNIFIEDCODE)
      // The result is a new object, so the people are not written into the stored point. A point
      // that has only a work card gets empty text in all four fields.
      return [{ ...point, ...Object.fromEntries(people.map((field) => [field, plan?.[field] ?? ''])) } as Rec]
    })
    const typed = { MONITORRESPONSIBLE, GROUPMONITORINGSTAFF, LOCATION, UNIFIEDCODE }
    return pageOf(
      c,
      rows.filter((row) => Object.entries(typed).every(([field, part]) => has(row[field], part))),
    )
  })
  // Returns the points that the search above leaves out, because both routes decide with
  // `planned`.
  server.on('POST', '/api/TBL_HAZARDBASICINFOApi/GetPageListJsonNoQCQF', (c) => {
    requireHazardUser(c)
    const rows = filterRows(store.rows('HAZARDBASICINFO'), parseFilter(c.body?.queryJson))
    return pageOf(
      c,
      rows.filter(({ UNIFIEDCODE }) => !planned(UNIFIEDCODE)),
    )
  })
  server.on('GET', '/api/TBL_HAZARDBASICINFOApi/RemoveFormTwo', (c) => {
    requireHazardUser(c)
    const code = c.query('keyValue')
    // All three tables are cleared before the counts are checked. Calling `drop` inside `some`
    // would stop at the first table that had rows. The hazard point itself stays.
    const deletedCounts = [PLAN, WORK, CARD].map((table) => store.drop(table, 'UNIFIEDCODE', code))
    return deletedCounts.some(Boolean) ? saveResult(code) : saveRefusal('数据不存在')
  })

  /** Updates the document of a hazard point, or adds it. A hazard point has only one document in each table. */
  function saveDocument(table: string, sent: Rec, UNIFIEDCODE: string): string {
    // The id is tried first, then the unified code, so a form sent without an id still updates the
    // existing document.
    const old = (sent.GUID && store.find(table, 'GUID', sent.GUID)) || store.find(table, 'UNIFIEDCODE', UNIFIEDCODE)
    // Sent fields replace old ones, and fields that were not sent keep their values. The last two
    // entries fix the code and the id; a sent id that matches no record is not used, and if there
    // is no old document a new id is made.
    const record = { ...old, ...sent, UNIFIEDCODE, GUID: old?.GUID ?? randomUUID() }
    store.put(table, 'GUID', record)
    return record.GUID
  }
  server.on('POST', '/api/TBL_HAZARDBASICINFOApi/QCQFSaveForm', (c) => {
    requireHazardUser(c)
    const { UNIFIEDCODE, entity, entity2 } = c.body as Rec
    // This check comes before both saves, so an incomplete request stores neither document.
    if (!UNIFIEDCODE || !entity || !entity2) return saveRefusal('统一编号不能为空！')
    return saveResult({ a: saveDocument(PLAN, entity, UNIFIEDCODE), b: saveDocument(WORK, entity2, UNIFIEDCODE) })
  })
  server.on('GET', '/api/TBL_HAZARDBASICINFO_YJApi/GetFormJsonFZYAB', (c) => {
    requireHazardUser(c)
    return hazardResult(store.find(PLAN, 'UNIFIEDCODE', c.query('keyValue')) ?? null)
  })

  server.on('POST', '/api/TBL_QCQF_ESCUNDERSTANDCARDApi/SaveForm', (c) => {
    requireHazardUser(c)
    const old = c.query('keyValue') && store.find(CARD, 'GUID', c.query('keyValue'))
    // The id of the card found by `keyValue` wins, then the id in the body, then a new one. Empty
    // text counts as absent.
    const GUID = (old && old.GUID) || c.body.GUID || randomUUID()
    return saveResult({ ...store.put(CARD, 'GUID', { ...c.body, GUID }) })
  })

  // ---- officials in charge of hazard points, and residents who observe them
  const people = (table: string, name: string) => (c: Call) => {
    requireHazardUser(c)
    // The search field is called `NAME` for both tables, while `name` gives the column to compare
    // it with, since watchers keep theirs in `OBSERVATIONPEOPLE`.
    const { NAME } = parseFilter(c.body?.queryJson)
    return pageOf(
      c,
      store.rows(table).filter((row) => has(row[name], NAME)),
    )
  }
  server.on('POST', '/api/TBL_QCQF_ADMINISTRATIVEApi/GetPageListJsonnew', people(OFFICIAL, 'NAME'))
  server.on('POST', '/api/TBL_QCQF_OBSERVATIONApi/GetPageListJson', people(WATCHER, 'OBSERVATIONPEOPLE'))
  server.on('POST', '/api/TBL_QCQF_OBSERVATIONApi/SaveForm', (c) => {
    requireHazardUser(c)
    // The form uses other names for two columns. They are renamed below, so that a saved watcher
    // has the same columns as the seeded ones.
    const { COUNTRYNAME, TOWNNAME, ...sent } = c.body as Rec
    const GUID = sent.GUID || randomUUID()
    store.put(WATCHER, 'GUID', { ...sent, GUID, COUNTYNAME: COUNTRYNAME, DEPTNAME: TOWNNAME })
    return saveResult(GUID)
  })

  // ---- engineering works
  server.on('GET', '/api/TBL_ZLGC/GetZLGTJResult', (c) => {
    requireHazardUser(c)
    // The matching works come back as one plain list, without pages or sorting.
    return hazardResult(filterRows(store.rows('ZLGC'), parseFilter(c.query('queryJson'))))
  })
  server.on('GET', '/api/TBL_ZLGC/GetXMLX', (c) => {
    requireHazardUser(c)
    return hazardResult(store.find('ZLGC', 'GUID', c.query('keyValue')) ?? null)
  })
}

export default family
