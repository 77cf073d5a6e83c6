/*
 * Checks which HTTP request a range of API calls make, and what such calls return when the server
 * or the connection fails. A stub in place of `fetch` stores each request in `sent` and replies
 * with whatever `answer` returns, so no network is needed. The large table compares method,
 * address, body and `Authorization` header with the expected values, and the tests after it cover
 * credentials and failures. `beforeEach` puts the default answer back, so a failure that one test
 * sets up does not reach the next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { auditInfoApi } from '@/common/hazard/auditInfoApi'
import { constructionentry } from './constructionentry'
import { exam } from './exam'
import { fxdcApi } from '@/common/hazard/fxdcApi'
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { hazardFormApi, slopeApi } from '@/common/hazard/hazardFormApi'
import { mainHome } from './mainHome'
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { register } from './register'
import { apiRequest } from './request'
import { screenApi } from '@/common/hazard/screenApi'
import { user } from './user'
import { zhRelationApi } from '@/common/hazard/zhRelationApi'

vi.mock('@/static/config/systemConfig', () => ({
  // Resolves at once, so code that waits for the settings goes on without loading any.
  settingsReady: async () => true,
  systemConfig: {
    baseUrl: 'http://back/',
    mediaUrl: 'http://media',
    nisjbrhc: 'NODE0001',
    rootRegionCode: '51',
    addressService: 'http://map',
  },
}))

/**
 * Holds only the latest request, because the stub overwrites it each time. A test that makes
 * several calls has to check it after each of them.
 */
let sent: { line: string; body: unknown; authorization: string | null }
/**
 * A function and not a stored `Response`, because the body of a `Response` can be read only once,
 * and because a test can then also throw to imitate a lost connection.
 */
let answer: () => Response
beforeEach(() => {
  apiRequest.initRequest()
  answer = () => Response.json({ ok: 1 })
  // `sent` is filled before `answer` runs, so the request is recorded even if the answer is an
  // error.
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // The address is decoded so that the expected lines can show Chinese text, spaces and JSON as
    // plain characters. A missing body stays `undefined`, since `JSON.parse(undefined)` would
    // throw. `Headers.get` returns null for an absent header but '' for an empty one, and the test
    // without credentials expects ''.
    sent = {
      line: `${init.method} ${decodeURIComponent(url)}`,
      body: init.body === undefined ? undefined : JSON.parse(init.body as string),
      authorization: new Headers(init.headers).get('Authorization'),
    }
    return answer()
  })
  // Returns the same text for every key. Its `userId` is where the `userId=u-1` in the expected
  // address of `getSN` comes from.
  vi.stubGlobal('localStorage', { getItem: () => JSON.stringify({ userId: 'u-1' }), setItem() {} })
})

/**
 * Serves as the first filter of `getProcessedList`. In the expected body, `sidx` becomes the sort
 * column, `COUNTY` is left out, and `CATEGORY` stays 核查 although the second filter offers 核查,巡排查.
 */
const filter = { sidx: 'TIME', CATEGORY: '核查', COUNTY: '520102' }
/**
 * `getAddBusinessInfoAll` passes its array on as it is, so the expected body is this same object
 * in an array. JSON keeps the null of `guid`; an `undefined` field would disappear from the body.
 */
const assignment = { guid: null, nodeid: 'n', moduleid: 'NODE0001', belongobjectid: '', fileinfoguid: 'f' }

