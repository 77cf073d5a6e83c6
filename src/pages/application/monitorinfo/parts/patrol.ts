/* Parts that the patrol forms of watched points share: point, time and weather, the distance limit, and the store. */
import { dictionary } from '@/common/script/dictionary'
import type { CallOutcome } from '@/common/hazard/hazardCall'
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import type { HazardResult, SaveResult } from '@/common/types'
import { timeText } from '@/core/dates'
import { readDegrees } from '@/core/degrees'
import type { Option } from '@/core/options'
import { pointPickerRow } from '@/hazard/points/pointPickerRow'
import { device } from '@/platform/device'
import type { Query, Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, stoppedOutcome, type FormStore, type Outcome, type SaveContext } from '@/record/form/store'
import { date, pick, star, type Check, type SaveMessages, type Section } from '@/record/form/table'

const POINT = ['DISASTERNAME', 'UNIFIEDCODE', 'DISASTERTYPE', 'LONGITUDE', 'LATITUDE']
/**
 * Missing fields become '', so the result has all five fields even for an empty query. Other
 * fields of the point are dropped.
 */
const fromPoint = (point: Row | Query): Row => Object.fromEntries(POINT.map((field) => [field, point[field] ?? '']))

/**
 * `time` is spread last, so a form can lock the patrol time with `disabled`.
 */
export const createBasicSection = (weather: Option[], time: { disabled?: boolean } = {}): Section => ({
  title: '基本信息',
  rows: [
    pointPickerRow('隐患点名称', 'DISASTERNAME', fromPoint, { ...star, placeholder: '请选择' }),
    date('巡查时间', 'MONITORTIME', { ...star, stamp: 'now', placeholder: '请选择', ...time }),
    pick('天气', 'WEATHER', weather, { always: true }),
  ],
})
export const basicChecks: Check[] = [
  { field: 'DISASTERNAME', message: '请选择隐患点名称！' },
  { field: 'MONITORTIME', message: '请选择预警时间！' },
]
export const saveMessages: SaveMessages = {
  done: '保存成功！',
  doneAt: 'centre',
  failed: '新增失败!',
  failedAt: 'top',
  failedAlways: true,
  event: 'monitorAddSuccess',
  payload: { msg: '页面更新' },
}

/**
 * Returns an error message if the user is too far from the point, or can't be located. Only the longitude is compared.
 * `undefined`: the user is close enough, or there is no limit.
 */
async function findDistanceError(longitude: unknown): Promise<string | undefined> {
  if (dictionary.name('isOpenDZWL', 'isOpen') !== '1') return undefined
  const limit = dictionary.name('DZWLDistance', 'distance')
  const point = readDegrees(longitude, 180)
  if (!limit || !point) return undefined
  // The phone is located only once a limit and a longitude are known, so a save without a limit
  // does not depend on the location service.
  const position = await device.locate({ datum: 'wgs84' })
  if (!position) return '获取当前所在位置失败，请打开手机定位后重试'
  // Counts one degree of longitude as 111 km, its length at the equator. With a limit of 1, a
  // difference of 0.01° gives 1.11 and stops the save, while 0.005° gives 0.555 and passes.
  return 111 * Math.abs(position.longitude - point) > Number(limit)
    ? `距离隐患点超过${limit}KM,无法进行采集上报`
    : undefined
}

/**
 * `registerCracksBeforeSending` takes such a function and returns another, so a form can put the
 * registration of cracks in front of its plain sender.
 */
export type SendPatrol = (record: Row, saving: SaveContext) => Promise<Outcome>
export const createPatrolSender =
  (call: (token: string, record: Row) => Promise<CallOutcome<HazardResult<SaveResult>>>): SendPatrol =>
  async (record) => {
    const { success, data } = await call(hazardToken(), record)
    // Passes `undefined` if the call got no response, which keeps this case apart from a refusal,
    // where `data` is present.
    return outcomeOf(success ? data : undefined, ({ Result }) => ({ keys: [Result?.resultdata] }))
  }

export function createStoreForNewPatrol(
  query: Query,
  readInitialFields: (point: Row) => Row | Promise<Row>,
  send: SendPatrol,
): FormStore {
  const point = fromPoint(query)
  return {
    draftKey: `watched:${point.UNIFIEDCODE || 'new'}`,
    // Also offer the draft of a patrol that was started without a point: the user may have chosen this point in the
    // form.
    earlierDraftKeys: point.UNIFIEDCODE ? ['watched:new'] : [],
    // For example, a draft begun without a point in which the user then chose point 7 belongs to
    // the form of point 7, but not to that of point 8.
    ownsEarlierDraft: ({ UNIFIEDCODE }) => UNIFIEDCODE === point.UNIFIEDCODE,
    appendOnly: 'many',
    // The initial fields are spread last, so they can replace the point's fields and the current
    // time. The form opens only after they have been read.
    open: async () => ({
      record: { ...point, MONITORTIME: timeText(), ...(await readInitialFields(point)) },
      isNew: true,
    }),
    async save(input, saving) {
      // Must come before `send`, which may register new cracks. A user who is too far away then
      // leaves nothing on the server.
      const distanceError = await findDistanceError(input.LONGITUDE)
      if (distanceError) return stoppedOutcome(distanceError)
      const author = { UPLOADID: session.userId(), UPLOADNAME: session.user().RealName }
      // `GUID` and the author come after `input`, so they replace any such values in the form or a
      // restored draft. `saving` is passed on because the registration of cracks runs its steps
      // through it.
      return send({ ...input, GUID: '', ...author }, saving)
    },
    // Recognises a sent patrol by its point, its time and the current user. The time must
    // therefore be the one that was sent, not the time of the search.
    find: ({ data: { UNIFIEDCODE, MONITORTIME } }) =>
      findKeyInPages(
        async (page, size) => (await monitorRecordApi.getWarnlist(page, size, hazardToken(), UNIFIEDCODE)).data,
        (row) => matchesSent(row, { MONITORTIME, UPLOADID: session.userId() }),
        { sortedBy: ['MONITORTIME', MONITORTIME] },
      ),
  }
}
