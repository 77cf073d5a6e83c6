import type { ApiResult, Credentials, TrainingPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { body, endpoint } from './request'
import type { TrainSignup } from './trainingRecords'

/** GET: the record is the query; POST: the record is the body. */
const call = <T>(method: 'GET' | 'POST', path: string) =>
  endpoint<[as: Credentials, rec: Row], ApiResult<T> | undefined>({
    method,
    path,
    data: (_as, rec) => rec,
    as: (as) => as,
    reply: body,
  })

/** A trainee's training sign-ups. */
export class trainApi {
  static trainList = call<TrainingPage<TrainSignup>>('GET', '/api/ydxy/train/trainList')
  static examineSave = call<unknown>('GET', '/api/ydxy/examine/save')
  static submitTrainSignup = call<unknown>('POST', '/api/ydxy/home/submitTrainSignup')
  static setTrainScore = call<unknown>('POST', '/api/ydxy/train/setTrainScore')
}
