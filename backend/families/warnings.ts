/* Weather and monitoring warnings, newest first. */
import { timeOnDay } from '../clock'
import { hazardPage, hazardResult, requireHazardUser, saveResult } from '../reply'
import type { Family } from '../types'

/** Day of the month (1 to 31) of the date that is `days` days from today. */
const dayOf = (days: number) => Number(timeOnDay(days, 0).slice(8, 10))

const warnings = [
  {
    GUID: '77617200-0000-4000-8000-000000000001',
    ALARMTIME: timeOnDay(-1, 16),
    PUBLISHUSER: '成都市自然资源局,成都市气象局',
    FORECASTERWORD: `预计${dayOf(-1)}日20时至${dayOf(0)}日20时，都江堰、彭州、大邑等地发生降雨诱发地质灾害的可能性较大，请加强巡查，必要时提前转移。`,
    DESCRIPTION: '',
    DISTICNTNAME: '成都市',
    LEVEL1: '3',
    YJTYPE: '气象预警',
  },
  {
    GUID: '77617200-0000-4000-8000-000000000002',
    ALARMTIME: timeOnDay(-1, 9),
    PUBLISHUSER: '都江堰市地质环境监测站',
    FORECASTERWORD: '',
    DESCRIPTION: '裂缝计2小时位移12.4毫米，超过橙色预警阈值，请派员现场核查。',
    DISTICNTNAME: '银杏街道青龙嘴滑坡',
    LEVEL1: '3',
    YJTYPE: '监测预警',
  },
  {
    GUID: '77617200-0000-4000-8000-000000000003',
    ALARMTIME: timeOnDay(-4, 17.5),
    PUBLISHUSER: '四川省自然资源厅',
    FORECASTERWORD: '未来24小时盆地西部有大雨到暴雨，发生地质灾害的风险较高。',
    DESCRIPTION: '',
    DISTICNTNAME: '四川省',
    LEVEL1: '2',
    YJTYPE: '气象预警',
  },
  {
    GUID: '77617200-0000-4000-8000-000000000004',
    ALARMTIME: timeOnDay(-8, 6),
    PUBLISHUSER: '彭州市地质环境监测站',
    FORECASTERWORD: '',
    DESCRIPTION: '倾角计持续增大。',
    DISTICNTNAME: '龙门山镇石板沟泥石流',
    LEVEL1: '1',
    YJTYPE: '监测预警',
  },
].map((warning) => ({
  ...warning,
  DISTRICTCODE: '510100',
  RECORDTIME: warning.ALARMTIME,
  CREATETIME: warning.ALARMTIME,
  SIGNSTATE: '0',
  FILEPATH: '',
}))

const family: Family = (server) => {
  server.seed((store) => store.rows('WARNINGRESULT').push(...warnings.map((warning) => ({ ...warning }))))
  server.on('POST', '/api/TBL_QXYB_RESULT/GetResult', (c) => {
    requireHazardUser(c)
    return hazardResult(hazardPage(server.store.rows('WARNINGRESULT'), c.body?.page, c.body?.rows))
  })
  server.on('GET', '/api/TBL_QXYB_RESULT/GetFormJson', (c) => {
    requireHazardUser(c)
    return hazardResult(JSON.stringify(server.store.find('WARNINGRESULT', 'GUID', c.query('keyValue')) ?? null))
  })
  server.on('POST', '/api/TBL_YJ_RESULT/SaveForm', (c) => {
    requireHazardUser(c)
    const warning = server.store.find('WARNINGRESULT', 'GUID', c.query('keyValue'))
    if (warning) Object.assign(warning, c.body)
    return saveResult(c.query('keyValue'))
  })
  server.on('GET', '/api/TBL_HAZARDBASICINFOApi/UpdateReadByUser', (c) => {
    requireHazardUser(c)
    return saveResult('')
  })
}

export default family
