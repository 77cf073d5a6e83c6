import type { ApiResult, Credentials, TrainingPage } from '@/common/types'
import { assumedPaths, type TheoryClass } from '@/common/training/assumedTraining'
import { responseBody, endpoint } from './request'

/** Theory classes of a trainee's trainings. */
export class theory {
  static getClassList = endpoint<
    [as: Credentials, query: { current: number; size: number; trainSignupId: string }],
    ApiResult<TrainingPage<TheoryClass>> | undefined
  >({
    method: 'GET',
    path: assumedPaths.theoryTrainList,
    data: (_as, query) => query,
    as: (as) => as,
    reply: responseBody,
  })
  static getClass = endpoint<[as: Credentials, id: string], ApiResult<TheoryClass> | undefined>({
    method: 'GET',
    path: assumedPaths.theoryTrainDetail,
    data: (_as, id) => ({ id }),
    as: (as) => as,
    reply: responseBody,
  })
}
