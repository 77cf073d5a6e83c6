/* The message board of the hazard side. */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import { body200, endpoint } from '@/common/script/request'
import { session } from '@/common/script/session'

interface Author {
  USERNAME: string
  /** Spelt as the server spells them. */
  DISTRCITCODE: string
  DISTRCITNAME: string
  TELEPHONE: string
}
export interface Question extends Author {
  GUID: string
  PROBLEMNAME: string
  PEOBLEMTYPE: string
  DESCRIBTION: string
  CREATEDATE: string
  /** Answers, as the server counts them. */
  Count?: number
}
export interface BoardAnswer extends Author {
  GUID: string
  /** The question. */
  PEOBLEMGUID: string
  ANSWER: string
  ANSWERTIME: string
}
type Reply<T> = HazardResult<T> | undefined

export class feedbackApi {
  static getmessageBoard = endpoint<
    [page: number, rows: number, token: string, keyword: string],
    Reply<HazardPage<Question>>
  >({
    method: 'GET',
    path: '/api/TBL_QZ_FEEDBACK/GetPageListJson',
    data: (page, rows, _, txt_Key) => ({ page, rows, sidx: '', queryJson: JSON.stringify({ txt_Key }) }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })
  static getAnswer = endpoint<[token: string, question: string], Reply<BoardAnswer[]>>({
    method: 'GET',
    path: '/api/TBL_QZ_FEEDBACK/GetQzAnswerByPID',
    address: (_, pid) => [['pid', pid]],
    as: (token) => ({ token }),
    reply: body200,
  })
  static getdetail = endpoint<[token: string, question: string], Reply<Question>>({
    method: 'GET',
    path: '/api/TBL_QZ_FEEDBACK/GetFormJson',
    address: (_, keyValue) => [['keyValue', keyValue]],
    as: (token) => ({ token }),
    reply: body200,
  })
  static saveboard = endpoint<[record: Question], Reply<SaveResult>>({
    method: 'POST',
    path: '/api/TBL_QZ_FEEDBACK/SaveForm',
    address: () => [['keyValue', '']],
    data: (record) => record,
    as: session.hazard,
    reply: body200,
  })
  static saveanswer = endpoint<[record: BoardAnswer], Reply<SaveResult>>({
    method: 'POST',
    path: '/api/TBL_QZ_FEEDBACK/SaveAnswerForm',
    address: () => [['keyValue', '']],
    data: (record) => record,
    as: session.hazard,
    reply: body200,
  })
}

/** Who writes, as a question or an answer says it. */
export const author = (): Author => {
  const { RealName = '', xzqhcode = '', xzqhname = '', phone = '' } = session.user()
  return { USERNAME: RealName, DISTRCITCODE: xzqhcode, DISTRCITNAME: xzqhname, TELEPHONE: phone }
}
