import type { ApiResult, Credentials, TrainingPage } from '@/common/types'
import type { Row } from '@/platform/types'
import {
  type ArrangeExaminer,
  assumedPaths,
  type Examinee,
  type MarkingResult,
  type MarkingSheet,
  type Message,
  type NoticeCategory,
} from './assumedTraining'
import { body, endpoint } from './request'
import type { NoticeRecord } from './trainingRecords'

/** GET: the record is the query; POST: the record is the body. */
const call = <T, D extends object = Row>(method: 'GET' | 'POST', path: string) =>
  endpoint<[as: Credentials, rec: D], ApiResult<T> | undefined>({
    method,
    path,
    data: (_as, rec) => rec,
    as: (as) => as,
    reply: body,
  })

interface PageQuery {
  current: number
  size: number
}

/** An examiner's notices, tasks and marking sheets, and the messages of every role. */
export class examiner {
  static getNotice = call<TrainingPage<NoticeRecord>, PageQuery & { category: NoticeCategory }>(
    'GET',
    '/blade-desk/notice/list',
  )

  /** `status`: 0 asked, 1 accepted. */
  static getTaskList = call<TrainingPage<ArrangeExaminer>, PageQuery & { status: 0 | 1 }>(
    'GET',
    assumedPaths.arrangements,
  )
  /** The task comes back whole, with its new `status`. */
  static answerTask = call<unknown, ArrangeExaminer>('POST', '/ksjg/arrangeexaminer/update')

  static getExaminees = call<TrainingPage<Examinee>, PageQuery & { arrangeId: string; scored: 0 | 1 }>(
    'GET',
    assumedPaths.examinees,
  )
  static getSheet = call<MarkingSheet, { id: string }>('GET', assumedPaths.markingSheet)
  static saveSheet = call<unknown, MarkingResult>('POST', assumedPaths.saveMarkingSheet)

  static getMessages = call<TrainingPage<Message>, PageQuery>('GET', assumedPaths.messages)
  static getMessage = call<Message, { id: string }>('GET', assumedPaths.message)
}
