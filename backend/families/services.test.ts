import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { clientHeader, encrypt, openSession, requestToken } from '../client'
import { digestOf } from '../passwords'
import { demoPassword } from '../seed/accounts'
import { createServer, type StandIn } from '../server'
import type { Rec } from '../store'

let server: StandIn
let token: string
let bearer: string
beforeAll(async () => (server = await createServer()))
afterAll(() => server.close())
beforeEach(async () => {
  server.reset()
  const session = await openSession(server.origin, 'diaocha', demoPassword)
  token = (session.userInfo as Rec).token
  bearer = `bearer ${session.access_token}`
})

async function hazard(path: string, body?: unknown) {
  const reply = await fetch(`${server.origin}//api/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { authorization: token, 'content-type': 'application/json' },
    body: body ? JSON.stringify(body) : undefined,
  })
  return ((await reply.json()) as Rec).Result
}
const training = async (path: string, body: unknown, headers = {}) =>
  (await (
    await fetch(server.origin + path, {
      method: 'POST',
      headers: { ...clientHeader, 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
  ).json()) as Rec

const list = (query: Rec, more: Rec = {}) =>
  hazard('TBL_DCXM_HAZARDBASICINFOApi/GetPageListJson', {
    page: 1,
    rows: 10,
    sidx: 'MODIFYTIME',
    sord: 'desc',
    ...more,
    queryJson: JSON.stringify(query),
  })

it('the list of hazard points can be filtered and read page by page', async () => {
  const [project] = (
    await hazard('JYGC_PROJECTBASEINFOApi/GetProjectTree?queryJson=%7B%22PROJECTTYPE%22:%22A%22%7D')
  ).resultdata.TreeNodes.filter((n: Rec) => n.parentId)
  const all = await list({ F_PROJECTID: project.id, txt_Key: '', ISHXGS: '1' })
  expect(all.records).toBe(project.count)
  expect(all).toMatchObject({ page: 1, total: Math.ceil(project.count / 10) })
  const last = await list({ F_PROJECTID: project.id }, { page: all.total })
  expect(last.rows).toHaveLength(project.count - 10 * (all.total - 1))

  const slides = await list({ DISASTERTYPE: '滑坡', PROVINC: '510000', THREATENPEOPLEBEGIN: '50' })
  expect(slides.records).toBeGreaterThan(0)
  for (const row of slides.rows) {
    expect(row).toMatchObject({ DISASTERTYPE: '滑坡', PROVINCE: '510000' })
    expect(Number(row.THREATENPEOPLE)).toBeGreaterThanOrEqual(50)
  }
  expect((await list({ txt_Key: '没有这个点' })).records).toBe(0)
})

it('a saved survey updates the list of hazard points, and a survey that is sent twice adds only one point', async () => {
  const row = (await list({ DISASTERTYPE: '滑坡' })).rows[0]
  const record = await hazard(`TBL_DCXM_LANDSLIPApi/GetFormJson?keyValue=${row.SJLYID}`)
  expect(record.UNIFIEDCODE).toBe(row.UNIFIEDCODE)
  const changed = { ...record, DISASTERUNITNAME: '改名滑坡', NOT_KNOWN: 'x' }
  expect((await hazard(`TBL_DCXM_LANDSLIPApi/SaveBySH?keyValue=${row.SJLYID}`, changed)).type).toBe(1)
  expect(await hazard(`TBL_DCXM_LANDSLIPApi/GetFormJson?keyValue=${row.SJLYID}`)).toMatchObject(changed)
  expect((await list({ txt_Key: '改名滑坡' })).rows[0]).toMatchObject({ UNIFIEDCODE: row.UNIFIEDCODE, MODIFYTYPE: 'U' })
  // The server also copies the change to the hazard point's own survey record.
  const own = (code: string) => hazard(`TBL_LANDSLIPApi/GetFormJson?keyValue=${code}`)
  expect(await own(row.UNIFIEDCODE)).toMatchObject({ DISASTERUNITNAME: '改名滑坡', SJLY: '4' })

  const serial = await hazard('TBL_HAZARDBASICINFOApi/GetMaxCodeNew?xzqh=510181')
  const fresh = { UNIFIEDCODE: `51018101${serial}`, GUID: 'made-on-the-phone', DISASTERUNITNAME: '新滑坡' }
  const first = await hazard('TBL_DCXM_LANDSLIPApi/SaveBySH?keyValue=', fresh)
  const again = await hazard('TBL_DCXM_LANDSLIPApi/SaveBySH?keyValue=', fresh)
  expect(again).toEqual(first)
  expect((await list({ txt_Key: '新滑坡' })).records).toBe(1)
  expect(await own(fresh.UNIFIEDCODE)).toMatchObject({ DISASTERUNITNAME: '新滑坡', SJLY: '4' })
  // Changing the code of a hazard point updates its records and creates no second point.
  const moved = { ...fresh, UNIFIEDCODE: fresh.UNIFIEDCODE.replace(/.$/, 'X') }
  await hazard(`TBL_DCXM_LANDSLIPApi/SaveBySH?keyValue=${first.resultdata}`, moved)
  expect([await own(fresh.UNIFIEDCODE), await own(moved.UNIFIEDCODE)]).toMatchObject([null, { SJLY: '4' }])
  await hazard(`TBL_DCXM_LANDSLIPApi/SaveBySH?keyValue=${first.resultdata}`, fresh)
  const stranger = { ...fresh, GUID: 'another' }
  expect((await hazard('TBL_DCXM_LANDSLIPApi/SaveBySH?keyValue=', stranger)).type).toBe(0)

  await hazard(`TBL_HAZARDBASICINFOApi/DeleteEntity?KeyValue=${fresh.UNIFIEDCODE}`, {})
  const isTaken = () => hazard(`TBL_HAZARDBASICINFOApi/IsRepeatedUNIFIEDCODE?unifiedCODE=${fresh.UNIFIEDCODE}`)
  expect(await isTaken()).toBe(0)
  // The code of a declared hazard point is taken even before the approval.
  await hazard('TBL_DECLAREApi/SaveBySH?keyValue=', { UNIFIEDCODE: fresh.UNIFIEDCODE, DISASTERTYPE: '滑坡' })
  expect(await isTaken()).toBe(1)
  expect(await hazard('TBL_HAZARDBASICINFOApi/GetMaxCodeNew?xzqh=510181')).not.toBe(serial)
})

it('the data set for offline work on a task contains the hazard point and its range', async () => {
  const [task] = (
    await hazard('TBL_HAZARDBASICINFOApi/WorkProgressList', { page: 1, rows: 9, queryJson: '{"CATEGORY":"巡排查"}' })
  ).rows
  const range = { SUBCODE: task.unifiedcode, SJLY: '2', SJLYID: task.guid, LAYERID: '1', BOUNDARY: '[]' }
  await hazard('TBL_SPATIALINFOApi/SaveFormSH?keyValue=', range)
  const set = await hazard('TBL_TASK_ASSIGNMENTApi/GetTaskDataSet', { queryJson: JSON.stringify({ GUID: task.guid }) })
  expect(set['任务下达']).toHaveLength(1)
  expect(set[task.disastertype][0].unifiedcode).toBe(task.unifiedcode)
  expect(set['灾害点范围']).toHaveLength(1)
  const layer = (id: string) => hazard(`TBL_SPATIALINFO_HISTORYApi/GetDataLayer?layerid=${id}&sjlyid=${task.guid}`)
  expect([(await layer('1')).resultdata.length, (await layer('2')).resultdata.length]).toEqual([1, 0])
})

it('if an uploaded file is assigned to a record twice, the record has it only once', async () => {
  const media = async (path: string, init: RequestInit = {}) =>
    fetch(`${server.origin}/media/api/${path}`, { ...init, headers: { authorization: token, ...init.headers } })
  const upload = (size: number, headers = {}) => {
    const form = new FormData()
    form.append('Nodeid', 'node')
    form.append('FileName', '照片.JPG')
    form.append('file', new Blob([new Uint8Array(size)], { type: 'image/jpeg' }), 'x.jpg')
    return media('Fileimageinfo/UplodaFile', { method: 'POST', body: form, headers })
  }
  expect((await upload(9, { authorization: 'nobody' })).status).toBe(401)
  server.maxUpload = 100
  expect((await upload(200)).status).toBe(413)
  expect((await upload(0)).status).toBe(400)

  const [key] = (await (await upload(50)).json()) as string[]
  const assignment = { guid: null, nodeid: 'node', moduleid: 'm', belongobjectid: 'record', fileinfoguid: key }
  const post = (path: string, body: unknown) =>
    media(path, { method: 'POST', body: JSON.stringify(body), headers: { 'content-type': 'application/json' } })
  await post('Businessinfo/BusinessFileinfoRelate', [assignment])
  await post('Businessinfo/UpdateMediaInfo', { deleteData: '', addData: [{ ...assignment, guid: '' }] })
  const assigned = async () =>
    ((await (await media('Fileimageinfo/GetNodeANDFilebyMark?belongID=record')).json()) as Rec).fileBussinessDTOs
  const [file, ...rest] = await assigned()
  expect(rest).toHaveLength(0)
  const shown = `${server.origin}/mediadown/${file.originalFileAddress.split('\\').slice(-4).join('/')}`
  expect((await (await fetch(shown)).arrayBuffer()).byteLength).toBe(50)
  await media(`Fileimageinfo/removeFileimginfo?fileID=${file.bussinessGuid}`, { method: 'DELETE' })
  expect(await assigned()).toHaveLength(0)
})

it('a password reset by identity number needs a valid face picture and ends all sessions of the user', async () => {
  const body = {
    identity: '510181198809174417',
    realName: '陈志强',
    cellNumber: '13900000000',
    newPassword: encrypt(digestOf('neu@12345')),
  }
  const path = '/tbl_temuserinfo/temuserinfo/updateIdentityPassword'
  expect((await training(path, { ...body, pic: encrypt('data:') })).success).toBe(false)
  expect((await training(path, { ...body, pic: encrypt(`data:image/jpeg;base64,${'A'.repeat(200)}`) })).msg).toBe(
    'diaocha',
  )
  expect((await requestToken(server.origin, 'diaocha', demoPassword)).access_token).toBeUndefined()
  expect((await requestToken(server.origin, 'diaocha', 'neu@12345')).access_token).toBeTruthy()
  const own = { account: 'diaocha', oldPassword: encrypt(digestOf('neu@12345')), newPassword: body.newPassword }
  const late = await training('/tbl_temuserinfo/temuserinfo/updatePassword2', own, { 'blade-auth': bearer })
  expect(late.code).toBe(401)
})

it('users sign in to the messaging service only with their own signature, and get the messages of their groups', async () => {
  expect(await hazard('im/signature?userId=1200000000000000005')).toBeNull()
  const person = async (name: string) => {
    const session = await openSession(server.origin, name, demoPassword)
    token = (session.userInfo as Rec).token
    const { userSig } = await hazard('im/signature')
    const socket = new WebSocket(`${server.origin.replace('http', 'ws')}/im`)
    await new Promise((done) => socket.once('open', done))
    const heard: Rec[] = []
    const waiting = new Map<number, (r: Rec) => void>()
    socket.on('message', (raw) => {
      const reply = JSON.parse(String(raw))
      if (reply.event) heard.push(reply)
      else waiting.get(reply.id)?.(reply)
    })
    let id = 0
    const ask = (what: Rec) =>
      new Promise<Rec>((done) => {
        waiting.set(++id, done)
        socket.send(JSON.stringify({ id, ...what }))
      })
    const userId = String(session.user_id)
    return { ask, heard, userId, userSig, login: () => ask({ do: 'login', userId, userSig }) }
  }
  const [one, two] = [await person('shiji'), await person('diaocha')]
  expect((await one.ask({ do: 'login', userId: one.userId, userSig: two.userSig })).ok).toBe(false)
  expect((await one.ask({ do: 'createGroup', name: 'x' })).ok).toBe(false)
  await one.login()
  await two.login()
  const { groupID } = (await one.ask({ do: 'createGroup', name: '会商', members: [two.userId] })).data
  await one.ask({ do: 'send', to: groupID, payload: { text: '你好' } })
  expect((await two.ask({ do: 'history', groupId: groupID })).data.messages).toHaveLength(1)
  expect(two.heard.at(-1)).toMatchObject({ event: 'message', data: [{ to: groupID, payload: { text: '你好' } }] })
})
