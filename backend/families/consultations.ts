/* Consultations: online meetings of experts about a hazard point. A consultation connects a record with a group of the
   messaging service. Users who are not members of the group see only the record. */
import { randomUUID } from 'node:crypto'
import { MINUTE_MS, timeFromNow } from '../clock'
import { createPdf } from '../pdf'
import { hazardPage, hazardResult, requireHazardUser, saveRefusal, saveResult } from '../reply'
import { demoUsers } from '../seed/accounts'
import type { Rec } from '../store'
import type { Family } from '../types'

const [surveyor, city, province] = ['diaocha', 'shiji', 'shengji'].map((account) =>
  demoUsers.find((person) => person.account === account)!,
) as [(typeof demoUsers)[0], (typeof demoUsers)[0], (typeof demoUsers)[0]]

/** Messages of the first consultation: minutes ago, sender, and text or file. */
const conversation: [ago: number, who: (typeof demoUsers)[0], payload: Rec | string][] = [
  [190, city, '青龙嘴滑坡后缘裂缝今早加宽到12厘米，请各位看看要不要提前撤离。'],
  [188, surveyor, '我在现场，坡脚有浑水渗出，昨天还没有。'],
  [186, province, '渗水点离坡脚公路多远？'],
  [184, surveyor, '大约15米，公路还在通车。'],
  [183, province, '先断路。裂缝两侧各打三根桩，每小时量一次。'],
  [60, surveyor, '桩已打好，第一次读数：1号32.4，2号28.1，3号30.0。'],
  [59, city, '8户31人已经通知，晚饭前全部到村小学。'],
  [20, province, '把上次勘查的剖面发给大家，照着剖面看渗水的位置。'],
]

const family: Family = (server) => {
  const { store } = server
  const all = () => store.rows('YJHS')

  server.seed(() => {
    const add = (n: number, HSNAME: string, STATUS: number, ago: number, REMARKS: string, members: string[]) => {
      const CHATID = `@TGS#demo${n}`
      all().push({
        YJHSID: `796a6873-0000-4000-8000-00000000000${n}`,
        CHATID,
        HSNAME,
        STATUS,
        REMARKS,
        HSTIME: timeFromNow(-ago * MINUTE_MS),
        LONGITUDE: 103.6213,
        LATITUDE: 31.0492,
        DISASTERNAME: '',
        DISTRICTCODE: '',
        DISTRICTNAME: '',
        LOCATION: '',
        LEADINGFACTORS: '',
      })
      store.rows('imGroup').push({ groupID: CHATID, name: HSNAME.slice(0, 8), ownerID: city.userId, members })
      return CHATID
    }
    for (const { userId, name } of [surveyor, city, province]) store.rows('imUser').push({ userID: userId, nick: name })
    const everybody = [city, surveyor, province].map(({ userId }) => userId)
    const group = add(1, '青龙嘴滑坡应急会商', 0, 192, '雨停前每小时报一次读数。', everybody)
    add(2, '石板沟泥石流复盘', 1, 9 * 1440, '', everybody)
    add(3, '省级专家组例会', 0, 3 * 1440, '', [city.userId, province.userId])

    const name = '青龙嘴滑坡剖面.pdf'
    const lines = [
      '青龙嘴滑坡 1-1′ 剖面',
      '后缘高程 1042 米，坡脚高程 968 米',
      '滑带埋深 8 至 11 米，粉质黏土',
      '坡脚渗水点高程 971 米',
    ]
    const file = server.keepFile({ field: 'file', name, type: 'application/pdf', data: createPdf(lines) })
    const messages: typeof conversation = [...conversation, [19, province, { fileUrl: file, fileName: name }]]
    messages.forEach(([ago, { userId, name: nick }, payload], n) =>
      store.rows('imMessage').push({
        ID: `demo-${n}`,
        from: userId,
        to: group,
        nick,
        time: Math.floor((Date.now() - ago * MINUTE_MS) / 1000),
        payload: typeof payload === 'string' ? { text: payload } : payload,
      }),
    )
  })

  server.on('POST', '/api/YJHSApi/GetYJHSPageListJson', (c) => {
    requireHazardUser(c)
    const { HSNAME = '' } = JSON.parse(c.body.queryJson || '{}')
    const rows = all()
      .filter((row) => String(row.HSNAME).includes(HSNAME))
      .sort((a, b) => String(b.HSTIME).localeCompare(String(a.HSTIME)))
    return hazardResult(hazardPage(rows, c.body.page, c.body.rows))
  })
  server.on('GET', '/api/YJHSApi/GetListById', (c) => {
    requireHazardUser(c)
    return hazardResult(all().filter((row) => row.YJHSID === c.query('YJHSID')))
  })
  server.on('POST', '/api/YJHSApi/SaveYJHSForm', (c) => {
    requireHazardUser(c)
    const key = c.query('keyValue')
    if (key && !store.find('YJHS', 'YJHSID', key)) return saveRefusal('会商不存在')
    const YJHSID = key || randomUUID()
    store.put('YJHS', 'YJHSID', { ...c.body, YJHSID })
    return saveResult(YJHSID)
  })
  server.on('POST', '/api/YJHSApi/RemoveYJHSByHsId', (c) => {
    requireHazardUser(c)
    return store.drop('YJHS', 'YJHSID', c.query('hsId')) ? saveResult(c.query('hsId')) : saveRefusal('会商不存在')
  })
}

export default family
