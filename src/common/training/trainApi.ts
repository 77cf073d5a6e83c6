import { trainingCall } from './trainingCall'
import type { TrainingPage } from '@/common/types'
import { trainSignupCalls } from '@/common/uncalled/trainingCalls'
import type { TrainSignup } from './trainingRecords'

/** A trainee's training sign-ups. */
export class trainApi extends trainSignupCalls {
  static trainList = trainingCall<TrainingPage<TrainSignup>>('GET', '/api/ydxy/train/trainList')
  static submitTrainSignup = trainingCall<unknown>('POST', '/api/ydxy/home/submitTrainSignup')
  static setTrainScore = trainingCall<unknown>('POST', '/api/ydxy/train/setTrainScore')
}
