import { trainingCall } from '@/common/training/trainingCall'
import type { TrainingPage } from '@/common/types'
import { examCalls } from '@/common/uncalled/trainingCalls'
import type { Code, Examine } from '@/common/training/trainingRecords'

/** A trainee's examinations and their fees. */
export class exam extends examCalls {
  static getMyExamList = trainingCall<TrainingPage<Examine>>('GET', '/api/ksjg/examine/getMyExamList')
  static updataEntrustPay = trainingCall<unknown>('GET', '/api/ksjg/examine/updataEntrustPay')
  /**
   * `data`: the QR code for the payment, a PNG as Base64 text. `SkipDDZF` '1' cancels the unpaid order and creates a
   * new code.
   */
  static examineCostQr = trainingCall<string>('POST', '/api/payment/examineCostQr', {
    query: (p) => [
      ['payFee', p.payFee],
      ['examineId', p.examineId],
      ['studentId', p.studentId],
      ['payCategory', p.payCategory],
      ['SkipDDZF', p.SkipDDZF ?? ''],
    ],
  })
  static examineCostQuery = trainingCall<{ OrgResCode?: string }>('POST', '/api/payment/examineCostQuery', {
    query: (p) => [
      ['examineId', p.examineId],
      ['payCategory', p.payCategory],
    ],
  })
  /** `data`: path of the admission card, relative to `baseUrl`. */
  static getCardEntityByUserId = trainingCall<string>('GET', '/ksjg/examarrangestudent/downloadCardEntityByUserId')
  static submitSignupSignup = trainingCall<unknown>('POST', '/api/ydxy/home/submitSignupSignup')
}

/** Whether the reply of `examineCostQuery` says that the examination fee is paid. */
export const isExamFeePaid = (r: { code: Code; data?: { OrgResCode?: string } } | undefined): boolean =>
  Number(r?.code) === 200 && r?.data?.OrgResCode === 'QB'