// Each row holds a title, a call, the expected "METHOD address" line and, if the request has one,
// the expected body. The line is compared as text, so the order of the query keys counts, as does
// the key order inside `queryJson`; the order of keys in the body object does not. For example,
// `GetPageListJson` with `sidx` COUNTY and `sord` desc must send `sord` asc, while its `queryJson`
// still says desc and lacks `level`, because JSON drops `undefined`. A new row must pass the token
// 't', alone or in a credentials object.
test.each<[string, () => Promise<unknown>, string, unknown?]>([
  [
    '`gettklistCheck` sends project, monitoring point and phase in this order',
    () => constructionentry.gettklistCheck('t', 'phase', 'project', 'point'),
    'GET http://back//api/ProjectApp/GetPhase1Step3?projectId=project&MonitorPointCode=point&phase=phase',
  ],
  [
    '`getList` takes the token as its third argument',
    () => constructionentry.getList(2, 10, 't', 'p', '桩'),
    'GET http://back//api/ProjectApp/GetProectFillData?pageModel.pageIndex=2&pageModel.pageSize=10&phase=p&keywrod=桩',
  ],
  [
    'a device is looked up by its serial number and the id of the signed-in user',
    () => constructionentry.getSN('t', 'SN 1'),
    'GET http://back//api/V3.0/Device/GetManufactureDeviceByUserId?userId=u-1&sn=SN 1',
  ],
  [
    'a risk survey is requested by its key',
    () => fxdcApi.GetLANDSETTLEMENTRisk('t', 'a b'),
    'GET http://back//api/TBL_FXDC_LANDSETTLEMENTApi/GetFormJson?keyValue=a b',
  ],
  [
    'an approval decision sends only the fields that the server knows',
    () =>
      auditInfoApi.AuditComit(
        't',
        Object.assign({ ISTG: '1', ISHC: '1', HCR: 'li', HCRREALNAME: '李', OPTION: '同意' } as const, { more: 1 }),
        { GUID: 'g', type: '2' },
      ),
    'POST http://back//api/TBL_AUDITINFOApi/AuditComit?keyValue=g&type=2',
    { HCDATE: '', HCR: 'li', HCRREALNAME: '李', ISHC: '1', ISTG: '1', OPTION: '同意' },
  ],
  [
    'a search for approvals sends its filter in the address and in the body',
    () => auditInfoApi.GetPageListJsonNew(2, 10, 't', { sidx: 'GUID' }),
    'POST http://back//api/TBL_AUDITINFOApi/GetPageListJson?queryJson={"sidx":"GUID"}',
    { page: 2, rows: 10, sord: 'desc', sidx: 'GUID', queryJson: '{"sidx":"GUID"}' },
  ],
  [
    'a request for related records sends its filter in the address and in the body',
    () => zhRelationApi.GetList('t', { F_OBJECTID: 'o' }),
    'POST http://back//api/TBL_ZHRELATION/GetList?queryJson={"F_OBJECTID":"o"}',
    { F_OBJECTID: 'o' },
  ],
  [
    'a request for a file sends its key under two names',
    () => constructionentry.GetMediaInfo({ token: 't' }, 'f'),
    'GET http://media/api/Fileimageinfo/GetByKey?fileGuid=f&key=f',
  ],
  [
    'a request for the files of a new record sends an empty key',
    () => constructionentry.getMediaNodelist({ token: 't' }, { nodeMark: 'NODE0001', belongID: '' }),
    'GET http://media/api/Fileimageinfo/GetNodeANDFilebyMark?nodeMark=NODE0001&belongID=',
  ],
  [
    'an assignment of a file to a record is sent to the media server',
    () => constructionentry.getAddBusinessInfoAll({ token: 't' }, [assignment]),
    'POST http://media/api/Businessinfo/BusinessFileinfoRelate',
    [assignment],
  ],
  [
    'a file is removed by the key of its assignment',
    () => constructionentry.getremovemedia({ token: 't' }, 'b&1'),
    'DELETE http://media/api/Fileimageinfo/removeFileimginfo?fileID=b&1',
  ],
  [
    'a sensor is deleted with a POST request',
    () => constructionentry.deleteSonsors('t', 's/1'),
    'POST http://back//api/ProjectApp/DeleteSonsor/s/1',
  ],
  [
    'if both filters contain a category, the list of processed records uses the category of the first filter',
    () => user.getProcessedList(1, 10, 't', '', filter, { CATEGORY: '核查,巡排查' }),
    'POST http://back//api/TBL_HAZARDBASICINFOApi/WorkProgressList',
    { page: 1, rows: 10, sidx: 'TIME', sord: 'desc', queryJson: '{"ISCL":"1","CATEGORY":"核查"}' },
  ],
  [
    'a new patrol is saved with an empty key',
    () => user.SaveEntityXC('', 't', { XCINFO: '正常' }),
    'POST http://back//api/TBL_XC_RECORDApi/SaveEntity?keyValue=',
    { XCINFO: '正常' },
  ],
  [
    'a request for a server setting sends its key twice',
    () => user.getParamValue({ token: 't' }, { paramkey: 'BJYQM' }),
    'GET http://back//api/home/getParamValue?paramkey=BJYQM&paramkey=BJYQM',
  ],
  [
    'a request for regions sends their parent in the address',
    () => user.XZQHtree({ token: 't' }, '52'),
    'GET http://back//blade-system/region/lazy-tree?parentCode=52',
  ],
  [
    'a request for work types without a query asks for category 1',
    () => mainHome.getFZDXList({ token: 't' }),
    'GET http://back//api/worktype/getPageList?category=1',
  ],
  [
    'a clock-in for a theory class sends the key of the class as `id`',
    () => mainHome.clockInTheoryTrain({ token: 't' }, { clockInAddress: 'A&B #1', operReserveId: '7' }),
    'POST http://back//api/ydxy/train/clockInTheoryTrain?clockInAddress=A&B #1&id=7',
    {},
  ],
  [
    'a request for a payment code sends an empty `SkipDDZF` by default',
    () => exam.examineCostQr({ token: 't' }, { payFee: 56, examineId: 'e', studentId: 's', payCategory: 2 }),
    'POST http://back//api/payment/examineCostQr?payFee=56&examineId=e&studentId=s&payCategory=2&SkipDDZF=',
    { payFee: 56, examineId: 'e', studentId: 's', payCategory: 2 },
  ],
  [
    'a request for an order sends the examination id as `examineCostId`',
    () => exam.queryByQrData_PL({ token: 't' }, { examineId: 42, payCategory: 2 }),
    'POST http://back//api/payment/queryByQrData_PL?examineCostId=42&payCategory=2',
    { examineId: 42, payCategory: 2 },
  ],
  [
    'a new survey record is saved with an empty key',
    () => slopeApi.saveDisaster('t', { UNIFIEDCODE: '1' }, ''),
    'POST http://back//api/TBL_SLOPEApi/SaveEntity?keyValue=',
    { UNIFIEDCODE: '1' },
  ],
  [
    'a survey record is saved in the history table of its hazard kind',
    () => hazardFormApi.SaveQuickDataFormDC('t', 'g&1', { GUID: 'g&1' }, 'AVALANCHE'),
    'POST http://back//api/TBL_AVALANCHE_HISTORYApi/SaveWithSH?keyValue=g&1',
    { GUID: 'g&1' },
  ],
  [
    'a request for a quick report sends the name of the hazard kind',
    () => hazardFormApi.GetFormJson('t', '崩塌', '7'),
    'GET http://back//api/TBL_QUICKREPORTApi/GetDetailInfoByDc?type=崩塌&sjlyid=7',
  ],
  [
    'a list of hazard points that is sorted by county is sorted in ascending order',
    () =>
      hazardBasicInfoApi.GetPageListJson(1, 10, 't', { sidx: 'COUNTY', sord: 'desc', txt_Key: '', level: undefined }),
    'POST http://back//api/TBL_DCXM_HAZARDBASICINFOApi/GetPageListJson',
    { page: 1, rows: 10, sidx: 'COUNTY', sord: 'asc', queryJson: '{"sidx":"COUNTY","sord":"desc","txt_Key":""}' },
  ],
  [
    'special characters in a project name are encoded in the address',
    () => screenApi.GetProjectTree('t', { PROJECTNAME: 'A&B #1', IsNeedAll: 1 }),
    'GET http://back//api/JYGC_PROJECTBASEINFOApi/GetProjectTree?queryJson={"PROJECTNAME":"A&B #1","IsNeedAll":1}',
  ],
  [
    'a disaster report sends its own key as `UNIFIEDCODE`',
    () => hazardApi.saveDisaster('t', { GUID: 'g', DISASTERCODE: '510181010001', RECEIVEUNIT: '站', contact: '1' }),
    'POST http://back//api/TBL_YJZH_DANGECASEINFOApi/SaveForm?keyValue=',
    { UNIFIEDCODE: 'g', DISASTERCODE: '510181010001', RECEIVEUNIT: '站' },
  ],
  [
    'a file is deleted with a POST request to the media server',
    () => hazardApi.deleteDmt('t', 'b&1'),
    'POST http://media/api/MultMedia/RemoveFileInfo?id=b&1',
    {},
  ],
  [
    'a request for avoidance cards sends its filter in the address and in the body',
    () => qcqfApi.getBZList('t', { UNIFIEDCODE: '1' }),
    'POST http://back//api/TBL_QCQF_ESCUNDERSTANDCARDApi/GetList?queryJson={"UNIFIEDCODE":"1"}',
    { UNIFIEDCODE: '1' },
  ],
  [
    'a request for watched points sends no sort order',
    () => qcqfApi.getqcqf(2, 10, 't', '后山'),
    'POST http://back//api/TBL_QCQF_LAYOUTPOINTINFOApi/GetQCQFPageListAPP',
    { page: 2, rows: 10, sidx: '', queryJson: '{"keyword":"后山"}' },
  ],
  [
    'a request for the drills of a hazard point sends its code and its name',
    () => qcqfApi.getyjyllist(2, 10, 't', '1', '后山'),
    'GET http://back//api/TBL_QCQF_YJDRILLApi/GetPageListJson?page=2&rows=10&queryJson={"UNIFIEDCODE":"1","DISASTERNAME":"后山"}',
  ],
  [
    'a patrol of a watched point sends only the fields that the server knows',
    () => monitorRecordApi.addwaring('t', { GUID: 'x', UNIFIEDCODE: '1', MUDLEVEL: '2', UPLOADLONGITUDE: 103 }),
    'POST http://back//api/TBL_QCQF_MONITORRECORDApi/SaveForm?keyValue=',
    { GUID: '', UNIFIEDCODE: '1', MUDLEVEL: '2' },
  ],
  [
    'crack widths are sent in the same request as their patrol',
    () => monitorRecordApi.addwaringHP('t', { GUID: '', UNIFIEDCODE: '1', values: [{ GUID: 'c' }] }),
    'POST http://back//api/TBL_QCQF_MONITORRECORDApi/SaveEntity_All',
    { MonitorRecordEntity: { GUID: '', UNIFIEDCODE: '1' }, MonitorDataList: [{ GUID: 'c' }] },
  ],
  [
    'a request for crack widths sends empty time limits by default',
    () => monitorRecordApi.GetLineChartData('t', {}),
    'GET http://back//api/TBL_QCQF_MONITORRECORDApi/GetValueFormList?queryJson={"STARTTIME":"","ENDTIME":"","relationguids":"908a9210-c184-4ca7-be27-ddaf1c5ffdb4"}',
  ],
])('%s', async (_, call, line, body) => {
  // The call has to finish before the comparison, because `sent` is only filled when the request
  // goes out.
  await call()
  // A row without a fourth element leaves `body` undefined, which requires that the request had no
  // body. An empty object is different: `deleteDmt` has to send {}, whereas `deleteSonsors` has to
  // send nothing.
  expect(sent).toEqual({ line, body, authorization: 't' })
})

