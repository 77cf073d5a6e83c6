/* Hazard points with their survey records, survey projects, tasks and checks. Every start creates the same records. */
import { findDivision, findDivisionsBelow } from '../families/regions'
import { hazardKinds } from '../kinds'
import type { Rec, Store } from '../store'
import { demoUsers } from './accounts'
import { codeAt } from './dictionaries'
import { hazardCounties } from './places'
import { createSampleSurveyFields } from './records'

/**
 * The order matters to `seedHazards`: the first type supplies the project with the most points,
 * and the last one the project of the tasks.
 */
export const surveyProjectTypes = {
  A: '10万调查',
  D: '5万详查',
  B: '高位排查',
  C: '风险调查',
  Z: '1:1万地质灾害调查与风险区划',
  S: '1:5万地灾调查风险评价',
  E: '巡排查',
}

/**
 * The same kind and number give the same id on every start, so records can refer to each other
 * without a lookup. `guid('task', 8)` is "task0000-0000-4000-8000-000000000008". Kinds must differ
 * in their first eight characters.
 */
const guid = (kind: string, n: number) =>
  `${kind.padEnd(8, '0').slice(0, 8)}-0000-4000-8000-${String(n).padStart(12, '0')}`
const two = (n: number) => String(n).padStart(2, '0')
const names = [
  '青龙嘴',
  '白果坪',
  '石板沟',
  '老鹰岩',
  '大坪上',
  '磨子沟',
  '黄家湾',
  '水井坡',
  '观音岩',
  '二台子',
  '楠木沟',
  '回龙寺',
]

/** Fields that the survey records of all kinds have in common. */
function common(
  n: number,
  place: (typeof hazardCounties)[number],
  within: number,
  kind: (typeof hazardKinds)[number],
): Rec {
  // The code must belong to a county whose parents are a city and a province. The county also
  // needs at least one town, because the points are spread over its towns in turn.
  const county = findDivision(place.code)!
  const city = findDivision(county.parent)!
  const province = findDivision(city.parent)!
  const towns = findDivisionsBelow(place.code)
  const town = towns[within % towns.length]
  // Puts the points on a spiral around the place. A turn of 2.4 radians is close to the golden
  // angle, and the square root keeps the density even. Point 0 lies in the centre, point 4 is
  // 0.024 degrees away and point 25 is 0.06.
  const turn = within * 2.4
  const away = 0.012 * Math.sqrt(within)
  const longitude = (place.longitude + away * Math.cos(turn)).toFixed(6)
  const latitude = (place.latitude + away * Math.sin(turn)).toFixed(6)
  // The day stays between 1 and 27, so it is valid in every month. For `n` = 30 the date is
  // 2024-04-04.
  const day = `2024-${two((n % 9) + 1)}-${two((n % 27) + 1)}`
  // Positions in the level dictionaries, where 0 is the largest. Half of the points are of the
  // smallest level, and one in eight is of the largest.
  const level = [3, 3, 2, 3, 1, 3, 2, 0][n % 8]
  return {
    DISASTERUNITNAME: `${town.name}${names[n % names.length]}${kind.name}`,
    PROVINCE: province.code,
    PROVINCENAME: province.name,
    CITY: city.code,
    CITYNAME: city.name,
    COUNTY: county.code,
    COUNTYCODE: county.code,
    COUNTYNAME: county.name,
    TOWN: town.code,
    TOWNNAME: town.name,
    VILLAGE: `${['幸福', '红旗', '龙池', '金马'][n % 4]}村`,
    TEAM: `${(n % 6) + 1}组`,
    LOCATION: `${province.name}${city.name}${county.name}${town.name}`,
    LONGITUDE: longitude,
    LATITUDE: latitude,
    DISASTERLEVEL: codeAt('DISASTERLEVEL', level),
    DANGERLEVEL: codeAt('DANGERLEVEL', level),
    THREATENPEOPLE: String(8 + ((n * 7) % 90)),
    THREATENASSETS: String(40 + ((n * 37) % 900)),
    SURVEYHEADER: '陈志强',
    FILLTABLEPEOPLE: '何敏',
    VERIFYPEOPLE: '周伟',
    SURVEYDEPT: '四川省地质环境监测站',
    FILLTABLEDATE: day,
    CREATORTIME: `${day} 09:${two(n % 60)}:00`,
    OUTDOORCODE: `YW${String(n).padStart(4, '0')}`,
    INDOORCODE: `SN${String(n).padStart(4, '0')}`,
    MAPNAME: '灌县幅',
    MAPID: 'H48E001012',
    GROUPMONITORINGSTAFF: '李国华',
    GROUPMONITORINGSTAFFTEL: '13908040021',
    THREATENPEOPLEGD: '',
    THREATENPEOPLELD: '',
    YJPX: '清理坡面危石',
    ISWARNING: '已立两处',
    WHXMS: '',
  }
}

/** Creates the row of a hazard point in the list from its survey record. */
export function createPointListRow(survey: Rec, kindName: string): Rec {
  // Fields that the survey lacks are left out of the row instead of being set to undefined. Empty
  // texts are copied.
  const copiedFields = [
    ...['UNIFIEDCODE', 'PROVINCE', 'PROVINCENAME', 'CITY', 'CITYNAME', 'COUNTYNAME', 'TOWN', 'TOWNNAME', 'LOCATION'],
    ...['LONGITUDE', 'LATITUDE', 'DISASTERLEVEL', 'DANGERLEVEL', 'THREATENPEOPLE', 'THREATENASSETS', 'SCALELEVEL'],
    ...['OUTDOORCODE', 'INDOORCODE', 'F_PROJECTID', 'F_PROJECTNAME', 'FILLTABLEDATE', 'HIDDENDANGER'],
  ]
  return {
    ...Object.fromEntries(copiedFields.filter((key) => survey[key] !== undefined).map((key) => [key, survey[key]])),
    DISASTERTYPE: kindName,
    DISASTERNAME: survey.DISASTERUNITNAME ?? '',
    COUNTY: survey.COUNTY || survey.COUNTYCODE || '',
  }
}

