import type { ApiResult, Credentials, TrainingPage } from '@/common/types'
import type { Row } from '@/platform/types'
import type { ArrangeExaminer, ClockInRecord } from '@/common/training/assumedTraining'
import { homeCalls } from '@/common/uncalled/trainingCalls'
import { responseBody, endpoint } from './request'
import type {
  ExamineSignup,
  NoticeRecord,
  OperTrain,
  RegionNode,
  TrainOrgan,
  TrainOrganInfo,
  Worktype,
} from '@/common/training/trainingRecords'
import { systemConfig } from '@/static/config/systemConfig'

type CallerCredentials = Credentials | undefined
type ApiReply<T> = ApiResult<T> | undefined

/** Builds a GET call that sends a record as its query. */
const getByQuery = <T>(path: string) =>
  endpoint<[as: CallerCredentials, query: Row], ApiReply<T>>({
    method: 'GET',
    path,
    data: (_as, query) => query,
    as: (as) => as,
    reply: responseBody,
  })
/** Builds a GET call that reads one record. `name`: the parameter that contains the key of the record. */
const getByKey = <T>(path: string, name = 'id') =>
  endpoint<[as: CallerCredentials, key: string], ApiReply<T>>({
    method: 'GET',
    path,
    data: (_as, key) => ({ [name]: key }),
    as: (as) => as,
    reply: responseBody,
  })

/** Calls of the training back-end: public lists, practical classes, clock-ins and an examiner's tasks. */
export class mainHome extends homeCalls {
  /** Sends only the client credential, not the user's token. */
  static getNotice = endpoint<[gdToken: string, current: number, size: number], ApiReply<TrainingPage<NoticeRecord>>>({
    method: 'GET',
    path: '/blade-desk/notice/list',
    data: (_token, current, size) => ({ current, size }),
    as: (token) => ({ token }),
    reply: responseBody,
  })
  static getGGDetail = getByKey<NoticeRecord>('/blade-desk/notice/detail')

  static getInstitutions = getByQuery<TrainingPage<TrainOrgan>>('/api/ydxy/home/trainOrganList')
  /** Requests types of work. Without a `query`, these are the types for which certificates are issued (发证对象). */
  static getFZDXList = endpoint<[as: CallerCredentials, query?: Row], ApiReply<TrainingPage<Worktype>>>({
    method: 'GET',
    path: '/api/worktype/getPageList',
    data: (_as, query) => query ?? { category: 1 },
    as: (as) => as,
    reply: responseBody,
  })
  static getZYZGList = getByKey<Worktype[]>('/api/worktype/getZYZGList', 'parentId')
  static getCZDWList = getByKey<Worktype[]>('/api/worktype/getCZDWList', 'parentId')
  static trainOrganDetail = getByKey<TrainOrganInfo>('/api/ydxy/home/trainOrganDetail', 'trainOrganId')
  /** Lists the regions directly below the root region of this deployment. */
  static trainparentCode = endpoint<[as?: Credentials], ApiReply<RegionNode[]>>({
    method: 'GET',
    path: '/blade-system/region/lazy-tree',
    address: () => [['parentCode', systemConfig.rootRegionCode]],
    as: (as) => as,
    reply: responseBody,
  })

  static examineSignupList = getByQuery<TrainingPage<ExamineSignup>>('/api/ydxy/home/examineSignupList')
  static examineSignupDetail = getByKey<ExamineSignup>('/api/ydxy/home/examineSignupDetail')

  static operTrainList = getByQuery<TrainingPage<OperTrain>>('/api/ydxy/train/operTrainList')
  static operTrainReserveList = getByQuery<TrainingPage<OperTrain>>('/api/ydxy/train/operTrainReserveList')
  static operTrainEndList = getByQuery<TrainingPage<OperTrain>>('/api/ydxy/train/operTrainEndList')
  static operTrainDetail = getByKey<OperTrain>('/api/ydxy/train/operTrainDetail')
  static reserveOperTrain = endpoint<[as: CallerCredentials, rec: { operTrainId: string }], ApiReply<unknown>>({
    method: 'POST',
    path: '/api/ydxy/train/reserveOperTrain',
    data: (_as, { operTrainId }) => ({ operTrainId }),
    as: (as) => as,
    reply: responseBody,
  })

  static operTrainClockInData = getByKey<ClockInRecord>('/api/ydxy/train/operTrainClockInData')
  static clockInOperTrain = endpoint<
    [as: CallerCredentials, rec: { clockInAddress: string; operReserveId: string }],
    ApiReply<unknown>
  >({
    method: 'POST',
    path: '/api/ydxy/train/clockInOperTrain',
    address: (_as, rec) => [
      ['clockInAddress', rec.clockInAddress],
      ['operReserveId', rec.operReserveId],
    ],
    data: () => ({}),
    as: (as) => as,
    reply: responseBody,
  })
  static TheoryTrainClockInData = getByKey<ClockInRecord>('/api/ydxy/train/getTheoryTrainClockInData')
  /**
   * Records that the user attends a theory class. As for practical classes, the caller passes the class id as
   * `operReserveId`, but the server expects it as `id`.
   */
  static clockInTheoryTrain = endpoint<
    [as: CallerCredentials, rec: { clockInAddress: string; operReserveId: string }],
    ApiReply<unknown>
  >({
    method: 'POST',
    path: '/api/ydxy/train/clockInTheoryTrain',
    address: (_as, rec) => [
      ['clockInAddress', rec.clockInAddress],
      ['id', rec.operReserveId],
    ],
    data: () => ({}),
    as: (as) => as,
    reply: responseBody,
  })

  /** Sends the key in the address and in the body, because the server may read it from either. */
  static returnTrainSignup = endpoint<[as: CallerCredentials, trainSignupId: string], ApiReply<unknown>>({
    method: 'POST',
    path: '/api/pxjg/student/returnTrainSignup',
    address: (_as, trainSignupId) => [['trainSignupId', trainSignupId]],
    data: (_as, trainSignupId) => ({ trainSignupId }),
    as: (as) => as,
    reply: responseBody,
  })

  static arrangeexaminerDetail = getByKey<ArrangeExaminer>('/ksjg/arrangeexaminer/detail')
  static arrangeexaminerDK = endpoint<[as: CallerCredentials, rec: Row], ApiReply<unknown>>({
    method: 'POST',
    path: '/ksjg/arrangeexaminer/update',
    data: (_as, rec) => rec,
    as: (as) => as,
    reply: responseBody,
  })
}
