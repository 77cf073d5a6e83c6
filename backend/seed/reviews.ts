/* Declarations from different data sources, with their approvals. They fill several pages of a list. */
import { hazardKinds } from '../kinds'
import type { Rec, Store } from '../store'

interface Step {
  /** Level of the approval: 3 county, 2 city, 1 province. */
  SHJB: number
  ACCOUNT: string
  NAME: string
  SHYJ: string
}
const county: Step = { SHJB: 3, ACCOUNT: 'diaocha', NAME: '陈志强', SHYJ: '情况属实，同意上报。' }
const city: Step = { SHJB: 2, ACCOUNT: 'shiji', NAME: '刘芳', SHYJ: '材料齐全，同意。' }
const province: Step = { SHJB: 1, ACCOUNT: 'shengji', NAME: '周伟', SHYJ: '同意入库。' }

/** A declaration with its approval. `level`: the level that has to decide next, or 0 if all levels have approved it. */
interface Review {
  kind: string
  at?: number
  SJLY: string
  type: string
  level: number
  steps?: Step[]
  STATUS?: string
}
const reviews: Review[] = [
  { kind: '地面沉降', SJLY: '3', type: 'U', level: 2, steps: [county] },
  { kind: '崩塌', at: 1, SJLY: '2', type: 'U', level: 1, steps: [county, city] },
  { kind: '泥石流', at: 1, SJLY: '2', type: 'U', level: 0, steps: [county, city, province], STATUS: '1' },
  {
    kind: '斜坡',
    at: 1,
    SJLY: '2',
    type: 'D',
    level: 2,
    steps: [{ ...county, SHYJ: '坡体仍在变形，不予核销。' }],
    STATUS: '2',
  },
  ...Array.from({ length: 7 }, (_, n): Review => ({ kind: '滑坡', at: n + 1, SJLY: '2', type: 'U', level: 3 })),
  // Later entries are newer declarations. So the following entries are on the first page of the list.
  { kind: '斜坡', SJLY: '4', type: 'U', level: 3 },
  { kind: '地裂缝', SJLY: '7', type: 'A', level: 3 },
  { kind: '地面塌陷', SJLY: '6', type: 'D', level: 3 },
  { kind: '泥石流', SJLY: '5', type: 'D', level: 3 },
  { kind: '崩塌', SJLY: '3', type: 'D', level: 3 },
  { kind: '滑坡', SJLY: '1', type: 'A', level: 3 },
]

/**
 * Table with copies of survey records, made before a declaration changed them. The approval compares the survey record
 * of the declaration with the copy to find the changed fields. Both have the same `GUID`.
 */
export const EARLIER_SURVEYS_TABLE = 'SURVEY_BEFORE'

/** Adds a declaration, and the patrol that has made it. */
function addPatrol(store: Store, point: Rec, declaration: Rec, day: string): void {
  const { GUID: DECLAREGUID, STATETYPE, AUDITSTATUS } = declaration
  const writesOff = STATETYPE === 'D'
  const [GUID, TASKGUID] = ['patrol00', 'task0000'].map((what) => DECLAREGUID.replace('declared', what))
  const project = store.rows('PROJECT').findLast(({ type }) => type === 'E')!
  // The user corrects and submits a patrol again after its declaration was refused.
  const isRefused = AUDITSTATUS === '2'
  const ISYHDCHANGE = writesOff ? 3 : 2
  store.rows('DECLARE').push({
    ...declaration,
    DISASTERNAME: point.DISASTERUNITNAME,
    DISASTERLEVEL: point.DISASTERLEVEL,
    OCCURTIME: day,
    WXHS: '9',
    THREATENPEOPLE: '31',
    THREATENASSETS: '180',
    ...(writesOff ? { HXSM: '坡脚已修建挡墙，两年无变形' } : { WXDX: 'C', JBXX: '后缘裂缝加宽，坡脚新增两户居民' }),
    SBDWYJ: '情况属实',
    LXR: '何敏',
    SBDATE: day,
    EDITOR: '何敏',
  })
  store.rows('TASK_ASSIGNMENT').push({
    ...Object.fromEntries(Object.entries(declaration).filter(([field]) => !/STATE|STATUS|UNITNAME/.test(field))),
    GUID: TASKGUID,
    DISASTERNAME: point.DISASTERUNITNAME,
    TASKTIME: `${day} 08:00:00`,
    STATUS: isRefused ? '待巡查' : '已巡查',
    TASKTYPE: '巡排查',
    TASKUSERID: 'hemin',
    TASKUSERNAME: '何敏',
    PROJECTGUID: project.id,
    PROJECTNAME: project.name,
    XCRECORDGUID: GUID,
    DECLAREGUID,
    ISYHDCHANGE,
  })
  store.rows('XC_RECORD').push({
    GUID,
    TASKGUID,
    DECLAREGUID,
    ISYHDCHANGE,
    ISSUBMIT: isRefused ? '0' : '1',
    XCLEVEL: 'C',
    XCTIME: `${day} 09:00:00`,
    XCUNITNAME: '都江堰市地质环境监测站',
    XCPEOPLE: '何敏',
    XCINFO: writesOff ? '挡墙完好，坡面无裂缝' : '后缘裂缝加宽约3厘米，坡脚新建两户民房',
    STAYQUESTION: writesOff ? '' : '雨水可沿裂缝下渗',
    DEALWAY: writesOff ? '' : '已通知住户，并封填裂缝',
    NOTE: '',
  })
}

