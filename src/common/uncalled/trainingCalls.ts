/* Calls of the training side that no page of this app uses. The API classes in use extend or include these classes. */
import { responseBody, endpoint } from '@/common/script/request'
import { trainingCall } from '@/common/training/trainingCall'
import type { Credentials } from '@/common/types'
import type { Row } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'

export class examCalls {
  static list = trainingCall<unknown>('GET', '/api/ydxy/examine/list')
  static examineSave = trainingCall<unknown>('GET', '/api/ydxy/examine/save')
  static queryByQrData_PL = trainingCall<unknown>('POST', '/api/payment/queryByQrData_PL', {
    query: (p) => [
      ['examineCostId', p.examineId],
      ['payCategory', p.payCategory],
    ],
  })
  static paymentSave = trainingCall<unknown>('POST', '/api/ydxy/examine/save')
}

export class trainSignupCalls {
  static examineSave = trainingCall<unknown>('GET', '/api/ydxy/examine/save')
}

export class homeCalls {
  /** Calls an external map service, which must not get the app's credentials. */
  static reverseLocation = endpoint<[credentials: Credentials | undefined, query: Row], unknown>({
    method: 'GET',
    path: () => `${systemConfig.addressService}/reverse_geocoding/v3`,
    data: (_credentials, query) => query,
    credentials: () => undefined,
    reply: responseBody,
  })
}
