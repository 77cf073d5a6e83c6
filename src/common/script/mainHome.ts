/* Calls of the training back-end: public lists, practical classes, clock-ins and an examiner's tasks. */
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
  endpoint<[credentials: CallerCredentials, query: Row], ApiReply<T>>({
    method: 'GET',
    path,
    data: (_credentials, query) => query,
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
/** Builds a GET call that reads one record. `name`: the parameter that contains the key of the record. */
const getByKey = <T>(path: string, name = 'id') =>
  endpoint<[credentials: CallerCredentials, key: string], ApiReply<T>>({
    method: 'GET',
    path,
    data: (_credentials, key) => ({ [name]: key }),
    credentials: (credentials) => credentials,
    reply: responseBody,
  })

export class mainHome extends homeCalls {
  /** Sends only the client credential, not the user's token. */
  static getNotice = endpoint<[gdToken: string, current: number, size: number], ApiReply<TrainingPage<NoticeRecord>>>({
    method: 'GET',
    path: '/blade-desk/notice/list',
    data: (_token, current, size) => ({ current, size }),
    credentials: (token) => ({ token }),
    reply: responseBody,
  })
  static getGGDetail = getByKey<NoticeRecord>('/blade-desk/notice/detail')

  static getInstitutions = getByQuery<TrainingPage<TrainOrgan>>('/api/ydxy/home/trainOrganList')
  /** Requests types of work. Without a `query`, these are the types for which certificates are issued (发证对象). */
  static getFZDXList = endpoint<[credentials: CallerCredentials, query?: Row], ApiReply<TrainingPage<Worktype>>>({
    method: 'GET',
    path: '/api/worktype/getPageList',
    data: (_credentials, query) => query ?? { category: 1 },
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
  static getZYZGList = getByKey<Worktype[]>('/api/worktype/getZYZGList', 'parentId')
  static getCZDWList = getByKey<Worktype[]>('/api/worktype/getCZDWList', 'parentId')
  static trainOrganDetail = getByKey<TrainOrganInfo>('/api/ydxy/home/trainOrganDetail', 'trainOrganId')
  /** Lists the regions directly below the root region of this deployment. */
  static trainparentCode = endpoint<[credentials?: Credentials], ApiReply<RegionNode[]>>({
    method: 'GET',
    path: '/blade-system/region/lazy-tree',
    query: () => [['parentCode', systemConfig.rootRegionCode]],
    credentials: (credentials) => credentials,
    reply: responseBody,
  })

  static examineSignupList = getByQuery<TrainingPage<ExamineSignup>>('/api/ydxy/home/examineSignupList')
  static examineSignupDetail = getByKey<ExamineSignup>('/api/ydxy/home/examineSignupDetail')

  static operTrainList = getByQuery<TrainingPage<OperTrain>>('/api/ydxy/train/operTrainList')
  static operTrainReserveList = getByQuery<TrainingPage<OperTrain>>('/api/ydxy/train/operTrainReserveList')
  static operTrainEndList = getByQuery<TrainingPage<OperTrain>>('/api/ydxy/train/operTrainEndList')
  static operTrainDetail = getByKey<OperTrain>('/api/ydxy/train/operTrainDetail')
  static reserveOperTrain = endpoint<[credentials: CallerCredentials, rec: { operTrainId: string }], ApiReply<unknown>>(
    {
      method: 'POST',
      path: '/api/ydxy/train/reserveOperTrain',
      data: (_credentials, { operTrainId }) => ({ operTrainId }),
      credentials: (credentials) => credentials,
      reply: responseBody,
    },
  )

  static operTrainClockInData = getByKey<ClockInRecord>('/api/ydxy/train/operTrainClockInData')
  static clockInOperTrain = endpoint<
    [credentials: CallerCredentials, rec: { clockInAddress: string; operReserveId: string }],
    ApiReply<unknown>
  >({
    method: 'POST',
    path: '/api/ydxy/train/clockInOperTrain',
    query: (_credentials, rec) => [
      ['clockInAddress', rec.clockInAddress],
      ['operReserveId', rec.operReserveId],
    ],
    data: () => ({}),
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
  static TheoryTrainClockInData = getByKey<ClockInRecord>('/api/ydxy/train/getTheoryTrainClockInData')
  /**
   * Records that the user attends a theory class. As for practical classes, the caller passes the class id as
   * `operReserveId`, but the server expects it as `id`.
   */
  static clockInTheoryTrain = endpoint<
    [credentials: CallerCredentials, rec: { clockInAddress: string; operReserveId: string }],
    ApiReply<unknown>
  >({
    method: 'POST',
    path: '/api/ydxy/train/clockInTheoryTrain',
    query: (_credentials, rec) => [
      ['clockInAddress', rec.clockInAddress],
      ['id', rec.operReserveId],
    ],
    data: () => ({}),
    credentials: (credentials) => credentials,
    reply: responseBody,
  })

  /** Sends the key in the address and in the body, because the server may read it from either. */
  static returnTrainSignup = endpoint<[credentials: CallerCredentials, trainSignupId: string], ApiReply<unknown>>({
    method: 'POST',
    path: '/api/pxjg/student/returnTrainSignup',
    query: (_credentials, trainSignupId) => [['trainSignupId', trainSignupId]],
    data: (_credentials, trainSignupId) => ({ trainSignupId }),
    credentials: (credentials) => credentials,
    reply: responseBody,
  })

  static arrangeexaminerDetail = getByKey<ArrangeExaminer>('/ksjg/arrangeexaminer/detail')
  static arrangeexaminerDK = endpoint<[credentials: CallerCredentials, rec: Row], ApiReply<unknown>>({
    method: 'POST',
    path: '/ksjg/arrangeexaminer/update',
    data: (_credentials, rec) => rec,
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
}