export function seedReviews(store: Store): void {
  reviews.forEach(({ kind, at = 0, SJLY, type, level, steps = [], STATUS = '3' }, n) => {
    const { table } = hazardKinds.find(({ name }) => name === kind)!
    const point = store.rows(`DCXM_${table}`)[at]!
    const key = (what: string) => `${what}-0000-4000-8000-${String(n + 1).padStart(12, '0')}`
    const day = `2024-10-${String(n + 1).padStart(2, '0')}`
    const declared = key('declared')
    const word = table.toLowerCase()
    const SJLYID = {
      1: `report-${word}`,
      3: point.F_DCXMID,
      5: `relocation-${word}`,
      6: `works-${word}`,
      7: `risk-${word}`,
    }[SJLY] as string | undefined

    const fields = [
      'UNIFIEDCODE',
      'DISASTERUNITNAME',
      'LOCATION',
      'LONGITUDE',
      'LATITUDE',
      'PROVINCE',
      'CITY',
      'COUNTY',
      'TOWN',
    ]
    const about: Rec = { ...Object.fromEntries(fields.map((field) => [field, point[field]])), DISASTERTYPE: kind }
    store.rows('AUDITINFO').push({
      ...about,
      GUID: key('review00'),
      BUSINESSID: declared,
      SJLY,
      SJLYID: SJLYID ?? declared,
      UPDATETYPE: type,
      LEVEL: level,
      STATUS,
      AUDITSTATUS: STATUS,
      SHRESULT: STATUS === '1' ? '1' : '',
      SBSJ: `${day} 09:30:00`,
      REPORTER: '',
      REPORTERNAME: '何敏',
    })
    steps.forEach((step, s) =>
      store.rows('AUDITFLOW').push({
        ...step,
        GUID: `${key('step0000')}-${s}`,
        AUDITGUID: key('review00'),
        SHRESULT: STATUS === '2' && s === steps.length - 1 ? '2' : '1',
        AUDITTIME: `${day} ${10 + s}:00:00`,
      }),
    )

    // Add the survey record of the declaration, and its copy from before the declaration.
    if (SJLY === '1' || SJLY === '2')
      for (const kept of [`${table}_HISTORY`, EARLIER_SURVEYS_TABLE])
        store.rows(kept).push({ ...point, GUID: key('history0'), SJLY, SJLYID: SJLYID ?? declared })
    if (SJLY === '2') addPatrol(store, point, { ...about, GUID: declared, STATETYPE: type, AUDITSTATUS: STATUS }, day)
    // Add the record of the write-off, which belongs to the survey project.
    if (SJLY === '3' && type === 'D') {
      const found = store.find('XIAOHAO', 'DCXM_GUID', `survey-${word}`)
      const relation = store.find('ZHRELATION', 'F_OBJECTID', `survey-${word}`)
      store.rows('XIAOHAO').push({ ...found, GUID: key('writeoff'), DCXM_GUID: SJLYID })
      store.rows('ZHRELATION').push({ ...relation, GUID: key('relation'), F_OBJECTID: SJLYID })
    }
  })
}
