import type { ApiResult, Credentials, TrainingPage } from '@/common/types'
import { deploymentPaths, type TheoryClass } from '@/common/training/assumedTraining'
import { responseBody, endpoint } from './request'

/** Theory classes of a trainee's trainings. */
export class theory {
  static getClassList = endpoint<
    [credentials: Credentials, query: { current: number; size: number; trainSignupId: string }],
    ApiResult<TrainingPage<TheoryClass>> | undefined
  >({
    method: 'GET',
    path: deploymentPaths.theoryTrainList,
    data: (_credentials, query) => query,
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
  static getClass = endpoint<[credentials: Credentials, id: string], ApiResult<TheoryClass> | undefined>({
    method: 'GET',
    path: deploymentPaths.theoryTrainDetail,
    data: (_credentials, id) => ({ id }),
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
}