/**
 * `common` and `createSampleSurveyFields` supply the content of one survey record per point, and
 * the tables get copies of it with different keys.
 */
export function seedHazards(store: Store): void {
  const surveyor = demoUsers.find((p) => p.account === 'diaocha')!
  // Each type gets two projects with consecutive numbers, so the seven types make 14 projects.
  const projects = Object.entries(surveyProjectTypes).flatMap(([type, name], t) =>
    ['都江堰市', '龙门山片区'].map((area, i) => ({
      id: guid('project', t * 2 + i + 1),
      type,
      name: `2024年${area}${name}项目`,
    })),
  )
  store.rows('PROJECT').push(...projects)

  // `n` counts through all counties and varies the content. `within` restarts in each county and
  // sets the position and the town.
  let n = 0
  const serials = new Map<string, number>()
  for (const place of hazardCounties)
    for (let within = 0; within < place.points; within++, n++) {
      // Every third point is of the first kind, and the others take the kinds in turn.
      const kind = hazardKinds[n % 3 ? n % hazardKinds.length : 0]
      const prefix = place.code + kind.code
      // Numbers the points separately for each county and kind, so each pair starts with 0001 and
      // no code occurs twice.
      serials.set(prefix, (serials.get(prefix) ?? 0) + 1)
      const UNIFIEDCODE = prefix + String(serials.get(prefix)).padStart(4, '0')
      // Most hazard points belong to the first project, so that its list has several pages.
      const project = place.code === '510181' ? projects[0] : projects[n % 12]
      const shared = common(n, place, within, kind)
      // Later entries win: the sample fields can replace shared ones, but not the code and the
      // project.
      const survey: Rec = {
        ...shared,
        ...createSampleSurveyFields(kind.table, n, Number(shared.THREATENPEOPLE)),
        UNIFIEDCODE,
        F_PROJECTID: project.id,
        F_PROJECTNAME: project.name,
      }
      // The project record, the row in the list and a check carry the same `SJLYID`, which
      // connects them.
      const projectKeys = { SJLY: '3', SJLYID: guid('survey', n + 1) }
      store
        .rows(`DCXM_${kind.table}`)
        .push({ ...survey, ...projectKeys, F_DCXMID: projectKeys.SJLYID, GUID: guid('record', n + 1) })
      // The base record refers to the point by its `UNIFIEDCODE` instead of a survey id, so these
      // keys must come after the spread.
      store.rows(kind.table).push({ ...survey, SJLY: '4', SJLYID: UNIFIEDCODE, GUID: guid('base', n + 1) })
      store.rows('HAZARDBASICINFO').push({
        ...createPointListRow(survey, kind.name),
        ...projectKeys,
        GUID: guid('point', n + 1),
        CREATETIME: survey.CREATORTIME,
        MODIFYTIME: survey.CREATORTIME,
        CREATEUSER: survey.SURVEYHEADER,
        MODIFYTYPE: ['A', 'I', 'U'][n % 3],
        AUDITSTATUS: ['', '0', '5', '', '1', '3'][n % 6],
        ISXH: 0,
      })
      // Keeps the points 1, 8, 15, 22 and so on.
      if (n % 7 !== 1) continue

      // Some hazard points have a task or a check, which needs its own copy of the survey record.
      const history = { ...survey, GUID: guid('history', n), SJLY: '2', SJLYID: guid('task', n) }
      // For an odd `n`, the `SJLYID` of this copy equals the `GUID` of the task below. Change both
      // together.
      store.rows(`${kind.table}_HISTORY`).push(history)
      const where = {
        UNIFIEDCODE,
        DISASTERTYPE: kind.name,
        LONGITUDE: survey.LONGITUDE,
        LATITUDE: survey.LATITUDE,
        LOCATION: survey.LOCATION,
        PROVINCE: survey.PROVINCE,
        PROVINCENAME: survey.PROVINCENAME,
        CITY: survey.CITY,
        CITYNAME: survey.CITYNAME,
        COUNTY: survey.COUNTY,
        COUNTYNAME: survey.COUNTYNAME,
        TOWN: survey.TOWN,
        TOWNNAME: survey.TOWNNAME,
      }
      // Points 1 and 15 get a task, points 8 and 22 a check. `projects.at(-2)` is the first
      // project of the last type.
      if (n % 2)
        store.rows('TASK_ASSIGNMENT').push({
          ...where,
          GUID: guid('task', n),
          DISASTERNAME: survey.DISASTERUNITNAME,
          TASKTIME: survey.CREATORTIME,
          STATUS: '待巡查',
          TASKTYPE: '巡排查',
          TASKUSERID: surveyor.userId,
          TASKUSERNAME: surveyor.name,
          DCRNAME: surveyor.name,
          PROJECTGUID: projects.at(-2)!.id,
          PROJECTNAME: projects.at(-2)!.name,
        })
      else
        store.rows('HC').push({
          ...where,
          GUID: guid('check', n),
          DISASTERUNITNAME: survey.DISASTERUNITNAME,
          HCZT: '待核查',
          HCR: surveyor.account,
          HCRREALNAME: surveyor.name,
          SBSJ: survey.CREATORTIME,
          UPDATETYPE: 'U',
          SJLY: '3',
          SJLYID: projectKeys.SJLYID,
        })
    }
}
