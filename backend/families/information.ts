/* Articles, questions with answers, and news, which the field staff of the hazard side write for each other. */
import { randomUUID } from 'node:crypto'
import { timeOnDay, timeFromNow } from '../clock'
import { parseFilter, newestFirst } from '../listing'
import { hazardPage, hazardResult, requireHazardUser, saveResult } from '../reply'
import type { Rec } from '../store'
import type { Family } from '../types'

/** Date of entry number `n`: yesterday for the newest entry, and one day earlier for each further entry. */
const day = (n: number) => timeOnDay(-1 - n, 9.5)

/**
 * Each entry is a title and its text. The position `n` ends the GUID and sets the age, so the
 * newest article comes first. Keep to ten entries: `n` is the last of twelve digits in the GUID,
 * and a two-digit `n` would make it too long.
 */
const articles = [
  [
    '滑坡来临前的征兆',
    '山坡前缘土体上隆、坡脚湿润或出现新的泉水、坡上树木歪斜，都是滑坡将要发生的征兆。发现后立即报告，并向滑坡两侧撤离。',
  ],
  ['雨季夜间怎样值守', '每两小时查看一次裂缝和坡脚，听到异响先撤人再查看；手电、哨子和雨衣放在门边。'],
  ['泥石流逃生的方向', '向沟谷两侧的山坡上跑，不要顺沟向下游跑，也不要躲在有滚石和大量堆积物的陡坡下。'],
]
/**
 * Each category name is stored as both `F_Category` and `F_CategoryId`, so a client filters by
 * sending this exact text. The positions of category and title form the last two digits of the id,
 * so each must stay below ten.
 */
const news = {
  行业新闻: ['全省汛期地质灾害防治工作部署会召开', '无人机巡查覆盖全部高位隐患点'],
  政策信息: ['地质灾害隐患点动态管理办法印发'],
  防灾知识: ['一张图看懂地质灾害预警等级'],
  通知公告: ['关于做好强降雨期间加密巡查的通知', '本月值班安排', '监测设备检修通知'],
}