// An empty `authorization` is the point of both checks. `toMatchObject` is used because the body
// does not matter here.
test('calls for the region tree and to the external map service send no credentials', async () => {
  await mainHome.trainparentCode()
  // The 51 is `rootRegionCode` from the mocked settings. Only this part of the address is checked,
  // so the other query keys may change freely.
  expect(sent).toMatchObject({ line: expect.stringContaining('parentCode=51'), authorization: '' })
  // Credentials are passed on purpose: the test shows that the call drops them when the request
  // goes to the host in `addressService`.
  await mainHome.reverseLocation({ token: 't', BladeAuth: 'bearer x' }, { location: '1,2' })
  expect(sent).toMatchObject({ line: 'GET http://map/reverse_geocoding/v3?location=1,2', authorization: '' })
})

// Callers rely on these forms, which differ from call to call. Some calls hand over the body of
// the error answer, one gives `undefined`, and others build a result with `success: false`. None
// of them may reject, since a rejected promise would end the test at its `await`.
test('if the server sends an error, each call returns a result in its usual form or `undefined`', async () => {
  // The body is valid JSON although the status is 500, so the test can tell calls that pass the
  // body on from calls that go by the status. Every call below gets a new `Response` with an
  // unread body.
  answer = () => Response.json({ msg: '维护中' }, { status: 500 })
  expect(await register.getSMSCode({ token: 't' }, { phone: '1' })).toEqual({ msg: '维护中' })
  expect(await user.kpyInfo({ token: 't' }, '1')).toEqual({ msg: '维护中' })
  expect(await user.GetDetail('t', '1')).toBeUndefined()
  // `toCallResult` builds this result. `data` is an empty object, so a caller can read a field of
  // it without checking for `undefined`. The loose comparison leaves room for further fields such
  // as a message.
  expect(await constructionentry.getAddBusinessInfoAll({ token: 't' }, [])).toMatchObject({ success: false, data: {} })
  expect(await qcqfApi.getcondit('t', '后山')).toEqual({ msg: '维护中' })
  // The exact comparison also shows that the server's `msg` does not reach the caller of this
  // method.
  expect(await monitorRecordApi.getWarnlist(1, 10, 't', '1')).toEqual({ success: false, data: {} })
})

test('if there is no connection, a device call returns an error message for the user', async () => {
  answer = () => {
    // Thrown inside the async stub, this becomes a rejected promise of type `TypeError`, which is
    // how the real `fetch` reports a failed connection. There is no status or body to go by,
    // unlike in the test with status 500.
    throw new TypeError('offline')
  }
  // The message comes from the call itself, as no server answered. The page can show it to the
  // user unchanged.
  expect(await constructionentry.getDevice('t', 'p', '1')).toMatchObject({
    success: false,
    message: '设备列表获取失败！',
  })
  // Without a connection this call resolves with `undefined`, so its caller has to check the
  // result before reading a field.
  expect(await register.faceAuth({ token: 't' }, {})).toBeUndefined()
})
