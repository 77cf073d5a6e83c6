/* The message board of the hazard side. */
import type { HazardPage } from '@/common/types'
import { hazardAddCall, hazardGetCall, hazardPageCall } from './hazardCall'
import { session } from '@/common/script/session'

interface Author {
  USERNAME: string
  /** The server misspells the names of this field and of `DISTRCITNAME`. */
  DISTRCITCODE: string
  DISTRCITNAME: string
  TELEPHONE: string
}
export interface BoardQuestion extends Author {
  GUID: string
  PROBLEMNAME: string
  PEOBLEMTYPE: string
  DESCRIBTION: string
  CREATEDATE: string
  /** Number of answers to this question. */
  Count?: number
}
export interface BoardAnswer extends Author {
  GUID: string
  /** Key of the question that this is an answer to. */
  PEOBLEMGUID: string
  ANSWER: string
  ANSWERTIME: string
}

const TABLE = '/api/TBL_QZ_FEEDBACK'

export class feedbackApi {
  static getmessageBoard = hazardPageCall<[keyword: string], HazardPage<BoardQuestion>>(
    'GET',
    `${TABLE}/GetPageListJson`,
    (txt_Key) => ({ sidx: '', queryJson: JSON.stringify({ txt_Key }) }),
  )
  static getAnswer = hazardGetCall<[question: string], BoardAnswer[]>(`${TABLE}/GetQzAnswerByPID`, (pid) => ({ pid }))
  static getdetail = hazardGetCall<[question: string], BoardQuestion>(`${TABLE}/GetFormJson`, (keyValue) => ({
    keyValue,
  }))
  static saveboard = hazardAddCall<BoardQuestion>(`${TABLE}/SaveForm`)
  static saveanswer = hazardAddCall<BoardAnswer>(`${TABLE}/SaveAnswerForm`)
}

/** The current user, as the author of a question or an answer. */
export const currentAuthor = (): Author => {
  const { RealName = '', xzqhcode = '', xzqhname = '', phone = '' } = session.user()
  return { USERNAME: RealName, DISTRCITCODE: xzqhcode, DISTRCITNAME: xzqhname, TELEPHONE: phone }
}
