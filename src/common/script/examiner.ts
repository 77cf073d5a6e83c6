import { trainingCall } from '@/common/training/trainingCall'
import type { TrainingPage } from '@/common/types'
import {
  type ArrangeExaminer,
  deploymentPaths,
  type Examinee,
  type MarkingResult,
  type MarkingSheet,
  type Message,
  type NoticeCategory,
} from '@/common/training/assumedTraining'
import type { NoticeRecord } from '@/common/training/trainingRecords'

interface PageQuery {
  current: number
  size: number
}

/** An examiner's notices, tasks and marking sheets, and the messages of every role. */
export class examiner {
  static getNotice = trainingCall<TrainingPage<NoticeRecord>, PageQuery & { category: NoticeCategory }>(
    'GET',
    '/blade-desk/notice/list',
  )

  /** `status` 0: tasks that the examiner has not accepted yet; 1: accepted tasks. */
  static getTaskList = trainingCall<TrainingPage<ArrangeExaminer>, PageQuery & { status: 0 | 1 }>(
    'GET',
    deploymentPaths.arrangements,
  )
  /** Sends the examiner's answer to a task: the whole task, with its new `status`. */
  static answerTask = trainingCall<unknown, ArrangeExaminer>('POST', '/ksjg/arrangeexaminer/update')

  static getExaminees = trainingCall<TrainingPage<Examinee>, PageQuery & { arrangeId: string; scored: 0 | 1 }>(
    'GET',
    deploymentPaths.examinees,
  )
  static getSheet = trainingCall<MarkingSheet, { id: string }>('GET', deploymentPaths.markingSheet)
  static saveSheet = trainingCall<unknown, MarkingResult>('POST', deploymentPaths.saveMarkingSheet)

  static getMessages = trainingCall<TrainingPage<Message>, PageQuery>('GET', deploymentPaths.messages)
  static getMessage = trainingCall<Message, { id: string }>('GET', deploymentPaths.message)
}
