import type { ApiResult, Credentials, TrainingPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { body, endpoint } from './request'
import type { Code, Examine } from './trainingRecords'

/** GET: the record is the query. POST: the record is the body; what `address` names is written into the address too. */
const call = <T>(method: 'GET' | 'POST', path: string, address?: (rec: Row) => [string, unknown][]) =>
  endpoint<[as: Credentials, rec: Row], ApiResult<T> | undefined>({
    method,
    path,
    address: address && ((_as, rec) => address(rec)),
    data: (_as, rec) => rec,
    as: (as) => as,
    reply: body,
  })

/** A trainee's examinations and their fees. */
export class exam {
  static list = call<unknown>('GET', '/api/ydxy/examine/list')
  static getMyExamList = call<TrainingPage<Examine>>('GET', '/api/ksjg/examine/getMyExamList')
  static examineSave = call<unknown>('GET', '/api/ydxy/examine/save')
  static updataEntrustPay = call<unknown>('GET', '/api/ksjg/examine/updataEntrustPay')
  /** `data`: a PNG as Base64 text. `SkipDDZF` '1' drops the order that still waits for the user. */
  static examineCostQr = call<string>('POST', '/api/payment/examineCostQr', (p) => [
    ['payFee', p.payFee],
    ['examineId', p.examineId],
    ['studentId', p.studentId],
    ['payCategory', p.payCategory],
    ['SkipDDZF', p.SkipDDZF ?? ''],
  ])
  static examineCostQuery = call<{ OrgResCode?: string }>('POST', '/api/payment/examineCostQuery', (p) => [
    ['examineId', p.examineId],
    ['payCategory', p.payCategory],
  ])
  static queryByQrData_PL = call<unknown>('POST', '/api/payment/queryByQrData_PL', (p) => [
    ['examineCostId', p.examineId],
    ['payCategory', p.payCategory],
  ])
  /** `data`: path of the admission card below `baseUrl`. */
  static getCardEntityByUserId = call<string>('GET', '/ksjg/examarrangestudent/downloadCardEntityByUserId')
  static paymentSave = call<unknown>('POST', '/api/ydxy/examine/save')
  static submitSignupSignup = call<unknown>('POST', '/api/ydxy/home/submitSignupSignup')
}

/** Judges the reply of `examineCostQuery`. */
export const isPaid = (r: { code: Code; data?: { OrgResCode?: string } } | undefined): boolean =>
  Number(r?.code) === 200 && r?.data?.OrgResCode === 'QB'