const family: Family = (server) => {
  const { store } = server
  server.seed(() => {
    articles.forEach(([TITLE, CONTEND], n) =>
      store
        .rows('KNOWLEDGE')
        .push({ GUID: `6b6e6f77-0000-4000-8000-00000000000${n}`, TITLE, CONTEND, SENDTIME: day(n) }),
    )
    const question = '71756573-0000-4000-8000-000000000001'
    const author = { USERNAME: '陈志强', DISTRCITCODE: '510181', DISTRCITNAME: '都江堰市', TELEPHONE: '13800000004' }
    store.rows('QUESTION').push({
      GUID: question,
      PROBLEMNAME: '裂缝计被牲畜碰歪怎么处理？',
      PEOBLEMTYPE: '',
      CREATEDATE: day(1),
      ...author,
      DESCRIBTION: '青龙嘴3号裂缝计昨晚被牛碰歪，读数跳了20毫米，是自己扶正还是等维护人员？',
    })
    // The order matters here: `USERNAME` and `DISTRCITNAME` come after the spread and replace the
    // values of `author`. `PEOBLEMGUID` ties the answer to the question above.
    store.rows('ANSWER').push({
      GUID: '616e7377-0000-4000-8000-000000000001',
      PEOBLEMGUID: question,
      ANSWERTIME: day(0),
      ...author,
      USERNAME: '刘芳',
      DISTRCITNAME: '成都市',
      ANSWER: '先拍照，不要自己扶正，打设备上的维护电话，当天人工量测一次代替。',
    })
    // The age is the sum of both positions. The second title of the fourth category has c = 3 and
    // n = 1, so it gets `day(4)`, five days back.
    Object.entries(news).forEach(([category, titles], c) =>
      titles.forEach((F_FullHead, n) =>
        store.rows('NEWS').push({
          F_NewsId: `6e657773-0000-4000-8000-0000000000${c}${n}`,
          F_FullHead,
          F_AuthorName: '成都市自然资源局',
          F_CreateDate: day(c + n),
          F_ReleaseTime: day(c + n),
          F_Image: '',
          F_Category: category,
          F_CategoryId: category,
          F_NewsContent: `<p>${F_FullHead}。</p><p>请各乡镇、各监测点负责人知悉，并结合本辖区情况落实到人。</p>`,
        }),
      ),
    )
  })

  server.on('GET', '/api/TBL_KNOWLEDGE/GetPageListJson', (c) => {
    requireHazardUser(c)
    return hazardResult(hazardPage(newestFirst(store.rows('KNOWLEDGE'), 'SENDTIME'), c.query('page'), c.query('rows')))
  })
  server.on('GET', '/api/TBL_KNOWLEDGE/GetFormJson', (c) => {
    requireHazardUser(c)
    // An unknown key is not refused: the result carries an explicit null.
    return hazardResult(store.find('KNOWLEDGE', 'GUID', c.query('keyValue')) ?? null)
  })
  server.on('POST', '/api/TBL_KNOWLEDGE/SaveForm', (c) => {
    requireHazardUser(c)
    const GUID = randomUUID()
    // The new GUID comes after the spread, so it replaces any key in the body. Sending the same
    // article twice therefore stores two rows.
    store.rows('KNOWLEDGE').push({ ...c.body, GUID })
    return saveResult(GUID)
  })

  server.on('GET', '/api/TBL_QZ_FEEDBACK/GetPageListJson', (c) => {
    requireHazardUser(c)
    const { txt_Key = '' } = parseFilter(c.query('queryJson'))
    // Without `txt_Key` the search text is empty, which every string includes, so all questions
    // stay. `Count` is worked out per request on a copy of the row and never stored, so it can't
    // go stale when answers arrive.
    const rows = store
      .rows('QUESTION')
      .filter((q) => [q.PROBLEMNAME, q.DISTRCITNAME, q.DESCRIBTION].some((text) => String(text).includes(txt_Key)))
      .map((q) => ({ ...q, Count: store.rows('ANSWER').filter((a) => a.PEOBLEMGUID === q.GUID).length }))
    return hazardResult(hazardPage(newestFirst(rows, 'CREATEDATE'), c.query('page'), c.query('rows')))
  })
  server.on('GET', '/api/TBL_QZ_FEEDBACK/GetFormJson', (c) => {
    requireHazardUser(c)
    return hazardResult(store.find('QUESTION', 'GUID', c.query('keyValue')) ?? null)
  })
  server.on('GET', '/api/TBL_QZ_FEEDBACK/GetQzAnswerByPID', (c) => {
    requireHazardUser(c)
    return hazardResult(newestFirst(store.rows('ANSWER'), 'ANSWERTIME').filter((a) => a.PEOBLEMGUID === c.query('pid')))
  })
  // The client creates the key of a new record, so a record that is sent twice is stored only once.
  for (const [operation, table] of [
    ['SaveForm', 'QUESTION'],
    ['SaveAnswerForm', 'ANSWER'],
  ] as const)
    server.on('POST', `/api/TBL_QZ_FEEDBACK/${operation}`, (c) => {
      requireHazardUser(c)
      store.put(table, 'GUID', c.body)
      return saveResult(c.body.GUID)
    })

  server.on('POST', '/api/NewsApi/GetPageList', (c) => {
    requireHazardUser(c)
    // Each missing field becomes an empty string, which switches its filter off below. The
    // optional chaining lets a request without a body list all news.
    const { CategoryId = '', KeyWord = '', STARTTIME = '', ENDTIME = '' } = parseFilter(c.body?.queryJson)
    // Cuts off the time and turns yyyy-mm-dd into yyyy/mm/dd. With zero-padded parts, comparing
    // text then equals comparing dates, provided the client sends its limits in the same form.
    // Both limits are inclusive, so news released late on the day of `ENDTIME` still matches.
    const on = (row: Rec) => String(row.F_ReleaseTime).slice(0, 10).replaceAll('-', '/')
    const rows = store
      .rows('NEWS')
      .filter((row) => !CategoryId || row.F_CategoryId === CategoryId)
      .filter((row) => row.F_FullHead.includes(KeyWord))
      .filter((row) => (!STARTTIME || on(row) >= STARTTIME) && (!ENDTIME || on(row) <= ENDTIME))
    return hazardResult(hazardPage(newestFirst(rows, 'F_ReleaseTime'), c.body?.page, c.body?.rows))
  })
  server.on('GET', '/api/NewsApi/GetEntity', (c) => {
    requireHazardUser(c)
    return hazardResult(store.find('NEWS', 'F_NewsId', c.query('keyValue')) ?? null)
  })
  server.on('POST', '/api/NewsApi/SaveForm', (c) => {
    requireHazardUser(c)
    const F_NewsId = randomUUID()
    // The fields after the spread override the body, so a picture sent by the client is dropped.
    // `||` also replaces an empty `F_CreateDate` with the current time, because the list sorts and
    // filters by `F_ReleaseTime`.
    store.rows('NEWS').push({ ...c.body, F_NewsId, F_Image: '', F_ReleaseTime: c.body.F_CreateDate || timeFromNow() })
    return saveResult(F_NewsId)
  })
}

export default family
