/* Duty rosters, duty logs, check-ins, and warnings that users write. */
import { randomUUID } from 'node:crypto'
import { DAY_MS, dayFromNow } from '../clock'
import { parseFilter, newestFirst } from '../listing'
import { hazardPage, hazardResult, requireHazardUser, saveResult } from '../reply'
import { isWomansName } from '../seed/records'
import type { Rec } from '../store'
import type { Call, Family } from '../types'

const dayOf = (back: number) => dayFromNow(-back * DAY_MS)
const staff = [
  '周建军',
  '李秀英',
  '何文涛',
  '唐小兵',
  '蒋丽',
  '邓永强',
  '罗敏',
  '谢长江',
  '冯雪',
  '曾凡',
  '彭磊',
  '袁芳',
]

const duty: Family = (server) => {
  const { store } = server
  server.seed(() => {
    staff.forEach((NAME, n) =>
      store.rows('DUTYPEOPLE').push({
        GUID: `70656f70-0000-4000-8000-0000000000${String(n).padStart(2, '0')}`,
        NAME,
        SEX: isWomansName(NAME) ? 2 : 1,
        DEPTNAME: n % 2 ? '应急值班室' : '地质环境监测站',
        TEL: n === 2 ? '' : `028-8710${1000 + n}`,
        MOBILE: `1390000${1000 + n}`,
      }),
    )
    for (let back = 0; back < 20; back++)
      store.rows('DUTYLEADER').push({
        GUID: randomUUID(),
        DUTYDATE: `${dayOf(back)} 08:30:00`,
        PERSONDAILY: staff[back % staff.length],
        DUTYLEADER: staff[(back + 5) % staff.length],
        DAILYDUTYPHONE: '028-87101000',
      })
    for (let back = 1; back < 4; back++)
      store.rows('DUTYRECORD').push({
        GUID: randomUUID(),
        DUTYNAME: staff[back],
        DUTYDATE: `${dayOf(back)} 08:30:00`,
        DUTYTEL: '028-87101000',
        WEATHER: '小雨',
        PERSONJJ: staff[back + 1],
        PERSONJB: staff[back + 2],
        RBJS: '都江堰市',
        DUTYRECORDS: '巡查电话抽查12个点，全部在岗。',
        RESULTS: '无',
      })
    store.rows('QCQF_YJYB').push({
      GUID: randomUUID(),
      UNIFIEDCODE: '510181010001',
      DISASTERNAME: '青龙嘴滑坡',
      WARNINGTIME: `${dayOf(2)} 10:12:00`,
      WARNINGLEVEL: '橙色预警',
      WARNINGCONTENT: '后缘裂缝加宽，今晚有雨，请提前转移。',
    })
    store.rows('QIANDAO').push({
      GUID: randomUUID(),
      NAME: '陈志强',
      LoginName: 'diaocha',
      ADDTIME: `${dayOf(1)} 08:02:11`,
      STATUS: 1,
      LOCATION: '四川省成都市都江堰市银杏街道',
      LONGITUDE: '103.600000',
      LATITUDE: '31.050000',
    })
  })

  const paged = (c: Call, rows: Rec[], sort: string) => hazardPage(newestFirst(rows, sort), c.body?.page, c.body?.rows)
  server.on('POST', '/api/TBL_YJZS_DUTYLEADERApi/GetPageListJson', (c) => {
    requireHazardUser(c)
    const { StartTime = '', EndTime = '~' } = parseFilter(c.body?.queryJson)
    const within = ({ DUTYDATE }: Rec) => DUTYDATE.slice(0, 10) >= StartTime && DUTYDATE.slice(0, 10) <= EndTime
    return hazardResult(paged(c, store.rows('DUTYLEADER').filter(within), 'DUTYDATE'))
  })
  server.on('POST', '/api/TBL_YJZS_DUTYRECORDApi/GetPageListJson', (c) => {
    requireHazardUser(c)
    const { txt_Keyword = '' } = parseFilter(c.body?.queryJson)
    const found = store.rows('DUTYRECORD').filter(({ DUTYNAME }) => String(DUTYNAME).includes(txt_Keyword))
    return hazardResult(paged(c, found, 'DUTYDATE'))
  })
  server.on('GET', '/api/TBL_YJZS_DUTYRECORDApi/GetFormJson', (c) => {
    requireHazardUser(c)
    return hazardResult(store.find('DUTYRECORD', 'GUID', c.query('keyValue')) ?? null)
  })
  server.on('POST', '/api/TBL_YJZS_DUTYRECORDApi/SaveEntity', (c) => {
    requireHazardUser(c)
    const GUID = randomUUID()
    store.rows('DUTYRECORD').push({ ...c.body, GUID })
    return saveResult(GUID)
  })
  server.on('POST', '/api/TBL_YJZS_PEOPLEApi/GetPageListJson', (c) => {
    requireHazardUser(c)
    const { txt_Keyword = '' } = parseFilter(c.body?.queryJson)
    const found = store
      .rows('DUTYPEOPLE')
      .filter(({ NAME, TEL, MOBILE }) => [NAME, TEL, MOBILE].some((text) => String(text).includes(txt_Keyword)))
    const { records, ...page } = hazardPage(found, c.body?.page, c.body?.rows)
    return hazardResult({ ...page, counts: records })
  })

  server.on('GET', '/api/TBL_QCQF_YJYBApi/GetPageListJson', (c) => {
    requireHazardUser(c)
    const { DISASTERNAME = '' } = parseFilter(c.query('queryJson'))
    const found = store.rows('QCQF_YJYB').filter((row) => String(row.DISASTERNAME).includes(DISASTERNAME))
    return hazardResult(hazardPage(newestFirst(found, 'WARNINGTIME'), c.query('page'), c.query('rows')))
  })
  server.on('GET', '/api/TBL_QCQF_YJYBApi/GetFormJson', (c) => {
    requireHazardUser(c)
    return hazardResult(JSON.stringify(store.find('QCQF_YJYB', 'GUID', c.query('keyValue')) ?? null))
  })
  server.on('POST', '/api/TBL_QCQF_YJYBApi/SaveForm', (c) => {
    requireHazardUser(c)
    const GUID = randomUUID()
    store.rows('QCQF_YJYB').push({ ...c.body, GUID })
    return saveResult(GUID)
  })

  const findCheckIns = (c: Call) => {
    const { LOGINNAME = '', STARTTIME = '', ENDTIME = '' } = parseFilter(c.body?.queryJson ?? c.query('queryJson'))
    return store
      .rows('QIANDAO')
      .filter((row) => row.LoginName === LOGINNAME)
      .filter(({ ADDTIME }) => ADDTIME >= STARTTIME && (!ENDTIME || ADDTIME <= ENDTIME))
  }
  server.on('POST', '/api/TBL_QIANDAOApi/GetPageList', (c) => {
    requireHazardUser(c)
    return hazardResult(paged(c, findCheckIns(c), 'ADDTIME'))
  })
  server.on('GET', '/api/TBL_QIANDAOApi/GetList', (c) => {
    requireHazardUser(c)
    return hazardResult(findCheckIns(c))
  })
  server.on('GET', '/api/TBL_QIANDAOApi/GetFormData', (c) => {
    requireHazardUser(c)
    return hazardResult(store.find('QIANDAO', 'GUID', c.query('keyValue')) ?? null)
  })
  server.on('POST', '/api/TBL_QIANDAOApi/SaveForm', (c) => {
    requireHazardUser(c)
    const GUID = randomUUID()
    store.rows('QIANDAO').push({ ...c.body, GUID })
    return saveResult(GUID)
  })
}

export default duty
